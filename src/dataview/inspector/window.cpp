#include "dataview/inspector/window.h"

#include <kiv/convenience.h>
#include <kiv/linklist.h>
#include <kiv/patcherview.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <algorithm>
#include <utility>

#include "core/atoms/atom.h"
#include "core/object/object_range.h"
#include "dataview/inspector/to_inspector_window.h"
#include "dataview/inspector/to_tab.h"
#include "dataview/windows/window_boxes.h"
#include "system/events/later.h"
#include "system/scheduler/systimer.h"
#include "ui/menus/popup_menu.h"

static constexpr double band = 23;      // the height of the tabs and the search field
static constexpr const char* background = "0.91328 0.91328 0.91328 1.";

// ---- making and freeing -------------------------------------------------------------------------------------------------

void InspectorWindow::make_patcher(const t_rect& rect, t_symbol* toolbar)
{
    window.open(make_tool_patcher({ rect.x, rect.y, rect.width, rect.height }, "inspector", toolbar));
    object_attr_setparse(window, sym::bgcolor, background);
    object_attr_setsym(window, sym::defaultfocusbox, sym::insp);
    for (auto* word : { "nomenu", "exec" })
        object_method_parse(window, sym::window, word, nullptr);
}

// The dictionary is freed.
t_jbox* InspectorWindow::add_box(t_dictionary* attributes)
{
    dictionary_appendsym(attributes, sym::fontname, system_fontname());
    auto* box = add_window_box(window, attributes);
    if (box)
        object_attach_byptr_register(this, box, sym::box);
    return box;
}

bool InspectorWindow::make_boxes(Inspectees objects, const char* settings, t_symbol* clue_class)
{
    t_rect rect {};
    jpatcher_get_defrect(&rect, window);
    if (window.view())
        object_attr_get_rect(window.view(), sym::rect, &rect);
    auto* d = dictionary_sprintf("@kivclass inspector @varname insp @patching_rect 0. %.6f %.6f %.6f @autosize 1 @fontsize 14. "
                                 "@rowheight 21. @frgba 1. 1. 1. 1. @brgba 1. 1. 1. 1. %s",
        band, rect.width, std::max(rect.height - band, 1.0), settings);
    AtomList atoms(int32_t(objects.size()), objects.data());
    dictionary_appendatoms_flags(d, sym::inspectees, atoms.size(), atoms.data(), OBJPTR_KEEP);
    if (clue_class) {
        dictionary_appendsym(d, sym::clueclass, clue_class);
        dictionary_appendlong(d, sym::cluelookupattr, 1);
    }
    auto* box = add_box(d);
    if (object_class(box) != kiv::class_of<t_inspector>) {
        object_free(box);
        error("could not make inspector");
        return false;
    }
    inspector = static_cast<t_inspector*>(box);
    inspector->controller = this;
    make_tabs();
    lay_out();
    return true;
}

void InspectorWindow::make_tabs()
{
    auto* d = dictionary_sprintf(
        "@kivclass tab @fontsize 11.6 @fontface 1 @mode 1 @rounded 18 @valign 1 @segmented 1 @border 1 @borderoncolor %s "
        "@textcolor .45 .45 .45 1. @tabcolor .8 .8 .8 1. @htextcolor 1. 1. 1. 1. @htabcolor .6 .6 .6 1. "
        "@clicktextcolor 1. 1. 1. 1. @clicktabcolor .65 .67 .75 1. @hovertextcolor .22 .22 .22 1. @hovertabcolor .65 .67 .75 1.",
        background);
    auto* common = to_inspector_window::getcommontabname(this);
    auto names =
        atoms_of(inspector_view_name(VIEW_BASIC), common, inspector_view_name(VIEW_RECENT), inspector_view_name(VIEW_ALL));
    dictionary_appendatoms(d, sym::tabs, int32_t(names.size()), names.data());
    dictionary_appendsym(d, sym::annotation_name, gensym_tr("View Selector"));
    dictionary_appendsym(d, sym::annotation, gensym_tr("Use this tab to filter the attributes you are viewing"));
    tabs = add_box(d);
    auto pressed = [](t_object*, t_symbol* tab, double offset, void* owner) {
        static_cast<InspectorWindow*>(owner)->pop_up_categories(tab, offset);
    };
    to_tab::setdragcallback(tabs, pressed, this);

    d = dictionary_fromtext("@kivclass searchentry @deboss 1 @indent 3 @fontsize 11.6 @has_history_popup 2");
    dictionary_appendsym(d, sym::emptytext, gensym_tr("Filter"));
    search = add_box(d);
}

