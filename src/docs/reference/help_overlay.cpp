// Help for an operator box of a code generator's patcher. Making a "helpover" opens the operator's help patcher if there is one;
// otherwise it is a bubble under the box, shown by "vis", with the description and a link to the documentation of operators.
#include <kiv/convenience.h>
#include <kiv/font.h>
#include <kiv/jgraphics.h>
#include <kiv/linklist.h>
#include <kiv/loader.h>
#include <kiv/patcherview.h>
#include <kiv/path.h>
#include <kiv/pattern.h>
#include <kiv/queue.h>
#include <kiv/translation.h>
#include <kiv/uibox.h>

#include <cmath>
#include <string>
#include <string_view>
#include <utility>

#include "app/services/tool_patcher.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "dataview/model/dataview.h"
#include "dataview/windows/window_boxes.h"
#include "docs/reference/reference.h"
#include "files/markup/xml_tree.h"
#include "files/search/search_path.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/to_view_owner.h"
#include "patcherview/view/view.h"
#include "system/events/later.h"
#include "ui/markup/markup.h"
#include "ui/markup/to_markup.h"
#include "ui/windows/window_shape.h"

namespace {

constexpr double overlay_width = 200, text_border = 8, pointer_size = 16, corner_size = 7, font_size = 11;

std::string_view helpover_operatorname(std::string_view name)
{
    constexpr std::pair<std::string_view, std::string_view> names[] = { { "+", "plus" }, { "-", "minus" }, { "*", "times" },
        { "/", "div" }, { "%", "mod" }, { ">", "gt" }, { "<", "lt" }, { "==", "eq" }, { "!=", "noteq" }, { "<=", "lte" },
        { ">=", "gte" } };
    for (auto [sign, word] : names)
        if (sign == name)
            return word;
    return name;
}

t_object* helpover_openhelpfile(t_symbol* domain, t_symbol* operator_name)
{
    auto name = std::string(name_of(domain)).append("-").append(helpover_operatorname(name_of(operator_name))) + ".kivhelp";
    FoundFile file;
    if (!locate_own_file_first(name, {}, file))
        return nullptr;
    t_atom arguments[10];
    auto count = int32_t(crosshatch(arguments) - arguments);
    return nameload_unique_internal(file.name.c_str(), file.path, file.type, count, arguments, 1, 1);
}

// A description may be XML, whose "text" elements hold what there is to read.
std::string readable_description(const std::string& description)
{
    auto* document = xmltree_document_new();
    auto* elements = read_xml(document, "<desc>" + description + "</desc>") ? document->getelementsbytagname(sym::text) : nullptr;
    std::string text = elements ? "" : description;
    for (int32_t i = 0; elements && i < linklist_getsize(elements); ++i)
        text.append(i > 0 ? " " : "").append(static_cast<t_xmltree_node*>(linklist_getindex(elements, i))->text());
    object_free(elements);
    object_free(document);
    return text;
}

double overlay_height_for(const std::string& text)
{
    auto* font = jfont_create(system_fontname()->name, 0, 0, font_size);
    t_jfont_extents extents {};
    double width = 0, height = 0;
    int32_t lines = 0;
    jfont_extents(font, &extents);
    jfont_text_measuretext_wrapped(font, text.c_str(), overlay_width - 2 * text_border, 0, &width, &height, &lines);
    jfont_destroy(font);
    return std::round(extents.height) * (lines + 1) + pointer_size + 2 * text_border;
}

// ---- the bubble -------------------------------------------------------------------------------------------------------------

// The window is cut to the bubble, since nothing shows through a window on a desktop without a compositor.
juce::Path bubble_outline(float height)
{
    constexpr auto width = float(overlay_width), pointer = float(pointer_size);
    juce::Path outline;
    outline.addRoundedRectangle(0, pointer, width, height - pointer, float(corner_size));
    outline.addTriangle(width / 2, 0, (width + pointer) / 2, pointer, (width - pointer) / 2, pointer);
    return outline;
}

class Bubble : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_NOOUTLINE | JBOX_INLETSLAST | JBOX_GROWY | JBOX_BACKGROUND;

    static void set_up() { kiv::BoxClass<Bubble>("helpoverui").raw<&Bubble::paint>("paint"); }

private:
    void paint(t_object* view)
    {
        constexpr int32_t top_side = 0;
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        jgraphics_bubble(g, 0.5, pointer_size, r.width - 1, r.height - pointer_size - 0.5, corner_size, r.width / 2, 0, top_side,
            0.5, pointer_size);
        auto* shading = jgraphics_pattern_create_linear(0, 0, 0, r.height);
        for (auto [place, grey] : { std::pair(0.0, 0.47), { 0.45, 0.36 }, { 0.55, 0.26 }, { 1.0, 0.16 } })
            jgraphics_pattern_add_color_stop_rgba(shading, place, grey, grey, grey, 1);
        jgraphics_set_source(g, shading);
        jgraphics_fill_preserve(g);
        jgraphics_pattern_destroy(shading);
        jgraphics_set_source_rgb(g, 0.25, 0.25, 0.25);
        jgraphics_set_line_width(g, 1);
        jgraphics_stroke(g);
    }
};

// ---- the overlay ------------------------------------------------------------------------------------------------------------

