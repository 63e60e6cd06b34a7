#include "dataview/browsers/explorer_boxes.h"

#include <kiv/convenience.h>
#include <kiv/font.h>
#include <kiv/translation.h>

#include <cmath>
#include <initializer_list>
#include <utility>

#include "app/services/clues.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "dataview/browsers/to_browser.h"
#include "dataview/model/dataview.h"
#include "files/formats/file_formats.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "patcher/box/to_text_field.h"
#include "patcher/classes/object_data.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/view.h"
#include "ui/markup/markup.h"
#include "ui/markup/to_markup.h"

constexpr double font_size = 11.6;
constexpr const char* menu_mark = "▼";

// ---- making -----------------------------------------------------------------------------------------------------------------

// Texts can hold anything, so they are never printed among the attributes.
static t_jbox* make_box(
    t_jpatcher* p, const char* attributes, std::initializer_list<std::pair<t_symbol*, const char*>> texts = {})
{
    auto* box = dictionary_sprintf("%s @patching_rect -100 -100 1 1 @fontsize %.1f", attributes, font_size);
    dictionary_appendsym(box, sym::fontname, system_fontname());
    for (auto [attribute, text] : texts)
        dictionary_appendsym(box, attribute, gensym_tr(text));
    auto* d = dictionary_new();
    dictionary_appenddictionary(d, sym::box, box);
    void* made = newobject_fromdictionary(p, d);
    object_free(d);
    return static_cast<t_jbox*>(made);
}

static void set_text(t_jbox* label, const char* text)
{
    if (!label)
        return;
    to_text_field::settext(jbox_get_textfield(label), text);
    jbox_redraw(label);
}

void ExplorerBoxes::make(t_jpatcher* p)
{
    constexpr const char* label = "@kivclass comment @fontface 1";
    constexpr const char* button = "@kivclass textbutton @mode 1 @border 0 @fontface 1 @textcolor 0.35 0.35 0.35 1. "
                                   "@bgcolor 0. 0. 0. 0.";
    show_label = make_box(p, label, { { sym::text, "Show" } });
    category_label = make_box(p, label, { { sym::text, "Category" } });
    count_label = make_box(p, "@kivclass comment");
    category_button = make_box(p, "@kivclass textbutton @border 0",
        { { sym::text, menu_mark }, { sym::annotation, "Click to show a menu of object categories" } });
    search = make_box(p, "@kivclass searchentry @deboss 1 @indent 3 @varname search", { { sym::emptytext, "Filter" } });
    for (size_t i = 0; i < kind_buttons.size(); ++i)
        kind_buttons[i] = make_box(
            p, button, { { sym::text, ExplorerFilter::labels[i] }, { sym::annotation, "Show objects matching description" } });
    for (auto& divider : dividers)
        divider = make_box(p, "@kivclass ostrin.line @ignoreclick 1");
    details = make_box(p, "@kivclass markup @border 8 @bgcolor 0.87 0.894 0.917 1.");
    for (auto* element : { R"(o "object %s" 1 0 0 1)", R"(m "message %s" 0 0 1 0)" })
        object_method_parse(details, sym::define_element, element, nullptr);
}

void ExplorerBoxes::make_browser(t_jpatcher* p, bool shows_icons)
{
    browser = make_box(p, shows_icons ? "@kivclass iconpalette" : "@kivclass obc");
    if (browser)
        jbox_sendtoback(browser);      // the dividers lie on its edges
}

// ---- the layout -------------------------------------------------------------------------------------------------------------

static double width_of(const char* text, bool is_bold = true)
{
    auto* font = jfont_create(system_fontname()->name, 0, is_bold, font_size);
    double width = 0, height = 0;
    jfont_text_measure(font, text, &width, &height);
    jfont_destroy(font);
    return std::ceil(width);
}

