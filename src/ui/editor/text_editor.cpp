#include "ui/editor/text_editor.h"

#include <kiv/charset.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/fileformat.h>
#include <kiv/font.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/texteditor.h>
#include <unistd.h>

#include "app/menus/to_command_target.h"
#include "app/services/to_shown.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "graphics/text/font.h"
#include "objects/common/to_text_window.h"
#include "ui/panels/font_panel.h"
#include "ui/panels/to_font_panel.h"
#include "ui/widgets/to_find_target.h"
#include "ui/windows/window_object.h"

using juce::CodeDocument;

EditorFont& editor_font()
{
    static EditorFont font { gensym("Lucida Grande") };
    return font;
}

// ---- making and freeing ------------------------------------------------------------------------------------------------------

t_jed::t_jed(t_object* owner)
    : owner(owner)
    , fontname(editor_font().name)
    , fontsize(editor_font().size)
{
}

t_jed* t_jed::create(void* owner, int32_t flags)
{
    display_init();
    auto* x = kiv::make<t_jed>(is_object(owner) ? static_cast<t_object*>(owner) : nullptr);
    if (!x)
        return nullptr;
    object_register(sym::nobox, symbol_unique(), x);
    if (x->owner)
        object_attach_byptr_register(x, x->owner, sym::nobox);
    x->syntax = x->current_syntax();
    x->frame = std::make_unique<JedFrameComponent>(x, x->syntax);
    x->wind = static_cast<t_jwind*>(object_new(sym::nobox, sym::jwind, static_cast<t_object*>(x)));
    object_attr_setchar(x, sym::fontpanel_isfixedwidth, 1);
    x->apply_font();
    if (!(flags & JED_HIDDEN))
        x->vis();
    return x;
}

void t_jed::closed()
{
    if (wind && visible)
        wind->window->hide();
    visible = 0;
    if (frame && to_text_owner::edclose.is_answered_by(owner)) {
        TextHandle text(record().text());
        if (text.handle)
            to_text_owner::edclose(owner, text.handle, text.length, this);
        else
            error("jed_free: error allocating memory");
    }
    object_free(std::exchange(wind, nullptr));
    frame.reset();
    for (auto* shown : m_errors)
        object_free(shown);
    m_errors.clear();
}

void t_jed::notify(t_symbol*, t_symbol* message, void* sender, void*) { forget_freed(message, sender, owner); }

std::vector<t_jed*> all_texts()
{
    std::vector<t_jed*> texts;
    for (auto* window : all_windows())
        if (object_classname_compare(window->owner, sym::jed))
            texts.push_back(static_cast<t_jed*>(window->owner));
    return texts;
}

// ---- the window --------------------------------------------------------------------------------------------------------------

void t_jed::vis()
{
    if (!wind)
        return;
    wind->window->show();
    visible = char(255);
    if (editor().isShowing())
        editor().grabKeyboardFocus();
}

void t_jed::invis()
{
    if (!wind || !visible)
        return;
    wind->window->hide();
    visible = 0;
}

void t_jed::close_window()
{
    if (wind)
        wind->close();
}

t_object* t_jed::get_wind() { return wind; }

int32_t t_jed::ok_close(const char* question, int16_t* answer)
{
    constexpr int16_t close_it = 3;
    *answer = scratch ? close_it : 0;
    to_text_owner::okclose(owner, question, answer);
    return 0;
}

void t_jed::set_visible(kiv::Atoms atoms)
{
    if (is_on(atoms))
        vis();
    else
        invis();
}

// ---- its rectangle -----------------------------------------------------------------------------------------------------------

template<bool IsWindow> std::array<double, 4> t_jed::get_rect()
{
    t_rect r { rect[0], rect[1], rect[2], rect[3] };
    bool is_done = (IsWindow && to_text_owner::getwindowrect(owner, this, &r)) || to_text_owner::getrect(owner, this, &r);
    if (!is_done && wind)
        wind->get_rect(&r);
    return { r.x, r.y, r.width, r.height };
}

template<bool IsWindow> bool t_jed::set_rect(kiv::Atoms atoms)
{
    double values[4];
    if (atoms.size() < 4)
        return false;
    atom_getdouble_array(4, atoms.data(), 4, values);
    t_rect r { values[0], values[1], values[2], values[3] };
    auto& tell_owner = IsWindow ? to_text_owner::setwindowrect : to_text_owner::setrect;
    if (!tell_owner(owner, this, &r) && wind)
        wind->set_rect(&r);
    else if (!IsWindow)
        std::copy_n(values, 4, rect);
    return true;
}

