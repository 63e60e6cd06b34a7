#include "patcherview/view/frame_messages.h"

#include <kiv/console.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "app/menus/command_table.h"
#include "app/menus/menu_dispatch.h"
#include "app/services/to_shown.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/object/object_range.h"
#include "patcher/model/to_view.h"
#include "patcherview/bars/drawer.h"
#include "patcherview/bars/status_bar.h"
#include "patcherview/bars/tab_action_menu.h"
#include "patcherview/bars/tabs.h"
#include "patcherview/bars/toolbar.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/frame.h"
#include "patcherview/view/search.h"
#include "patcherview/view/to_drawer_controller.h"
#include "ui/widgets/to_find_target.h"

using View = t_patcherview;

View* View::root()
{
    auto* first = !owns_window && is_object(window) && object_attr_get(window, sym::assoc)
        ? as_view(object_attr_getobj(window, sym::assoc))
        : nullptr;
    return first ? first : this;
}

// A view in the drawer has a frame of its own, and so is no tab.
View* View::current_tab()
{
    auto* around = frame ? frame.get() : root()->frame.get();
    auto* shown = around && around->tabs() ? around->tabs()->getCurrentTabView() : nullptr;
    return shown ? shown : this;
}

void make_frame(View* v)
{
    if (auto* name = sym::drawercontroller; class_findbyname(sym::nobox, name))
        v->drawercontroller = static_cast<t_object*>(object_new(sym::nobox, name, v));
    auto content = v->canvas->getBounds();
    v->frame = std::make_unique<PatcherFrameComponent>(v);
    v->frame->setBounds(v->frame->frameRectForContent(content));
}

