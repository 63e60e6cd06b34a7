// The text of a box: kept, measured and drawn here, edited in the patcher's view. Whoever asks for the buffer may write
// into it, so a measure never outlives that. All of it is for the main thread, but the attributes, which any thread may set.
#include "objects/visual/text_field.h"

#include <kiv/font.h>
#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/string.h>
#include <kiv/textfield.h>
#include <kiv/textlayout.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/base/thread_rules.h"
#include "core/object/extra.h"
#include "patcher/box/box.h"
#include "patcher/box/to_text_field.h"
#include "patcher/hooks.h"

namespace {

struct Size {
    double width, height;
};

struct FontLook {
    t_symbol* name;
    double size;
    char face;
    char is_underlined;

    bool operator==(const FontLook&) const = default;
    t_jfont* create() const;
};

t_jfont* FontLook::create() const
{
    auto* font = jfont_create(name->name, face == 2 || face == 3, face == 1 || face == 3, size);
    if (is_underlined)
        jfont_set_underline(font, 1);
    return font;
}

// All that a measure depends on, but the text.
struct MeasureQuestion {
    FontLook font;
    bool with_spaces;
    bool has_open_line;
    double wrap_width;

    bool operator==(const MeasureQuestion&) const = default;
};

struct Measure {
    MeasureQuestion question;
    Size text;
    int32_t lines;
};

struct TextField : kiv::Object {
    static TextField* create(kiv::Atoms atoms);
    static void set_up();
    TextField(t_jbox* owner, char* buffer)
        : owner(owner)
        , text(buffer)
    {
        *text = 0;
        set_extra_flags(this, Extra::ATTACHED_TO_ITSELF);
    }
    ~TextField() { sysmem_freeptr(text); }

    int32_t set_text(const char* words);
    int32_t append_text(const char* words);
    int32_t prepend_text(const char* words);
    int32_t get_text(char** words, int32_t* buffer_size);
    char* buffer();
    const char* read_only_text() const { return text; }      // which keeps the text's measure
    const char* text_for_view(void* view);
    int32_t resize(int32_t wanted);
    int32_t set_edit_view(t_object* view)
    {
        measure.reset();
        editview = view;
        isediting = view != nullptr;
        return isediting;
    }

    t_jfont* create_font() { return font().create(); }
    int32_t new_layout(void* view, t_jtextlayout** layout);
    void paint(void* view);
    void get_layout_info(
        int32_t with_spaces, double* width, double* height, int32_t* lines, double* line_width, double* line_height)
    {
        lay_out(font(), with_spaces, width, height, lines, line_width, line_height);
    }
    // The same in the font of the last layout, after another thread has set the box's font.
    void get_former_layout_info(
        int32_t with_spaces, double* width, double* height, int32_t* lines, double* line_width, double* line_height)
    {
        lay_out(m_letter_font.name ? m_letter_font : font(), with_spaces, width, height, lines, line_width, line_height);
    }
    void write(t_dictionary* d) { dictionary_appendstring(d, sym::text, text); }
    void notify(t_symbol*, t_symbol* message, void* sender, t_attribute* attribute);

    t_object* owner;
    t_object* editview = nullptr;
    t_symbol* emptytext = sym::empty;
    double textcolor[4] { 0, 0, 0, 1 };
    double textmargins[4] { 4, 3, 4, 3 };      // left, top, right, bottom
    char editwhenunlocked = 0;
    char editonclick = 1;
    char selectallonedit = 1;
    char noactivate = 0;
    char readonly = 0;
    char wordwrap = 1;
    char useellipsis = 0;
    char autoscroll = 0;
    char wantsreturn = 1;
    char wantstab = 0;
    char autofixwidth = 0;
    char isediting = 0;
    char underline = 0;
    char dontsave = 0;
    char visible = 1;
    char ready = 0;
    char justification = JUSTIFY_LEFT;

    char* text;
    int32_t capacity = first_capacity;      // without the 0 at the end
    std::optional<Measure> measure;
    static constexpr int32_t first_capacity = 31;

private:
    int32_t change(const std::string& whole);
    void text_changed();
    const char* frozen_text() const;
    FontLook font() const;
    void measure_letters(const FontLook& look);
    void lay_out(const FontLook& look, int32_t with_spaces, double* width, double* height, int32_t* lines, double* line_width,
        double* line_height);

