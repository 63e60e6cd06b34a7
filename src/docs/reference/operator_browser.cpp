#include "docs/reference/operator_browser.h"

#include <kiv/convenience.h>
#include <kiv/translation.h>

#include "core/atoms/known_symbols.h"
#include "dataview/model/dataview.h"
#include "dataview/windows/window_boxes.h"
#include "docs/reference/to_reference_list.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/view.h"
#include "ui/markup/to_markup.h"

constexpr t_rect before_layout { 0, 0, 100, 24 };

static void send_links_to(t_jbox* markup, t_object* listener, t_symbol* message, std::initializer_list<const char*> elements)
{
    object_attr_setobj(markup, sym::listener, listener);
    object_attr_setsym(markup, sym::listenermessage, message);
    for (auto* element : elements)
        object_method_parse(markup, sym::define_element, element, nullptr);
}

void OperatorBrowser::make_frame(t_jpatcher* p, t_object* owner)
{
    std::pair font(sym::fontname, system_fontname());
    title =
        add_window_box(p, "@kivclass markup @fontsize 20 @border 2 @noviewport 1 @linkcolor 0 0 0 1", before_layout, { font });
    send_links_to(title, owner, sym::linkshowdescription, { R"(o "object %s" 1 0 0 0)" });
    to_markup::prepend2(title, "operators");
    caption =
        add_window_box(p, "@kivclass comment @fontsize 11", before_layout, { font, { sym::text, gensym_tr("operator list") } });
    filter = add_window_box(p, "@kivclass searchentry @fontsize 11.6 @output_on_keypress 1 @repetitious 1 @deboss 1 @indent 3",
        before_layout, { font, { sym::emptytext, gensym_tr("filter") } });
    object_attach_byptr_register(owner, filter, sym::box);
    details =
        add_window_box(p, "@kivclass markup @fontsize 12.5 @border 8 @bgcolor 0.87 0.894 0.917 1.", before_layout, { font });
    send_links_to(details, owner, sym::linkaction, { R"(o "object %s" 1 0 0 1)", R"(m "message %s" 0 0 1 0)" });
    panel = add_window_box(p, "@kivclass panel @border 1 @bordercolor 0.5 0.5 0.5 1.0 @rounded 0", before_layout);
    if (panel)
        jbox_sendtoback(panel);
}

void OperatorBrowser::build(t_jpatcher* p, t_object* owner, t_symbol* class_namespace, t_dictionary* operators)
{
    if (!title)
        make_frame(p, owner);
    object_free(std::exchange(list, nullptr));
    list = add_window_box(p, "@kivclass refbar", before_layout, { { sym::classnamespace, class_namespace } });
    to_reference_list::dictionary_categories(list, operators);
    object_method_typed(details, sym::set, 0, nullptr, nullptr);
    object_method(filter, sym::safeclear);      // the new list shows everything
}

void OperatorBrowser::lay_out(t_object* view, bool shows_details) const
{
    constexpr double details_height = 120;
    if (!list)
        return;
    t_rect all = as_view(view)->canvas->visibleArea(), heading { 0, 26, 0, 24 };
    double width = all.width, height = all.height;
    place_window_box(title, view, { 3, 0, 2 * width / 3 - 3, 24 });
    place_window_box(filter, view, { 2 * width / 3, 1, width / 3, 22 });
    place_window_box(caption, view, { 0, heading.y, width, heading.height });
    if (caption)
        jbox_get_rect_for_view(caption, view, &heading);      // a comment takes the height that its text needs
    double top = heading.y + heading.height;
    place_window_box(list, view, { 0, top + 2, width, height - top - (shows_details ? details_height : 0) });
    for (auto* box : { panel, details })
        if (box)
            jbox_set_hidden(box, !shows_details);
    place_window_box(panel, view, { 0, height - 118, width + 1, details_height });
    place_window_box(details, view, { 0, height - 117, width, details_height - 1 });
}