namespace {

// ---- bars -----------------------------------------------------------------------------------------------------------

PatcherToolbarComponent* toolbar_of(View* v) { return v->frame ? v->frame->toolbar() : nullptr; }

// The setter of all attributes that the frame shows.
int32_t set_shown(View* v, t_attribute* a, int32_t argc, t_atom* argv)
{
    auto* old_id = v->toolbarid;
    int32_t result = a->kind->set(v, a, argc, argv);
    if (!v->frame)
        return result;
    EventContext context(EVENTCONTEXT_UI, v, EVENTVARIANT_WINDOW);
    if (auto* toolbar = toolbar_of(v); !toolbar)
        v->toolbarvisible = 0;
    else if (v->toolbarid != old_id)
        toolbar->updateToolbarId();
    v->frame->statusBar().setLoadShown(v->showcpuusage);
    v->frame->setBookmarksBarVisible(v->bookmarksbarvisible);
    if (v->frame)      // boxes hear of a new size, and may close the window
        v->frame->setStatusBarVisible(v->statusbarvisible);
    if (v->frame)
        v->frame->setToolbarVisible(v->toolbarvisible);
    return result;
}

int32_t get_item_on_screen(View* v, t_symbol* name, t_rect* r)
{
    if (!r)
        return -1;
    auto* item = toolbar_of(v) ? toolbar_of(v)->itemNamed(name) : nullptr;
    auto bounds = item ? item->getScreenBounds().toDouble() : juce::Rectangle<double>();
    *r = { bounds.getX(), bounds.getY(), bounds.getWidth(), bounds.getHeight() };
    return 0;
}

int32_t get_item_on_canvas(View* v, t_symbol* name, t_rect* r)
{
    auto* item = v->toolbarvisible && toolbar_of(v) ? toolbar_of(v)->itemNamed(name) : nullptr;
    if (!r || !item)
        return -1;
    t_pt corner = v->canvas->componentToCanvasPoint({}, *item);
    *r = { corner.x, corner.y, item->getWidth() / v->zoom(), item->getHeight() / v->zoom() };
    return 0;
}

template<View* (View::*Find)()> int32_t reply_view(View* v, t_object** found)
{
    if (found)
        *found = (v->*Find)();
    return found ? 0 : -1;
}

// ---- menus ----------------------------------------------------------------------------------------------------------

// The view's patcher, then each that stands around it.
std::vector<t_jpatcher*> patcher_and_parents(View* v)
{
    std::vector<t_jpatcher*> chain;
    for (auto* p = v->patcher; p && std::ranges::find(chain, p) == chain.end(); p = p->parent())
        chain.push_back(p);
    return chain;
}

void list_parents(View* v, t_jmenu* menu, t_jcommand* command)
{
    auto chain = patcher_and_parents(v);
    if (!is_object(command))
        command = jcommand_lookup(sym::openparents);
    for (size_t level = chain.size(); menu && command && level-- > 0;) {
        auto* p = chain[level];
        std::string_view name = (p->name != sym::empty ? p->name : p->title)->name;
        while (name.size() > 1 && name.front() == '[')
            name = name.substr(1, name.size() - 2);
        append_entry(command, menu, name.empty() ? str_tr("sub patch") : std::string(name).c_str())->data = t_word(level);
    }
}

void pop_up_menu(View* v, t_jmenu* menu, int32_t x, int32_t y)
{
    if (is_object(menu))
        jmenu_popupandprocess(menu, to_shown::getwind(v), x, y);
}

void show_tab_menu(View* v, t_symbol*, double x, double y) { patcherview_showtabactionmenu(v->current_tab(), x, y); }

// ---- the drawer -----------------------------------------------------------------------------------------------------

View* view_in_drawer(View* v)
{
    return is_object(v->drawercontroller) ? as_view(object_attr_getobj(v->drawercontroller, sym::activeview)) : nullptr;
}

void put_in_drawer(View* v, View* tool)
{
    if (!tool->frame) {
        tool->statusbarvisible = 0;      // the window has one
        tool->frame = std::make_unique<PatcherFrameComponent>(tool);
    }
    tool->window = v->window;
    tool->make_visible();
    juce::Component* component = nullptr;
    to_shown::getcomponent(tool, &component);
    if (!v->frame || !is_object(tool))
        return;
    object_attr_setobj(v->drawercontroller, sym::activeview, tool);
    v->frame->showDrawer(component);
    if (v->frame)
        v->frame->drawer()->bar.setSelectedTab(object_attr_getsym(v->drawercontroller, sym::activeviewname));
}

// Plug-ins send the view to show in the place of the selector, which a command sends.
void open_drawer_by_message(View* v, t_symbol* view_or_selector, int32_t, t_atom*) { v->open_drawer(as_view(view_or_selector)); }

// ---- temporary windows ----------------------------------------------------------------------------------------------

void add_temporary_window(View* v, t_object* window) { v->temporary_windows.push_back(window); }
void remove_temporary_window(View* v, t_object* window) { std::erase(v->temporary_windows, window); }

constexpr kiv::Message<void(t_object* view)> show_again { sym::vis }, hide_meanwhile { sym::invis };

void follow_program(View* v, int32_t is_in_front)
{
    for (auto* window : std::vector(v->temporary_windows))
        (is_in_front ? show_again : hide_meanwhile)(window, v);
}

// ---- commands -------------------------------------------------------------------------------------------------------

void show_find_bar(View* v)
{
    if (v->search->show_bar(true))
        v->search->schedule();
}
void find(View* v, t_symbol*, int32_t, t_atom*) { show_find_bar(v); }

bool has_matches(View& v) { return v.search->can_step(); }

bool can_have_drawer(View& v) { return v.root()->frame && is_object(v.root()->drawercontroller); }
bool has_drawer(View& v) { return v.root()->frame && v.root()->frame->drawer(); }
void open_or_close_drawer(View& v) { has_drawer(v) ? v.close_drawer() : v.open_drawer(nullptr); }

constexpr Command<View> commands[] = {
    { "find", [](View& v) { show_find_bar(&v); }, [](View& v) { return v.search->can_show(); } },
    { "findnext", [](View& v) { to_find_target::findnextclicked(v.search->target()); }, has_matches },
    { "findprev", [](View& v) { to_find_target::findprevclicked(v.search->target()); }, has_matches },
    { "opendrawerwithpatcherview", [](View& v) { v.open_drawer(nullptr); }, can_have_drawer },
    { "togglesidebar", open_or_close_drawer, can_have_drawer, has_drawer },
};

}