    FontLook m_letter_font {};
    Size m_letter {};      // an "M" in that font, and a line
};

TextField* TextField::create(kiv::Atoms atoms)
{
    auto* owner = atoms.empty() || atoms[0].type != ATOM_OBJECT ? nullptr : atoms[0].o;
    if (!is_box(owner)) {
        error("textfield_new: first parameter needs to be the owner.");
        return nullptr;
    }
    auto* buffer = static_cast<char*>(sysmem_newptr(first_capacity + 1));
    if (!buffer) {
        error("textfield_new: can't allocate text buffer.");
        return nullptr;
    }
    auto* field = kiv::make<TextField>(as_box(owner), buffer);
    const char* words = nullptr;
    auto* d = atoms.size() > 1 ? object_dictionaryarg(1, &atoms[1]) : nullptr;
    if (field && d && dictionary_getstring(d, sym::text, &words) == 0)
        field->set_text(words);
    return field;
}

// ---- the text -------------------------------------------------------------------------------------------------------

int32_t TextField::resize(int32_t wanted)
{
    assert_main_thread();
    auto* larger = wanted < 0 ? nullptr : static_cast<char*>(sysmem_newptr(size_t(wanted) + 1));
    if (!larger)
        return -1;
    auto length = std::min(std::strlen(text), size_t(wanted));
    std::memcpy(larger, text, length);
    larger[length] = 0;
    sysmem_freeptr(std::exchange(text, larger));
    capacity = wanted;
    measure.reset();
    return 0;
}

void TextField::text_changed()
{
    measure.reset();
    if (!ready)
        return;
    auto* b = as_box(owner);
    if (b->patcher) {
        jbox_validaterects(b);
        jpatcher_sendboxnotify(b, sym::textchanged, b->patcher);
    }
    to_text_box::textchanged(owner);
}

int32_t TextField::change(const std::string& whole)
{
    assert_main_thread();
    auto length = static_cast<int32_t>(whole.size());
    if (length > capacity && resize(length) != 0)
        return -1;
    std::memcpy(text, whole.c_str(), whole.size() + 1);
    text_changed();
    return 0;
}

int32_t TextField::set_text(const char* words)
{
    if (!words)
        return -1;
    if (std::strcmp(text, words) == 0)
        return 0;
    if (change(words) == 0)
        return 0;
    error("textfield_settext: out of memory");
    return -4;
}

int32_t TextField::append_text(const char* words) { return words ? change(std::string(text) + words) : -1; }
int32_t TextField::prepend_text(const char* words) { return words ? change(std::string(words) + text) : -1; }

char* TextField::buffer()
{
    assert_main_thread();
    measure.reset();
    return text;
}

int32_t TextField::get_text(char** words, int32_t* buffer_size)
{
    if (!words)
        return -1;
    *words = buffer();
    if (buffer_size)
        *buffer_size = capacity;
    return 0;
}

// The words as they were typed, where the patcher's arguments have taken the place of some.
const char* TextField::frozen_text() const
{
    auto* frozen = object_attr_getobj(owner, sym::frozen_text);
    return frozen ? string_getptr(reinterpret_cast<t_string*>(frozen)) : nullptr;
}

const char* TextField::text_for_view(void* view)
{
    auto* frozen = view && !object_attr_getchar(view, sym::locked) ? frozen_text() : nullptr;
    return frozen ? frozen : buffer();
}

// ---- drawing --------------------------------------------------------------------------------------------------------

int32_t TextField::new_layout(void* view, t_jtextlayout** layout)
{
    assert_main_thread();
    if (!layout)
        return -1;
    auto* words = to_text_box::getptr_forview.is_answered_by(owner)
        ? to_text_box::getptr_forview(owner, this, static_cast<t_object*>(view))
        : text_for_view(view);
    if (!words || !*words)
        words = emptytext->name;

    auto* b = as_box(owner);
    t_rect rect = b->patching_rect;
    if (b->presentation)
        jbox_get_rect_for_view(b, view, &rect);
    auto [left, top, right, bottom] = textmargins;
    int32_t flags = useellipsis ? LAYOUT_ONE_LINE_ELLIPSIS : wordwrap ? 0 : LAYOUT_ONE_LINE;
    auto* font = create_font();
    *layout = jtextlayout_withbgcolor(patcher_hooks.graphics_of(view), nullptr);
    jtextlayout_set(*layout, words, font, 0, 0, rect.width - right - left, rect.height - bottom - top, justification, flags);
    jfont_destroy(font);
    return *layout ? 0 : -1;
}

// Paints the text, unless it is being edited: then the editor shows it.
void TextField::paint(void* view)
{
    auto* g = view && view != editview ? patcher_hooks.graphics_of(view) : nullptr;
    t_jtextlayout* layout = nullptr;
    if (!g || new_layout(view, &layout) != 0)
        return;
    t_jrgba color { textcolor[0], textcolor[1], textcolor[2], textcolor[3] };
    if (!*text)
        color = { 0.5, 0.5, 0.5, 1 };
    jtextlayout_settextcolor(layout, &color);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
}

// ---- measuring ------------------------------------------------------------------------------------------------------

double whole_pixels(double length) { return std::ceil(length - 0.0001); }

FontLook TextField::font() const
{
    auto* b = as_box(owner);
    return { b->fontname, b->fontsize, b->fontface, underline };
}

void TextField::measure_letters(const FontLook& look)
{
    if (std::exchange(m_letter_font, look) == look)
        return;
    auto* measured = look.create();
    t_jfont_extents extents;
    double width = 0, height;
    jfont_text_measure(measured, "M", &width, &height);
    jfont_extents(measured, &extents);
    m_letter = { whole_pixels(width), whole_pixels(extents.height) };
    jfont_destroy(measured);
}

// An empty last line counts while it is typed into.
static bool ends_with_line(std::string_view words) { return words.ends_with('\n') || words.ends_with('\r'); }

void TextField::lay_out(const FontLook& look, int32_t with_spaces, double* width, double* height, int32_t* lines,
    double* line_width, double* line_height)
{
    assert_main_thread();
    constexpr double endless = 1e9;
    std::string_view words = text;
    if (auto* frozen = frozen_text(); frozen && std::strlen(frozen) > words.size()) {
        words = frozen;
        measure.reset();
    }
    measure_letters(look);
    auto [left, top, right, bottom] = textmargins;
    *width = std::max(*width, m_letter.width);
    *height = std::max(*height, m_letter.height);
    double wrap_width = wordwrap ? *width - right - left : endless;

    MeasureQuestion asked { look, with_spaces != 0, isediting && ends_with_line(words), wrap_width };
    if (!measure || measure->question != asked) {
        auto whole = std::string(words) + (asked.has_open_line ? "M" : "");
        measure = { asked, {}, 0 };
        auto& size = measure->text;
        auto* font = look.create();
        jfont_text_measuretext_wrapped(font, whole.c_str(), wrap_width, with_spaces, &size.width, &size.height, &measure->lines);
        jfont_destroy(font);
    }
    *width = whole_pixels(measure->text.width) + left + right;
    *height = whole_pixels(measure->text.height) + top + bottom;
    if (lines)
        *lines = measure->lines;
    if (line_width)
        *line_width = m_letter.width + left + right;
    if (line_height)
        *line_height = m_letter.height + top + bottom;
}

// ---- what the patcher hears -----------------------------------------------------------------------------------------

// A measure belongs to its question, and needs no notice of changed attributes.
void TextField::notify(t_symbol*, t_symbol* message, void* sender, t_attribute* attribute)
{
    if (!ready || message != sym::attr_modified || sender != this || !attribute)
        return;
    auto* b = as_box(owner);
    if (!b->patcher)
        return error("textfield_notify: no patcher.");
    auto shown = { sym::textmargins, sym::wordwrap, sym::useellipsis, sym::justification, sym::textcolor, sym::noactivate,
        sym::readonly, sym::autoscroll, sym::wantsreturn, sym::wantstab, sym::underline, sym::editonclick };
    if (std::ranges::count(shown, attribute->name))
        jpatcher_sendboxnotify(b, attribute->name, b->patcher);
}

void TextField::set_up()
{
    kiv::Class<TextField>("textfield", sym::nobox)
        .on<&TextField::set_text>(to_text_field::settext)
        .raw<&TextField::append_text>("appendtext")
        .raw<&TextField::prepend_text>("prependtext")
        .raw<&TextField::get_text>("gettextptr")
        .on<&TextField::buffer>(to_text_field::getptr)
        .on<&TextField::read_only_text>(to_text_field::getconstptr)
        .on<&TextField::text_for_view>(to_text_field::getptr_forview)
        .raw<&TextField::resize>("resizetextbuffer")
        .on<&TextField::set_edit_view>(to_text_field::seteditview)
        .raw<&TextField::create_font>("createfont")
        .raw<&TextField::new_layout>("newtextlayout")
        .on<&TextField::paint>(to_text_field::paint)
        .on<&TextField::get_layout_info>(to_text_field::getlayoutinfo)
        .on<&TextField::get_former_layout_info>(to_text_field::getformerlayoutinfo)
        .raw<&TextField::write>("appendtodictionary")
        .raw<&TextField::notify>("notify")
        .attribute<&TextField::owner>("owner", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET)
        .attribute<&TextField::editview>("editview")
        .attribute<&TextField::emptytext>("emptytext")
        .attribute<&TextField::textcolor>("textcolor")
        .attribute<&TextField::textmargins>("textmargins")
        .attribute<&TextField::editwhenunlocked>("editwhenunlocked")
        .attribute<&TextField::editonclick>("editonclick")
        .attribute<&TextField::selectallonedit>("selectallonedit")
        .attribute<&TextField::noactivate>("noactivate")
        .attribute<&TextField::readonly>("readonly")
        .attribute<&TextField::wordwrap>("wordwrap")
        .attribute<&TextField::useellipsis>("useellipsis")
        .attribute<&TextField::autoscroll>("autoscroll")
        .attribute<&TextField::wantsreturn>("wantsreturn")
        .attribute<&TextField::wantstab>("wantstab")
        .attribute<&TextField::autofixwidth>("autofixwidth")
        .attribute<&TextField::isediting>("isediting")
        .attribute<&TextField::underline>("underline")
        .attribute<&TextField::dontsave>("dontsave")
        .attribute<&TextField::visible>("visible")
        .attribute<&TextField::ready>("ready")
        .attribute<&TextField::justification>("justification");
}

}

