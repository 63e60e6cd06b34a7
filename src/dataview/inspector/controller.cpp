#include "dataview/inspector/controller.h"

#include <kiv/convenience.h>
#include <kiv/translation.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "app/services/clues.h"
#include "app/services/to_window.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "core/text/translation.h"
#include "dataview/inspector/commands.h"
#include "dataview/inspector/quickref.h"
#include "dataview/inspector/to_inspector_window.h"
#include "files/preferences/preferences.h"
#include "files/search/to_documented.h"
#include "patcher/box/box.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/to_view_owner.h"
#include "patcherview/view/view.h"
#include "system/events/event_context.h"
#include "ui/panels/to_font_panel.h"

using Controller = t_inspectorcontroller;

static std::vector<Controller*>& controllers()
{
    static auto& all = *new std::vector<Controller*>;
    return all;
}

// A view without a window stands for itself.
static t_object* holder_of(t_object* view)
{
    auto* shown = as_view(view);
    return shown && shown->window ? shown->window : view;
}

Controller::t_inspectorcontroller()
{
    controllers().push_back(this);
    object_attach_byptr_register(this, sym::kiv->thing, sym::nobox);
}

void Controller::closed()
{
    std::erase(controllers(), this);
    set_target(nullptr);
    if (window.view())
        object_attr_setattrval(sym::kiv->thing, sym::inspectorwindow_rect, sym::rect, window.view());
    InspectorWindow::closed();
    object_free(std::exchange(m_column_widths, nullptr));
}

// ---- what is inspected --------------------------------------------------------------------------------------------------

void Controller::set_target(t_object* new_target)
{
    if (new_target != target)
        m_is_dragging = false;
    watch(this, target, new_target);
}

static std::string help_name(t_object* x)
{
    if (is_box(x))
        x = named_object(as_box(x));
    char name[2048] = "";
    to_documented::helpname(x, name);
    return *name ? name : object_classname(x)->name;
}

static t_symbol* title_for(Inspectees objects)
{
    if (objects.empty())
        return gensym_tr("inspector");
    auto name = help_name(objects[0]);
    bool is_shared = std::ranges::all_of(objects, [&](auto* x) { return help_name(x) == name; });
    char title[512];
    std::snprintf(title, sizeof title, translated_format("%s inspector"), is_shared ? name.c_str() : str_tr("multiple objects"));
    return gensym(title);
}

void Controller::inspect(t_object* new_target, Inspectees objects)
{
    EventContext context(EVENTCONTEXT_UI, this);
    set_target(new_target);
    if (window && std::ranges::equal(objects, inspected()) && objects.empty() == !inspector)
        return;
    save_column_widths(m_column_widths);
    free_boxes();
    if (!window) {
        t_rect rect {};
        object_attr_get_rect(sym::kiv->thing, sym::inspectorwindow_rect, &rect);
        make_patcher(rect.width != 0 ? rect : t_rect { 200, 200, 500, 400 }, sym::inspectorwindow);
    }
    jpatcher_set_title(window, title_for(objects));
    if (objects.empty())
        return jclue_settext("", -1, "");
    std::string settings = "@boxtarget 1 @objtype 1 @showsaveable 1 @savelasttab 1 @attrvisible ";
    settings += preferences_getlong("inspector_showattrs") ? '1' : '0';
    if (!make_boxes(objects, settings.c_str()))
        return;
    if (m_column_widths)
        jdataview_restorecolumnwidths(inspector->dataview(), m_column_widths);
    choose_first_tab();
}

void Controller::choose_first_tab()
{
    if (auto* name = remembered_view(inspector->inspected))
        return choose_tab(name);
    int32_t last = preferences_getlong("inspector_tab");
    choose_tab(last >= 0 ? last : inspector->wrapped.empty() ? VIEW_BASIC : VIEW_COMMON);
}