void ExplorerBoxes::lay_out(t_object* view, bool shows_details)
{
    constexpr double row_height = 24, details_height = 90;
    t_rect all = as_view(view)->canvas->visibleArea();
    auto place = [view](t_jbox* box, t_rect rect) {
        if (box)
            jbox_set_rect_for_view(box, view, &rect);
        return rect.x + rect.width;
    };

    // A box is never as thin as its line, which runs through its middle.
    auto place_divider = [&](t_jbox* box, double y) {
        t_rect taken {};
        place(box, { 0, y, all.width, 1 });
        if (box && jbox_get_rect_for_view(box, view, &taken) == 0)
            place(box, { 0, y - std::floor(taken.height / 2), all.width, taken.height });
    };

    double x = place(show_label, { 5, 2, width_of(str_tr("Show")) + 10, 24 }) + 3, y = 0;
    for (auto* button : kind_buttons) {
        double width = width_of(name_of(object_attr_getsym(button, sym::text))) + 14;
        if (x + width > all.width) {
            x = 50;
            y += row_height;
        }
        x = place(button, { x, y + 4, width, 16 }) + 3;
    }
    place_divider(dividers[0], y + 24);

    x = place(category_label, { 5, y + 25, width_of(str_tr("Category")) + 10, 22 }) + 5;
    place(category_button, { x, y + 27, 20, 18 });
    x = place(count_label, { x + 35, y + 26, width_of((std::string("9999 ") + str_tr("Items")).c_str(), false) + 10, 22 }) + 15;
    place(search, { x, y + 26, std::max(all.width - x, 1.0), 20 });

    double top = y + 48, bottom = std::max(all.height - (shows_details ? details_height : 0), top + 1);
    place_divider(dividers[1], top);
    place(browser, { 0, top, all.width, bottom - top });
    place_divider(dividers[2], bottom);
    place(details, { 0, bottom, all.width, details_height });
    for (auto* box : { dividers[2], details })
        if (box)
            jbox_set_hidden(box, !shows_details);
}

// ---- what they show ---------------------------------------------------------------------------------------------------------

void ExplorerBoxes::show_kinds(const ExplorerFilter& filter)
{
    for (size_t i = 0; i < kind_buttons.size(); ++i)
        object_method_long(kind_buttons[i], sym::set, filter.kinds[i], nullptr);
}

void ExplorerBoxes::name_source(t_symbol* label)
{
    object_attr_setsym(kind_buttons.back(), sym::text, gensym((std::string(label->name) + ' ' + menu_mark).c_str()));
}

void ExplorerBoxes::show_count()
{
    auto count = to_browser::count(browser);
    set_text(count_label, (std::to_string(count) + ' ' + str_tr(count == 1 ? "Item" : "Items")).c_str());
}

static std::string headed(const char* headline, const std::string& markup)
{
    return "<b>" + markup_escape(headline) + "</b><br /><br />" + markup;
}

static std::string describe_file(t_symbol* name)
{
    char file[name_size];
    t_pathid folder = 0;
    uint32_t type = 0;
    if (!put_name(file, name->name) || kiv::locate_file(file, &folder, &type, document_types) != 0)
        return {};
    char suffix[name_size];
    fileformat_suffix(file, suffix);
    auto& formats = formats_of_suffix(suffix);
    auto kind = formats.empty() ? std::string() : formats[0]->description;
    return markup_escape(str_tr("Kind") + (':' + kind)) + "<br />"
        + markup_escape(str_tr("Location") + (':' + full_name_in(folder, file)));
}

static std::string description_of(t_symbol* name)
{
    const char *headline = "", *text = "";
    if (name == sym::empty)
        return jclue_lookup("explorer", "default", &headline, &text) ? headed(headline, markup_escape(text))
                                                                     : "<b>object explorer</b>";
    auto* entry = objdata_entry(name);
    return headed(name->name, entry && entry->digest ? markup_escape(entry->digest->name) : describe_file(name));
}

static void show_in(t_jbox* details, const std::string& markup)
{
    object_method_typed(details, sym::set, 0, nullptr, nullptr);
    to_markup::prepend2(details, markup.c_str());
}

void ExplorerBoxes::describe(t_symbol* name) { show_in(details, description_of(name)); }
void ExplorerBoxes::tell(t_symbol* name, const char* text) { show_in(details, headed(name->name, markup_escape(text))); }