class t_helpover : public kiv::Object {
public:
    static t_object* create(t_object* view, t_symbol* domain, t_jbox* box, t_symbol* operator_name, const char* description);
    static void set_up();
    void closed() { m_window.close(); }

private:
    void build(t_symbol* operator_name, const std::string& text);
    void make_popup();
    void show();
    t_word is_visible() const { return m_window.view() && patcherview_get_visible(m_window.view()); }
    void notify(t_symbol*, t_symbol* message, void* sender, void*);
    void open_documentation();
    void follow_link(int32_t, t_atom*) { open_documentation(); }      // of which the text has one
    void view_hidden(t_object*) { end_later(); }
    void end_later() { m_end.set(); }
    void end() { object_free(this); }

    ToolPatcher m_window { this };
    t_jbox* m_button = nullptr;
    t_jbox* m_box = nullptr;
    t_object* m_box_view = nullptr;
    double m_height = 0;
    kiv::QueueElement m_end { this, kiv::method<&t_helpover::end> };
};

t_object* t_helpover::create(t_object* view, t_symbol* domain, t_jbox* box, t_symbol* operator_name, const char* description)
{
    if (auto* help_patcher = helpover_openhelpfile(domain, operator_name))
        return help_patcher;
    if (!is_object(view) || !is_object(box))
        return nullptr;
    auto* x = kiv::make<t_helpover>();
    x->m_box = box;
    x->m_box_view = view;
    object_attach_byptr_register(x, box, sym::nobox);
    object_attach_byptr_register(x, view, sym::nobox);
    x->build(operator_name, readable_description(description ? description : ""));
    return x;
}

void t_helpover::build(t_symbol* operator_name, const std::string& text)
{
    constexpr t_jrgba transparent { 1, 1, 1, 0 };
    display_init();
    m_height = overlay_height_for(text);
    m_window.open(make_tool_patcher({ 0, 0, overlay_width, m_height }, "", sym::empty));
    jpatcher_set_bgcolor(m_window, &transparent);
    object_attr_setlong(m_window, sym::boxfadetime, 0);

    add_window_box(m_window, "@kivclass helpoverui", { 0, 0, overlay_width, m_height });
    auto* markup = add_window_box(m_window,
        "@kivclass markup @border 8 @fontsize 11 @textcolor 1. 1. 1. 1. @linkcolor .43 .82 1. 1. @linkunderline 0 @linkbold 1",
        { 0, pointer_size, overlay_width, m_height - pointer_size }, { { sym::fontname, system_fontname() } });
    auto heading = "<a href=\"doc\" title=\"" + markup_escape(str_tr("Open Operator Documentation")) + "\">"
        + markup_escape(name_of(operator_name)) + "</a><br />";
    to_markup::prepend2(markup, (heading + markup_escape(text) + "<br />").c_str());
    object_attr_setobj(markup, sym::listener, this);
    object_attr_setsym(markup, sym::listenermessage, sym::linkaction);
    m_button = add_window_box(m_window, "@kivclass ostrin.button @activebgcolor .62 .66 .74 1.", { 182, 20, 13, 13 },
        { { sym::hint, gensym_tr("Open Dwix Documentation") } });
    auto* letter = add_window_box(m_window,
        R"(@kivclass comment @fontname "Times New Roman bold italic" @fontsize 10 @textcolor 1. 1. 1. 1. @ignoreclick 1 @text i)",
        { 183, 18, 13, 13 });
    for (auto* box : { markup, m_button, letter })
        if (box)
            jbox_bringtofront(box);
    object_attach_byptr_register(this, m_button, sym::box);
}

void t_helpover::make_popup()
{
    auto* settings =
        dictionary_sprintf("@autodismiss 1 @followownerview 1 @borderthickness 0. @bordercornersize 2. @candragbackground 0");
    dictionary_appendobject_flags(settings, sym::ownerview, m_box_view, OBJPTR_DATA);
    m_window.make_view(sym::jpopupholder, settings);
    object_free(settings);
}

void t_helpover::show()
{
    if (!has_display())
        return;
    if (!m_window.view())
        make_popup();
    auto* popup = as_view(m_window.view());
    if (!popup)
        return;
    t_rect r {};
    int32_t x = 0, y = 0;
    jbox_get_rect_for_view(m_box, m_box_view, &r);
    patcherview_canvas_to_screen(m_box_view, r.x + r.width / 2, r.y + r.height + 4, &x, &y);
    double place[4] { x - overlay_width / 2, double(y), overlay_width, m_height };
    object_attr_setdouble_array(popup, sym::rect, 4, place);
    object_attr_setlong(popup, sym::visible, 1);
    set_window_outline(*popup->canvas->getTopLevelComponent(), bubble_outline(float(m_height)));
}

void t_helpover::notify(t_symbol*, t_symbol* message, void* sender, void*)
{
    if (message == sym::modified && sender == m_button)
        return open_documentation();
    if (m_window.was_freed(message, sender) || (message == sym::free && (sender == m_box || sender == m_box_view)))
        end();
}

// The page is shown when the overlay has gone.
void t_helpover::open_documentation()
{
    auto show_page = [] {
        t_atom page = as_atom(sym::operators_page);
        object_method_typed(sym::kiv->thing, sym::showdoc, 1, &page, nullptr);
    };
    end_later();
    later<show_page>();
}

void t_helpover::set_up()
{
    kiv::Class<t_helpover>("helpover", sym::nobox)
        .raw<&t_helpover::show>("vis")
        .on<&t_helpover::view_hidden>(to_view_owner::patcherview_invis)
        .raw<&t_helpover::is_visible>("isvisible")
        .raw<&t_helpover::notify>("notify")
        .on<&t_helpover::follow_link>(to_markup_listener::linkaction, "linkaction");
}

}

void helpover_initclass()
{
    t_helpover::set_up();
    Bubble::set_up();
}