void Controller::show_tab(int32_t index)
{
    m_view_index = index;
    inspector->searchtext = sym::empty;
    if (search)
        object_method_typed(search, sym::safeclear, 0, nullptr, nullptr);
    inspector->select_view(index);
    if (inspector->savelasttab)
        object_attr_setlong(sym::kiv->thing, sym::inspector_tab, index);
}

// A locked view has no selection: what the user has asked to inspect there stays as long as it lives.
void Controller::refresh(bool is_forced)
{
    if (holder && !(window.view() && object_attr_getlong(window.view(), sym::visible)))
        return;
    std::vector<t_object*> boxes;
    for (auto& atom : attribute_value(target, sym::selectedboxes))
        boxes.push_back(atom_getobj(&atom));
    if (auto* v = as_view(target); v && v->is_locked())
        boxes = inspected();
    if (is_forced && inspector)
        inspect(target, {});
    inspect(target, boxes);
}

bool Controller::is_inspecting(int32_t count, t_object** objects) const
{
    auto own = inspected();
    return size_t(count) == own.size() && std::is_permutation(own.begin(), own.end(), objects);
}

// ---- notifications ------------------------------------------------------------------------------------------------------

// Of those that it is attached to only the kiv object notifies from other threads, and then not of its active window.
void Controller::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    auto* attribute = changed_attribute(message, data);
    if (sender == sym::kiv->thing) {
        if (attribute == sym::activewindow)
            follow_window(object_attr_getobj(sender, attribute));
    } else if (message == sym::free) {
        hear_free(sender);
    } else if (sender == target) {
        hear_target(message, attribute);
    } else if (sender == holder && attribute == sym::commandtarget) {      // another tab of the window
        follow_window(holder);
    } else if (sender == window.view() && (attribute == sym::rect || attribute == sym::visible)) {
        if (attribute == sym::visible)
            refresh(false);
        lay_out();
    } else if (!inspector) {
        return;
    } else if (sender == tabs && attribute == sym::activetab) {
        show_tab(object_attr_getlong(tabs, attribute));
    } else if (sender == inspector && message == sym::redraw) {
        inspector->select_view(m_view_index);
    } else if (sender == search && message == sym::searchtext) {
        inspector->searchtext = static_cast<t_symbol*>(data);
        inspector->select_view(m_view_index);
    }
}

void Controller::hear_free(void* sender)
{
    window.was_freed(sym::free, sender);
    forget(sender);
    if (sender != target && sender != holder)
        return;
    if (holder)
        object_free(this);
    else
        inspect(nullptr, {});
}

// The editing controller is asked whether a transaction is open, since the end of one that recorded nothing is not announced.
void Controller::hear_target(t_symbol* message, t_symbol* attribute)
{
    if (message == sym::startdrag) {
        m_is_dragging = true;
    } else if (message == sym::begintransaction) {
        m_is_pending = false;
    } else if (message == sym::enddrag || message == sym::endtransaction) {
        m_is_dragging &= message != sym::enddrag;
        refresh(std::exchange(m_is_pending, false));
    } else if (attribute == sym::selectedboxes && !m_is_dragging) {
        auto* editor = as_view(target) ? as_controller(as_view(target)->patcher->controller) : nullptr;
        m_is_pending = editor && editor->is_editing();
        if (!m_is_pending)
            refresh(false);
    }
}

void Controller::follow_window(t_object* active)
{
    auto* shown = to_window::getassoc(active);
    if (!window || (holder && (!as_view(shown) || holder_of(shown) != holder)))
        return;
    if (active && inspector && inspector->is_editing())
        return inspector->end_change();
    if (shown == window.view() || shown == target || (inspector && inspector->modal))
        return;
    auto* v = as_view(shown);
    void* color_panel = nullptr;
    if (!v)
        return inspect(nullptr, {});
    object_obex_lookup(v->patcher, sym::colorpanel, &color_panel);
    if (v->is_locked() || color_panel)
        return;
    set_target(v);
    refresh(false);
}

// ---- asking for one -----------------------------------------------------------------------------------------------------