void InspectorWindow::free_boxes()
{
    t_jbox* boxes[] = { std::exchange(tabs, nullptr), std::exchange(search, nullptr), std::exchange(inspector, nullptr) };
    for (auto* box : boxes)
        if (is_object(box))
            object_free(box);
}

void InspectorWindow::closed()
{
    window.close();
    inspector = nullptr;
    tabs = search = nullptr;
}

void InspectorWindow::forget(void* freed)
{
    if (freed == inspector)
        inspector = nullptr;
    else if (freed == tabs)
        tabs = nullptr;
    else if (freed == search)
        search = nullptr;
}

// ---- the band -----------------------------------------------------------------------------------------------------------

void InspectorWindow::choose_tab(t_symbol* name)
{
    auto names = attribute_value(tabs, sym::tabs);
    auto found = std::ranges::find(names, name, [](auto& atom) { return atom_getsym(&atom); });
    choose_tab(found == names.end() ? int32_t(VIEW_BASIC) : int32_t(found - names.begin()));
}

void InspectorWindow::choose_tab(int32_t index)
{
    if (tabs)
        object_method_long(tabs, sym::int_, index, nullptr);
}

// A narrow window has its search field out of sight.
void InspectorWindow::lay_out()
{
    t_rect all {};
    if (!window.view() || object_attr_get_rect(window.view(), sym::rect, &all) != 0)
        return;
    auto place = [](t_jbox* box, t_rect rect) {
        if (box)
            object_attr_set_rect(box, sym::patching_rect, &rect);
    };
    bool is_wide = all.width > 324;
    place(search, is_wide ? t_rect { 266, 2, all.width - 270, band - 2 } : t_rect { -10, -10, 1, 1 });
    place(tabs, { 1, 1, is_wide ? 260 : all.width - 1, band - 1 });
    place(inspector, { 0, band, all.width, all.height - band });
}

void InspectorWindow::use_system_font()
{
    for (auto* box : { tabs, search })
        object_attr_setsym(box, sym::fontname, system_fontname());
}

// The click that closes the menu does not open it again.
void InspectorWindow::pop_up_categories(t_symbol* tab, double offset)
{
    if (!tab)
        m_menu_end = 0;
    if (tab != inspector_view_name(VIEW_ALL) || !inspector || !window.view() || raw_time() - m_menu_end <= 1000)
        return;
    auto categories = inspector->categories();
    auto* menu = jpopupmenu_create();
    for (int32_t id = 1; auto* category : categories) {
        auto look = category_look(category);
        jpopupmenu_additem(menu, id++, look.title->name, nullptr, 0, 0, look.icon);
    }
    t_rect rect {};
    int32_t x = 0, y = 0;
    jbox_get_rect_for_view(tabs, window.view(), &rect);
    patcherview_canvas_to_screen(window.view(), rect.x, rect.y, &x, &y);
    int32_t chosen = jpopupmenu_popup_atrect(menu, x + offset, y, rect.width - offset, rect.height);
    jpopupmenu_destroy(menu);
    m_menu_end = raw_time();
    if (chosen > 0 && inspector)
        later<&t_inspector::open_only>(inspector, categories[size_t(chosen) - 1]);
}

// ---- columns ------------------------------------------------------------------------------------------------------------

void InspectorWindow::save_column_widths(t_dictionary*& widths) const
{
    if (!inspector || !inspector->dv || !jdataview_isshownin(inspector->dataview(), nullptr))
        return;
    object_free(widths);
    jdataview_savecolumnwidths(inspector->dataview(), &widths);
}

bool InspectorWindow::shows_attribute_column() const
{
    return inspector && !inspector->dataview()->column(sym::attrname)->hidden;
}

void InspectorWindow::toggle_attribute_column()
{
    jcolumn_setvisible(inspector->dataview()->column(sym::attrname), !shows_attribute_column());
}