void textfield_initclass() { TextField::set_up(); }

// ---- the interface's functions --------------------------------------------------------------------------------------

t_object* textfield_get_owner(void* field) noexcept { return field ? object_attr_getobj(field, sym::owner) : nullptr; }
t_symbol* textfield_get_emptytext(void* field) noexcept { return field ? object_attr_getsym(field, sym::emptytext) : nullptr; }
int32_t textfield_set_emptytext(void* field, t_symbol* text) noexcept
{
    return field ? object_attr_setsym(field, sym::emptytext, text) : -1;
}

int32_t textfield_get_textmargins(void* field, double* left, double* top, double* right, double* bottom) noexcept
{
    double margins[4];
    if (!field || object_attr_getdouble_array(field, sym::textmargins, 4, margins) != 4)
        return -1;
    *left = margins[0];
    *top = margins[1];
    *right = margins[2];
    *bottom = margins[3];
    return 0;
}

int32_t textfield_set_textmargins(void* field, double left, double top, double right, double bottom) noexcept
{
    double margins[] { left, top, right, bottom };
    return field ? object_attr_setdouble_array(field, sym::textmargins, 4, margins) : -1;
}

void textfield_edit_when_unlocked(void* field) noexcept
{
    if (!field)
        return;
    for (auto* name : { sym::editwhenunlocked, sym::autofixwidth, sym::noactivate })
        object_attr_setchar(field, name, 1);
    for (auto* name : { sym::editonclick, sym::wantsreturn })
        object_attr_setchar(field, name, 0);
}

