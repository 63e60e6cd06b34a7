#include "dataview/drawer/drawer_controller.h"

#include <kiv/console.h>
#include <kiv/convenience.h>
#include <kiv/fileformat.h>
#include <kiv/translation.h>

#include <cstdio>
#include <utility>

#include "core/atoms/atom.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "dataview/browsers/browsers.h"
#include "dataview/browsers/explorer.h"
#include "dataview/console/to_patcher_owner.h"
#include "dataview/inspector/controller.h"
#include "dataview/inspector/quickref.h"
#include "files/formats/file_formats.h"
#include "files/preferences/preferences.h"
#include "patcher/box/box.h"
#include "patcherview/hooks.h"
#include "patcherview/view/frame.h"
#include "patcherview/view/to_drawer_controller.h"
#include "patcherview/view/view.h"
#include "system/events/event_context.h"

namespace {

enum Tab { EXPLORER, INSPECTOR, REFERENCE, CONSOLE };

t_symbol* tab_name(Tab tab)
{
    constexpr const char* names[] = { "Explorer", "Inspector", "Reference", "Kiv" };
    return gensym_tr(names[tab]);
}

class DrawerController : public kiv::Object {
public:
    static DrawerController* create(t_object* view)
    {
        return as_view(view) ? kiv::make<DrawerController>(as_view(view)) : nullptr;
    }
    static void set_up();
    explicit DrawerController(t_patcherview* owner)
        : m_owner(owner)
    {
    }
    void closed();

    void show_explorer(int32_t in_sidebar, double x, double y);
    void inspect(t_object* view, kiv::Atoms boxes);

private:
    std::vector<t_atom> tabs() const;
    t_symbol* first_tab() const;
    void select_tab(t_symbol* name);
    void show_inspector();
    void show_reference();
    void show_console(int32_t in_sidebar);
    void open_with(t_object* view);
    void set_active_view(kiv::Atoms atoms) { m_active_view = atoms.empty() ? nullptr : keep(atom_getobj(&atoms[0])); }

    t_object* keep(void* x);      // attaches, so that the field which holds it is cleared when it is freed
    void notify(t_symbol*, t_symbol* message, void* sender, void*);