// ---- the file ----------------------------------------------------------------------------------------------------------------

void t_jed::set_file(const char* name, t_pathid folder)
{
    filename = gensym(name);
    path = folder;
    object_attr_setsym(this, sym::title, filename);
}

void t_jed::follow_file(const char* name, t_pathid folder)
{
    if (*filename->name)
        set_file(name, folder);
    else
        proposed_file = gensym(full_name_in(folder, name).c_str());
}

t_symbol* t_jed::full_name() const
{
    char name[name_size];
    bool is_in_folder = path < 0 && *filename->name && path_topotentialname(path, filename->name, name, 0) == 0;
    return is_in_folder ? gensym(name) : filename;
}

int32_t t_jed::get_default_extension(char* extension)
{
    if (to_shown::getdefext.is_answered_by(owner))
        return to_shown::getdefext(owner, extension);
    std::strcpy(extension, ".txt");
    return 0;
}

void t_jed::get_default_place(char* name, t_pathid* folder)
{
    t_pathid path = 0;
    char name_in_folder[name_size] = "";
    if (!*proposed_file->name)
        return to_shown::getfolderpath(owner, name, folder);
    if (path_frompathname(proposed_file->name, &path, name_in_folder) != 0 || path >= 0
        || access(openable_folder_of(proposed_file->name).c_str(), W_OK) != 0)
        return;
    *folder = path;
    put_name(name, name_in_folder);
}

int32_t t_jed::get_default_type(uint32_t* type)
{
    if (to_shown::getdeftype.is_answered_by(owner))
        return to_shown::getdeftype(owner, type);
    *type = kiv::file_type("TEXT");
    return 0;
}

int32_t t_jed::get_types(int32_t* count, uint32_t** types)
{
    if (to_shown::gettypelist.is_answered_by(owner))
        return to_shown::gettypelist(owner, count, types);
    *types = reinterpret_cast<uint32_t*>(sysmem_newptr(sizeof(uint32_t)));
    **types = kiv::file_type("TEXT");
    *count = 1;
    return 0;
}

// ---- what language it is in --------------------------------------------------------------------------------------------------

static constexpr struct {
    const char* suffix;
    const char* syntax;
} jed_syntax_table[] = { { ".cp", ".cpp" }, { ".cpp", ".cpp" }, { ".js", ".js" }, { ".lua", ".lua" },
    { ".dwixexpr", ".dwixexpr" } };

t_symbol* t_jed::current_syntax()
{
    t_symbol* answer = nullptr;
    to_text_owner::getsyntax(owner, &answer, this);
    if (answer)
        return answer;
    char suffix[name_size] = "";
    fileformat_suffix(filename->name, suffix);
    for (auto& entry : jed_syntax_table)
        if (std::strcmp(entry.suffix, suffix) == 0)
            return gensym(entry.syntax);
    return sym::empty;
}

void t_jed::update_syntax()
{
    auto* now = current_syntax();
    if (std::exchange(syntax, now) == now)
        return;
    auto text = record().text();
    bool was_dirty = dirty;
    auto selected = editor().getHighlightedRegion();
    int first_line = editor().getFirstLineOnScreen();
    frame->rebuild(syntax);
    apply_font();
    reset_text(text);
    editor().setHighlightedRegion(selected);
    editor().scrollToLine(first_line);
    if (was_dirty)
        record().markChanged();
    for (auto* shown : m_errors)
        record().showError(shown);
}

// ---- the text ----------------------------------------------------------------------------------------------------------------

static bool to_text(const char* given, t_symbol* set, juce::String& text)
{
    auto length = int32_t(std::strlen(given));
    if (set == sym::utf_8 || length == 0) {
        text = text_of(given);
        return true;
    }
    char* converted = nullptr;
    int32_t size = 0;
    if (charset_convert(set, given, length, sym::utf_8, &converted, &size) != 0 || !converted)
        return false;
    text = text_of(converted);
    sysmem_freeptr(converted);
    return true;
}

int32_t t_jed::set_text(const char* given, t_symbol* set)
{
    juce::String text;
    if (!given || !frame)
        return -1;
    if (!set)
        set = charset_isvalidutf8(given, int32_t(std::strlen(given)), nullptr) ? sym::utf_8 : sym::macroman;
    if (!to_text(given, set, text))
        return -1;
    reset_text(text);
    return 0;
}

