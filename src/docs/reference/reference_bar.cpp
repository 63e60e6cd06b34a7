// The reference bar, which the sidebar's Reference tab shows. It follows the selection in the window that it belongs to. Beside a
// patcher whose namespace is bound to a dictionary of operators it is a browser of those; beside any other it stays empty.
#include <kiv/convenience.h>
#include <kiv/patcherview.h>
#include <kiv/path.h>
#include <kiv/refpage.h>

#include <string>
#include <utility>

#include "app/menus/command_table.h"
#include "app/services/tool_patcher.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "dataview/inspector/attribute_facts.h"
#include "docs/reference/operator_browser.h"
#include "docs/reference/page_folders.h"
#include "docs/reference/reference.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/class_reference.h"
#include "files/search/to_documented.h"
#include "patcher/box/box.h"
#include "patcherview/view/view.h"
#include "ui/markup/to_markup.h"

namespace {

// The words are pairs: "type", the kind of page, and "name". It needs no bar, so that the explorer's links can use it.
void show_linked_page(void*, int32_t argc, t_atom* argv)
{
    t_symbol *type = nullptr, *name = nullptr;
    for (int32_t i = 0; i + 1 < argc; i += 2) {
        if (atom_getsym(&argv[i]) == sym::type)
            type = atom_getsym(&argv[i + 1]);
        if (atom_getsym(&argv[i]) == sym::name)
            name = atom_getsym(&argv[i + 1]);
    }
    if (!type || !name)
        return;
    std::string file = name->name;
    file += type == sym::tutorial ? tutorial_suffix : type == sym::vignette ? vignette_suffix : "";
    t_atom page = as_atom(gensym(file.c_str()));
    object_method_typed(sym::kiv->thing, sym::showdoc, 1, &page, nullptr);
}

t_symbol* documented_class_of(t_jbox* box)
{
    auto* x = named_object(box);
    char name[2048] = "";
    if (object_classname(x) != sym::jpatcher)
        put_name(name, name_of(object_attr_getsym(box, sym::description)));
    else
        to_documented::helpname(x, name);
    return *name ? gensym(name) : object_classname(x);
}

class t_refbarwindow : public kiv::Object {
public:
    static t_refbarwindow* create(t_symbol* class_name, void*, t_object* owner_view);
    static void set_up();
    void closed();

    // Only the operators are ever shown, so the history is the number of steps in each direction.
    enum Step { NEW, BACK, FORWARD };
    void show_operators(Step step);
    bool has_class_pages() const { return m_browser.list && m_namespace == sym::box; }

    t_symbol* class_name = nullptr;
    int32_t steps_back = 0, steps_forward = 0;

private:
    void open(t_symbol* name);
    t_object* view() const { return m_window.view(); }
    t_object* make_view(int32_t has_no_window);
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);
    void attribute_changed(void* sender, t_symbol* attribute);

    void track_active_window();
    void follow_selection();
    void show_class(t_symbol* name);
    void record(Step step);
    void read_namespace();
    void build_browser();
    void lay_out();

    void follow_link(int32_t argc, t_atom* argv);
    void follow_operators_link(int32_t argc, t_atom* argv);

    ToolPatcher m_window { this };
    t_object* m_owner_view = nullptr;
    t_object* m_tracked_view = nullptr;
    OperatorBrowser m_browser;
    t_symbol* m_namespace = sym::box;
    char m_shows_details = 1;
};

// ---- beginning and end ------------------------------------------------------------------------------------------------------

t_refbarwindow* t_refbarwindow::create(t_symbol* class_name, void*, t_object* owner_view)
{
    auto* x = kiv::make<t_refbarwindow>();
    x->m_owner_view = as_view(owner_view);
    x->open(class_name);
    return x;
}

void t_refbarwindow::open(t_symbol* name)
{
    constexpr t_jrgba background { 0.9, 0.9, 0.9, 1 };
    m_window.open(make_tool_patcher({ 600, 100, 250, 600 }, "Documentation", sym::refbarwindow));
    jpatcher_set_bgcolor(m_window, &background);
    if (*name_of(name))
        show_class(name);
    else
        build_browser();
    make_view(m_owner_view != nullptr);
    if (m_owner_view) {
        object_attach_byptr_register(this, m_owner_view, sym::nobox);
        as_view(m_owner_view)->open_drawer(as_view(view()));
    } else {
        m_window.show();
    }
    lay_out();
    object_attach_byptr_register(this, sym::kiv->thing, sym::nobox);
    track_active_window();
}

t_object* t_refbarwindow::make_view(int32_t has_no_window)
{
    m_window.make_view(has_no_window ? sym::empty : sym::jwind);
    lay_out();
    return view();
}

void t_refbarwindow::closed()
{
    m_browser = {};
    m_window.close();
}

void t_refbarwindow::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    if (m_window.was_freed(message, sender)) {
        object_free(this);
    } else if (forget_freed(message, sender, m_owner_view, m_tracked_view)) {
        return;
    } else if (message == sym::searchtext && m_browser.list) {
        object_method(m_browser.list, sym::perform_filter_contains, data);
    } else if (auto* attribute = changed_attribute(message, data)) {
        attribute_changed(sender, attribute);
    }
}