Controller* jinspector_inspect(t_object* view, Inspectees objects, bool per_holder)
{
    auto* holder = per_holder && view ? holder_of(view) : nullptr;
    auto found = std::ranges::find(controllers(), holder, &Controller::holder);
    auto* controller = found == controllers().end() ? kiv::make<Controller>() : *found;
    if (holder && !std::exchange(controller->holder, holder) && holder != view)
        object_attach_byptr_register(controller, holder, sym::nobox);
    controller->inspect(view, objects);
    return controller;
}

t_object* jinspector_show(Controller* c)
{
    EventContext context(EVENTCONTEXT_UI, c);
    if (!c->window || !c->target)
        return nullptr;
    if (!c->window.view())
        c->window.make_view(sym::empty);
    if (auto* shown = as_view(c->target))
        shown->open_drawer(as_view(c->window.view()));
    c->lay_out();
    if (c->inspector)
        object_method_obj(c->window, sym::grabfocus, c->inspector, nullptr);
    return c->window.view();
}

// ---- the class ----------------------------------------------------------------------------------------------------------

static t_object* target_of(InspectorWindow& w) { return static_cast<Controller&>(w).target; }

static t_word is_layout_attribute(t_object* x, t_symbol* name)
{
    return has_mark(object_attr_get(x, name), sym::jboxattr) && name != sym::ignoreclick && name != sym::varname
        && name != sym::hint && name != sym::annotation;
}

static bool shows_names(InspectorWindow& w) { return w.shows_attribute_column(); }

static void toggle_names(InspectorWindow& w)
{
    w.toggle_attribute_column();
    object_attr_setlong(sym::kiv->thing, sym::inspector_showattrs, w.shows_attribute_column());
}

static void make_attribute_box(InspectorWindow& w)
{
    auto* row = selected_row(w);
    auto* box = box_of(row->first());
    jbox_quickref_makebox(box, target_of(w), 0, row->name);
    if (is_object(box))
        object_attr_setobj(target_of(w), sym::selectedboxes, box);
}

static bool can_make_attribute_box(InspectorWindow& w)
{
    auto* v = as_view(target_of(w));
    return v && !v->is_locked() && selected_row(w) && box_of(selected_row(w)->first());
}

static constexpr InspectorCommand own_commands[] = {
    forwarded<"undo", target_of>,
    forwarded<"redo", target_of>,
    { "showattrs", toggle_names, [](InspectorWindow& w) { return w.inspector != nullptr; }, shows_names },
    { "makeselectedattr", make_attribute_box, can_make_attribute_box },
};

static t_symbol* common_tab_name(Controller*) { return gensym_tr("Layout"); }
static AttributeFilter common_tab_filter(Controller*) { return is_layout_attribute; }
static t_object* get_font_view(Controller* x, t_atom*) { return x->target; }

void Controller::set_up()
{
    preferences_definestored("inspectorwindow_rect", "atom", "Inspector Location", "rect", "Inspector", "0. 0. 0. 0.");
    preferences_definestored("inspector_tab", "long", "Inspector Tab", nullptr, "Inspector", "-1");
    preferences_definestored("inspector_showattrs", "long", "Inspector Show Attribute Names", "onoff", "Inspector", "0");
    kiv::Class<Controller> c("inspectorcontroller", sym::nobox);
    c.raw<&Controller::notify>("notify")
        .on<&Controller::view_hidden>(to_view_owner::patcherview_invis)
        .on<&Controller::is_inspecting>(to_font_client_owner::matchinspectees)
        .on<&Controller::use_system_font>(to_view_owner::updatelookandfeel)
        .on<common_tab_name>(to_inspector_window::getcommontabname)
        .on<common_tab_filter>(to_inspector_window::getcommontabfiltermethod)
        .on<get_font_view>(to_inspector_window::getfontview);
    add_commands<own_commands>(c, OtherCommands::PASSED_ON);
    add_value_commands(c.get());
    add_row_commands(c.get());
}