int32_t t_jed::get_text(char** text)
{
    if (!frame || !text)
        return -1;
    auto content = record().text().toStdString();
    *text = static_cast<char*>(sysmem_newptrclear(content.size() + 1));
    if (!*text)
        return -1;
    std::memcpy(*text, content.data(), content.size());
    return 0;
}

int32_t t_jed::insert_text(const char* given, t_symbol* set)
{
    juce::String text;
    if (!given || !frame || !to_text(given, set ? set : sym::utf_8, text))
        return -1;
    editor().insertAsTyped(text);
    return 0;
}

void t_jed::normalize() { record().replace(with_line_breaks(record().text(), "\n")); }

// The editor's font must be monospaced, or the caret would stand beside its place.
void t_jed::apply_font()
{
    auto name = jfont_name_isfixedwidth(fontname->name) ? text_of(fontname->name) : jfont_default_fixedwidth_name();
    bool is_bold = fontface & 1, is_italic = fontface & 2;
    record().component().setFont(
        make_font(name, is_bold, is_italic, float(std::clamp(fontsize, 1.0, 500.0) * jgraphics_getfontscale())));
    editor_font() = { fontname, fontsize };
    fontpanel_setfont(fontface, fontsize, fontname, this);
}

void t_jed::take_font_of_panel()
{
    if (auto* name = object_attr_getsym(this, sym::fontname))
        fontname = name;
    if (double size = object_attr_getfloat(this, sym::fontsize); size > 0)
        fontsize = size;
    fontface = object_attr_getchar(this, sym::fontface);
    apply_font();
}

// ---- finding -----------------------------------------------------------------------------------------------------------------

// Searches forwards or backwards, ignoring case, and wraps around at the ends.
static int find_in(const juce::String& all, const juce::String& wanted, int caret, bool is_backwards)
{
    auto lower = [](const juce::String& text) {
        std::u32string result;
        for (auto c = text.getCharPointer(); !c.isEmpty();)
            result += char32_t(juce::CharacterFunctions::toLowerCase(c.getAndAdvance()));
        return result;
    };
    auto text = lower(all), word = lower(wanted);
    if (word.empty() || word.size() > text.size())
        return -1;
    size_t found = std::u32string::npos;
    if (!is_backwards)
        found = text.find(word, size_t(caret));
    else if (size_t(std::max(caret - 1, 0)) >= word.size())
        found = text.rfind(word, size_t(caret) - 1 - word.size());
    if (found == std::u32string::npos)
        found = is_backwards ? text.rfind(word) : text.find(word);
    return found == std::u32string::npos ? -1 : int(found);
}

bool t_jed::select_match(bool is_backwards)
{
    auto wanted = frame->findBar().getSearchText();
    int found = find_in(record().text(), wanted, editor().getCaretPosition(), is_backwards);
    if (found < 0)
        return false;
    editor().setHighlightedRegion({ found, found + wanted.length() });
    return true;
}

void t_jed::find(bool is_backwards)
{
    if (select_match(is_backwards) && editor().isShowing())
        editor().grabKeyboardFocus();
}

void t_jed::select_line(int32_t line)
{
    constexpr int most = 1000;
    auto& document = record().document();
    int index = std::max(line, 1) - 1;
    editor().selectRegion({ document, index, 0 }, { document, index, most });
}

void t_jed::scroll(int32_t begin, int32_t sum)
{
    begin = std::max(begin, 0);
    editor().setHighlightedRegion({ begin, std::max(begin, sum - begin) });
}

// ---- errors ------------------------------------------------------------------------------------------------------------------

void t_jed::get_error_status(char* text) { to_text_owner::geterrorstatus(owner, text); }

void t_jed::clear_errors(t_symbol*, kiv::Atoms)
{
    record().component().removeAnnotations();
    for (auto* shown : m_errors)
        object_free(shown);
    m_errors.clear();
}

void t_jed::set_error(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() != 1 || atoms[0].type != ATOM_OBJECT || !object_classname_compare(atoms[0].o, sym::dictionary))
        return;
    m_errors.push_back(dictionary_clone(reinterpret_cast<t_dictionary*>(atoms[0].o)));
    record().showError(m_errors.back());
}

// ---- the class ---------------------------------------------------------------------------------------------------------------