    t_patcherview* m_owner;
    t_object* m_active_view = nullptr;
    t_symbol* m_active_name = sym::empty;
    t_object* m_explorer = nullptr;
    t_object* m_explorer_view = nullptr;
    t_object* m_reference = nullptr;
    t_object* m_reference_view = nullptr;
    t_object* m_console_view = nullptr;
};

t_object* DrawerController::keep(void* x)
{
    if (!x || !is_object(x))
        return nullptr;
    object_attach_byptr_register(this, x, sym::nobox);
    return static_cast<t_object*>(x);
}

void DrawerController::notify(t_symbol*, t_symbol* message, void* sender, void*)
{
    forget_freed(message, sender, m_active_view, m_explorer, m_explorer_view, m_reference, m_reference_view, m_console_view);
}

// The explorer and the reference free their own views.
void DrawerController::closed()
{
    for (auto* field : { &m_explorer, &m_reference })
        if (auto* x = std::exchange(*field, nullptr); is_object(x))
            object_free(x);
    if (auto* view = as_view(std::exchange(m_console_view, nullptr)))
        view->close();
}

// ---- tabs ---------------------------------------------------------------------------------------------------------------

std::vector<t_atom> DrawerController::tabs() const
{
    if (auto* assoc = m_owner->patcher->owner; object_attr_get(assoc, sym::drawertabs))
        return attribute_value(assoc, sym::drawertabs);
    return { as_atom(tab_name(EXPLORER)), as_atom(tab_name(INSPECTOR)), as_atom(tab_name(REFERENCE)),
        as_atom(tab_name(CONSOLE)) };
}

t_symbol* DrawerController::first_tab() const
{
    auto names = tabs();
    return names.empty() ? sym::empty : atom_getsym(&names[0]);
}

void DrawerController::select_tab(t_symbol* name)
{
    EventContext context(EVENTCONTEXT_UI, m_owner, EVENTVARIANT_COMMAND);
    if (auto* assoc = m_owner->patcher->owner) {
        int32_t is_taken = 0;
        m_active_name = name;
        to_patcher_owner::drawertabclicked(assoc, m_owner, name, &is_taken);
        if (is_taken || !is_object(this))
            return;
    }
    if (name == tab_name(EXPLORER))
        show_explorer(true, 0, 0);
    else if (name == tab_name(INSPECTOR))
        show_inspector();
    else if (name == tab_name(REFERENCE))
        show_reference();
    else if (name == tab_name(CONSOLE))
        show_console(true);
}

void DrawerController::open_with(t_object* view)
{
    if (view)
        m_owner->open_drawer(as_view(view));
    else
        m_owner->hide_drawer_view();
}

// ---- what they show -----------------------------------------------------------------------------------------------------

void DrawerController::show_explorer(int32_t in_sidebar, double x, double y)
{
    if (!in_sidebar)
        return show_floating_explorer(m_owner->current_tab(), x, y);
    m_active_name = tab_name(EXPLORER);
    if (!m_explorer)
        m_explorer = keep(new_explorer());
    auto* explorer = as_explorer(m_explorer);
    if (explorer && !m_explorer_view) {
        m_explorer_view = keep(explorer->show(true));
        object_attr_setobj(explorer, sym::ownerpatcherview, m_owner);
    }
    if (explorer)
        explorer->set_target(m_owner->current_tab(), x, y);
    open_with(m_explorer_view);
}

void DrawerController::inspect(t_object* view, kiv::Atoms boxes)
{
    m_active_name = tab_name(INSPECTOR);
    std::vector<t_object*> objects;
    for (auto& atom : boxes)
        objects.push_back(atom_getobj(&atom));
    jinspector_show(jinspector_inspect(view, objects, true));
}

void DrawerController::show_inspector()
{
    auto* view = m_owner->current_tab();
    auto boxes = attribute_value(view, sym::selectedboxes);
    inspect(view, boxes);
}

// The name of the patcher's file, without the suffix of a document.
t_symbol* reference_name(t_jpatcher* p)
{
    char name[512];
    std::snprintf(name, sizeof name, "%s", name_of(p->filename));
    fileformat_stripsuffixfortypes(name, document_types.data(), document_types.size(), 0);
    return gensym(name);
}

void DrawerController::show_reference()
{
    m_active_name = tab_name(REFERENCE);
    bool has_selection = !attribute_value(m_owner->current_tab(), sym::selectedboxes).empty();
    auto* name = has_selection ? sym::empty : reference_name(m_owner->patcher);
    if (name != sym::empty || !m_reference_view) {
        if (auto* old = as_view(m_reference_view))
            old->close();
        if (auto* old = std::exchange(m_reference, nullptr); is_object(old))
            object_free(old);
        m_reference = keep(object_new(sym::nobox, sym::refbarwindow, name, sym::empty, m_owner));
        m_reference_view = keep(object_attr_getobj(m_reference, sym::view));
    }
    open_with(m_reference_view);
}

void DrawerController::show_console(int32_t in_sidebar)
{
    if (!in_sidebar)
        return jkivwindow_show();
    m_active_name = tab_name(CONSOLE);
    if (!m_console_view)
        m_console_view = keep(jkivwindow_makeview(jkivwindow_newpatcher(), sym::empty));
    open_with(m_console_view);
}

// All drawers have the width that the settings hold.
int32_t get_setting(DrawerController*, t_attribute* a, int32_t* argc, t_atom** argv)
{
    return object_attr_getvalueof(sym::kiv->thing, a->name, argc, argv);
}

int32_t change_setting(DrawerController*, t_attribute* a, int32_t argc, t_atom* argv)
{
    return object_attr_setvalueof(sym::kiv->thing, a->name, argc, argv);
}

void DrawerController::set_up()
{
    using X = DrawerController;
    kiv::Class<X>("drawercontroller", sym::nobox)
        .raw<&X::notify>("notify")
        .on<&X::first_tab>(to_drawer_controller::getfirsttab)
        .on<&X::select_tab>(to_drawer_controller::selecttab)
        .raw<&X::show_explorer>("showexplorer")
        .raw<&X::show_inspector>("showinspector")
        .on<&X::show_reference>(to_drawer_controller::showreference)
        .on<&X::show_console>(to_drawer_controller::showconsole)
        .attribute<&X::m_active_view, &X::set_active_view>("activeview")
        .attribute<&X::m_active_name>("activeviewname")
        .attribute<&X::tabs>("tabs", 0, sym::symbol)
        .attribute<get_setting, change_setting>("drawerwidth", 0, sym::long_);
}

// ---- what views ask for -------------------------------------------------------------------------------------------------

DrawerController* drawer_controller_of(t_patcherview* v)
{
    auto* x = v->root()->drawercontroller;
    return object_class(x) == kiv::class_of<DrawerController> ? static_cast<DrawerController*>(x) : nullptr;
}

// The view's message "inspector": selects the boxes, if any are named, and shows the selection in the drawer.
void open_inspector(t_patcherview* v, t_symbol*, int32_t argc, t_atom* argv)
{
    EventContext context(EVENTCONTEXT_UI, v, EVENTVARIANT_COMMAND);
    std::vector<t_atom> boxes;
    for (auto& atom : std::span(argv, size_t(argc)))
        if (auto* x = atom_getobj(&atom); is_object(x) && is_box(x) && as_box(x)->patcher == v->patcher)
            boxes.push_back(atom);
    if (boxes.empty())
        boxes = attribute_value(v, sym::selectedboxes);
    else if (!v->is_locked())
        object_attr_setvalueof(v, sym::selectedboxes, int32_t(boxes.size()), boxes.data());
    if (auto* drawer = drawer_controller_of(v))
        drawer->inspect(v, boxes);
}

void open_explorer(t_object* view, double x, double y)
{
    auto* v = as_view(view);
    auto* drawer = drawer_controller_of(v);
    if (drawer && v->root()->frame && v->root()->frame->showsDrawer())
        drawer->show_explorer(true, x, y);
    else
        show_floating_explorer(v, x, y);
}

}

void drawercontroller_initclass()
{
    // Files and scripts may name the first two, but nothing goes by them.
    static char new_patcher_shows_drawer = 1, help_patcher_shows_drawer = 1;
    preferences_defineoption(
        "newpatchershowsdrawer", "New Patcher Shows Sidebar", "Interface", &new_patcher_shows_drawer, nullptr, 0);
    preferences_defineoption(
        "helppatchershowsdrawer", "Help Patcher Shows Sidebar", "Interface", &help_patcher_shows_drawer, nullptr, 0);
    preferences_definestored("drawerwidth", "long", "Patcher Drawer Width", nullptr, "Drawer", "400");
    for (auto* name : { "newpatchershowsdrawer", "helppatchershowsdrawer", "drawerwidth" })
        class_attr_describe(object_class(sym::kiv->thing), name, { .marks = "invisible" });

    DrawerController::set_up();
    kiv::Members<t_patcherview>(kiv::class_of<t_patcherview>).on<open_inspector>("inspector");
    patcherview_hooks.show_explorer = open_explorer;
    patcherview_hooks.show_quickref = [](t_jbox* b, t_object* view, int32_t inlet, int32_t flags) {
        jbox_quickref_popup(flags, b, view, inlet);
    };
}