void prepare_toolbar_menu(View* v, t_jtoolbaritem* item)
{
    auto* menu = is_object(item) ? item->menu : nullptr;
    if (is_object(menu) && (menu->name == sym::patchernavmenu || menu->name == sym::genpatchernavmenu))
        jmenu_command_invalidate(sym::openparents, menu, v);
}

void show_console_from(View* sender)
{
    auto* v = sender->root();
    if (v->owner || !is_object(v->drawercontroller))
        jkivwindow_show();
    else
        to_drawer_controller::showconsole(v->drawercontroller, v->frame && v->frame->showsDrawer());
}

void View::refresh_toolbar()
{
    if (auto* toolbar = toolbar_of(frame ? this : root()))
        toolbar->updateTimer();
}

void View::open_drawer(View* given)
{
    auto* v = root();
    auto* controller = v->drawercontroller;
    if (!v->frame || !is_object(controller))
        return;
    EventContext context(EVENTCONTEXT_UI, v, EVENTVARIANT_WINDOW);
    auto *old = view_in_drawer(v), *tool = given ? given : old;
    if (tool && tool != v && !tool->owns_window) {
        if (tool != old)
            v->hide_drawer_view();
        if (is_object(v) && is_object(tool))
            put_in_drawer(v, tool);
    } else if (!tool && v->patcher->ishelpfile) {
        to_drawer_controller::showreference(controller);
    } else if (!tool) {
        to_drawer_controller::selecttab(controller, to_drawer_controller::getfirsttab(controller));
    }
}

void View::close_drawer()
{
    auto* v = root();
    EventContext context(EVENTCONTEXT_UI, v, EVENTVARIANT_WINDOW);
    v->hide_drawer_view();
    if (is_object(v) && v->frame)
        v->frame->closeDrawer();
}

void View::hide_drawer_view()
{
    auto* shown = view_in_drawer(this);
    if (!shown || !shown->visible)
        return;
    shown->activate(0);
    if (is_object(shown))
        shown->invis();
    if (is_object(window) && object_attr_getobj(window, sym::commandtarget) == shown)
        object_attr_setobj(window, sym::commandtarget, current_tab());
}

std::optional<bool> can_run_frame_command(View* v, t_symbol* name) { return can_run(commands, *v, name); }
void run_frame_command(View* v, t_symbol* name, kiv::Atoms) { run_command(commands, *v, name); }

std::optional<bool> can_open_parent(View*, t_symbol* name)
{
    return name == sym::openparents ? std::optional(true) : std::nullopt;
}

void open_parent(View* v, t_symbol*, kiv::Atoms entry)
{
    auto chain = patcher_and_parents(v);
    if (auto level = entry.size() > 2 ? size_t(atom_getlong(&entry[2])) : chain.size(); level < chain.size())
        chain[level]->vis();
}

void add_frame_messages(kiv::Class<View>& c)
{
    c.attribute<&View::showcpuusage, set_shown>("showcpuusage")
        .attribute<&View::toolbarid, set_shown>("toolbarid")
        .attribute<&View::bookmarksbarvisible, set_shown>("bookmarksbarvisible")
        .attribute<&View::statusbarvisible, set_shown>("statusbarvisible")
        .attribute<&View::toolbarvisible, set_shown>("toolbarvisible");
    c.on<&View::refresh_toolbar>(to_shown::invalidatetoolbar)
        .on<get_item_on_screen>(to_view::gettoolbaritemscreenbounds)
        .raw<get_item_on_canvas>("gettoolbaritemcanvasbounds")
        .raw<reply_view<&View::root>>("rootpatcherview")
        .raw<reply_view<&View::current_tab>>("currenttabpatcherview")
        .raw<list_parents>("listparents")
        .raw<prepare_toolbar_menu>("toolbarclick")
        .raw<pop_up_menu>("popupmenu")
        .raw<show_tab_menu>("tabmenu")
        .raw<&View::hide_drawer_view>("deactivatedrawerview")
        .raw<show_console_from>("kivwindow")
        .raw<add_temporary_window>("addtempwindow")
        .raw<remove_temporary_window>("removetempwindow")
        .on<follow_program>(to_shown::processactive)
        .on<open_drawer_by_message>("opendrawerwithpatcherview")
        .on<find>("rawfind");
    PatcherSearch::add_messages(c);
}