static int32_t get_font_name(int32_t* argc, t_atom** argv) { return kiv::accessor::answer(editor_font().name, argc, argv); }

static int32_t set_font_name(int32_t argc, t_atom* argv)
{
    auto* name = argc > 0 ? atom_getsym(argv) : nullptr;
    bool is_fixed = name && *name->name && jfont_name_isfixedwidth(name->name);
    editor_font().name = is_fixed ? name : gensym(jfont_default_fixedwidth_name().toRawUTF8());
    return 0;
}

static int32_t get_font_size(int32_t* argc, t_atom** argv) { return kiv::accessor::answer(editor_font().size, argc, argv); }

static int32_t set_font_size(int32_t argc, t_atom* argv)
{
    if (double size = argc > 0 ? atom_getfloat(argv) : 0; size > 0)
        editor_font().size = size;
    return 0;
}

void t_jed::set_up()
{
    kiv::Class<t_jed> c("jed", sym::nobox);
    c.attribute<&t_jed::dirty>("dirty")
        .attribute<&t_jed::visible, &t_jed::set_visible>("visible")
        .attribute<&t_jed::visible>("listwindow")
        .attribute<&t_jed::filename>("filename")
        .attribute<&t_jed::syntax, &t_jed::current_syntax>("syntax")
        .attribute<&t_jed::title>("title")
        .attribute<&t_jed::scratch>("scratch")
        .attribute<&t_jed::rect, &t_jed::get_rect<false>, &t_jed::set_rect<false>>("rect")
        .attribute<&t_jed::rect, &t_jed::get_rect<true>, &t_jed::set_rect<true>>("windowrect");
    fontpanel_addclientattrs(c.get());
    c.attribute<&t_jed::wind>("wind", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET)
        .attribute<&t_jed::full_name>("filepath")
        .raw<&t_jed::notify>("notify")
        .raw<&t_jed::set_file>("filename")
        .on<&t_jed::get_types>(to_shown::gettypelist)
        .on<&t_jed::get_default_extension>(to_shown::getdefext)
        .on<&t_jed::get_default_place>(to_shown::getfolderpath)
        .on<&t_jed::get_default_type>(to_shown::getdeftype)
        .on<&t_jed::get_wind>(to_shown::getwind)
        .on<&t_jed::get_component>(to_shown::getcomponent)
        .raw<&t_jed::get_path>("getpath")
        .on<&t_jed::vis>(to_shown::vis)
        .raw<&t_jed::invis>("invis")
        .raw<&t_jed::normalize>("normalize")
        .on<&t_jed::set_text>(to_text_window::settext)
        .on<&t_jed::get_text>(to_text_window::gettext)
        .on<&t_jed::insert_text>(to_text_window::inserttext)
        .on<&t_jed::ok_close>(to_shown::okclose)
        .on<&t_jed::close>(to_shown::close)
        .raw<&t_jed::close_window>("wclose")
        .on<&t_jed::saveto>(to_shown::saveto)
        .on<&t_jed::update_command>(to_command_target::updatecommand)
        .on<&t_jed::take_font_of_panel>(to_font_target::fontinfochanged)
        .raw<&t_jed::repaint_status>("errorstatuschanged")
        .raw<&t_jed::get_error_status>("geterrorstatus")
        .on<&t_jed::find_next>(to_find_target::findnextclicked)
        .on<&t_jed::find_while_typing>(to_find_target::findreturnkeypressed)
        .on<&t_jed::find_previous>(to_find_target::findprevclicked)
        .on<&t_jed::hide_find_bar>(to_find_target::finddoneclicked)
        .raw<&t_jed::select_line>("selectline");
    for (auto* selector : { "findselectallclicked", "findtextchanged", "findresults1clicked", "findresults2clicked" })
        c.raw<method_false>(selector);
    c.on<&t_jed::scroll>("scroll").on<&t_jed::clear_errors>("clearerrors").on<&t_jed::set_error>("seterror");
    jed_addcommands(c.get());
    preferences_define("jed_fontname", "symbol", "Text Editor Font", "font", "Font", 0, get_font_name, set_font_name, 0);
    preferences_define("jed_fontsize", "float64", "Text Editor Font Size", "", "Font", 0, get_font_size, set_font_size, 0);
}

t_object* jed_new(void* owner, int32_t flags) noexcept
{
    return static_cast<t_object*>(object_new(sym::nobox, sym::jed, owner, flags));
}