void t_refbarwindow::attribute_changed(void* sender, t_symbol* attribute)
{
    if (sender == sym::kiv->thing && attribute == sym::activewindow)
        track_active_window();
    else if (sender == m_tracked_view && attribute == sym::selectedboxes)
        follow_selection();
    else if (sender == view() && (attribute == sym::rect || attribute == sym::visiblecanvasrect))
        lay_out();
}

// ---- following the user -----------------------------------------------------------------------------------------------------

void t_refbarwindow::track_active_window()
{
    auto* owner = as_view(m_owner_view);
    if (!owner || !owner->window || owner->window != object_attr_getobj(sym::kiv->thing, sym::activewindow)
        || owner->current_tab() == m_tracked_view)
        return;
    if (m_tracked_view && m_tracked_view != owner)
        object_detach_byptr(this, m_tracked_view);
    m_tracked_view = owner->current_tab();
    if (m_tracked_view != owner)
        object_attach_byptr_register(this, m_tracked_view, sym::nobox);
    follow_selection();
}

void t_refbarwindow::follow_selection()
{
    if (!view() || !patcherview_get_visible(view()))
        return;
    auto selected = attribute_value(m_tracked_view, sym::selectedboxes);
    if (selected.size() == 1) {
        show_class(documented_class_of(as_box(selected[0].o)));
        lay_out();
    } else if (selected.empty() && m_namespace != sym::box) {
        show_operators(NEW);
    }
}

void t_refbarwindow::record(Step step)
{
    if (m_namespace == sym::box)
        return;
    ++(step == BACK ? steps_forward : steps_back);
    if (step == NEW)
        steps_forward = 0;
}

// ---- what it shows ----------------------------------------------------------------------------------------------------------

void t_refbarwindow::read_namespace()
{
    auto* owner = as_view(m_owner_view);
    m_namespace = owner && *name_of(owner->patcher->class_space) ? owner->patcher->class_space : sym::box;
}

void t_refbarwindow::show_class(t_symbol* name)
{
    name = object_refpage_getdocname(name);
    if (std::exchange(class_name, name) == name)
        return;
    record(NEW);
    read_namespace();
}

void t_refbarwindow::show_operators(Step step)
{
    steps_back -= step == BACK;
    steps_forward -= step == FORWARD;
    record(step);
    class_name = nullptr;
    build_browser();
    lay_out();
}

void t_refbarwindow::build_browser()
{
    read_namespace();
    if (auto* operators = m_namespace->thing;
        m_namespace != sym::box && is_object(operators) && object_classname(operators) == sym::dictionary)
        m_browser.build(m_window, this, m_namespace, static_cast<t_dictionary*>(operators));
}

void t_refbarwindow::lay_out()
{
    if (view())
        m_browser.lay_out(view(), m_shows_details);
}

// ---- links and commands -----------------------------------------------------------------------------------------------------

void t_refbarwindow::follow_link(int32_t argc, t_atom* argv)
{
    if (argc >= 2 && atom_getsym(argv) == sym::object) {
        show_class(atom_getsym(&argv[1]));
        lay_out();
    } else if (argc >= 1 && atom_getsym(argv) == sym::link) {
        show_linked_page(this, argc - 1, argv + 1);
    }
}

void t_refbarwindow::follow_operators_link(int32_t argc, t_atom* argv)
{
    if (argc >= 1 && atom_getsym(argv) == sym::operators)
        show_operators(NEW);
}

using Bar = t_refbarwindow;

constexpr Command<Bar> commands[] = {
    { "refbar_help", [](Bar& x) { classname_openhelp(name_of(x.class_name)); }, [](Bar& x) { return x.has_class_pages(); } },
    { "refbar_ref", [](Bar& x) { classname_openrefpage(name_of(x.class_name)); }, [](Bar& x) { return x.has_class_pages(); } },
    { "refbar_back", [](Bar& x) { x.show_operators(Bar::BACK); }, [](Bar& x) { return x.steps_back > 0; } },
    { "refbar_fwd", [](Bar& x) { x.show_operators(Bar::FORWARD); }, [](Bar& x) { return x.steps_forward > 0; } },
};

void t_refbarwindow::set_up()
{
    constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    kiv::Class<Bar> c("refbarwindow", sym::nobox);
    c.raw<&Bar::notify>("notify")
        .raw<&Bar::make_view>("makepatcherview")
        .on<&Bar::follow_link>(to_markup_listener::linkaction, "linkaction")
        .on<&Bar::follow_operators_link>(to_markup_listener::linkaction, "linkshowoperators")
        .on<method_false>(to_markup_listener::linkaction, "linkshowdescription")
        .raw<show_linked_page>("showdoc")
        .attribute<&Bar::view>("view")
        .attribute<&Bar::m_owner_view>("ownerpatcherview", read_only)
        .attribute<&Bar::m_shows_details>("showdetails");
    add_commands<commands>(c);
}

}

void refbarwindow_initclass() { t_refbarwindow::set_up(); }