#define COLOR(name)                                                                                                              \
    int32_t textfield_get_##name(void* field, t_jrgba* color) noexcept                                                           \
    {                                                                                                                            \
        return field ? object_attr_getjrgba(field, sym::name, color) : -1;                                                       \
    }                                                                                                                            \
    int32_t textfield_set_##name(void* field, const t_jrgba* color) noexcept                                                     \
    {                                                                                                                            \
        return field ? object_attr_setjrgba(field, sym::name, color) : -1;                                                       \
    }
COLOR(textcolor)
COLOR(bgcolor)
#undef COLOR

#define CHAR(name)                                                                                                               \
    char textfield_get_##name(void* field) noexcept { return field ? object_attr_getchar(field, sym::name) : 0; }                \
    int32_t textfield_set_##name(void* field, char value) noexcept                                                               \
    {                                                                                                                            \
        return field ? object_attr_setchar(field, sym::name, value) : -1;                                                        \
    }
CHAR(wordwrap)
CHAR(useellipsis)
CHAR(justification)
CHAR(underline)
CHAR(autofixwidth)
CHAR(autoscroll)
CHAR(editonclick)
CHAR(selectallonedit)
CHAR(noactivate)
CHAR(readonly)
CHAR(wantsreturn)
CHAR(wantstab)
#undef CHAR
