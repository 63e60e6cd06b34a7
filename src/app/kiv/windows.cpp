// Messages of the kiv object about all windows, and the list of them in the Window menu.
#include <kiv/attribute.h>
#include <kiv/inputstate.h>
#include <kiv/window.h>

#include <algorithm>
#include <cstring>

#include "app/kiv/kiv_menus.h"
#include "app/kiv/kiv_messages.h"
#include "app/menus/menu_filling.h"
#include "app/services/to_window.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"

namespace {

std::vector<t_object*> all_windows()
{
    std::vector<t_object*> windows;
    for (int32_t i = 0; i < jwind_getcount(); ++i)
        if (auto* window = jwind_getat(i))
            windows.push_back(window);
    return windows;
}

bool is_visible(t_object* window) { return object_attr_getchar(window, sym::visible); }

// The visible windows from top to bottom or from bottom to top. It is a copy, since a message to one may change the order.
std::vector<t_object*> visible_windows(t_object* first, t_symbol* next)
{
    std::vector<t_object*> windows;
    for (auto* window = first; window && std::ranges::find(windows, window) == windows.end();
         window = object_attr_getobj(window, next))
        windows.push_back(window);
    std::erase_if(windows, [](auto* window) { return !is_visible(window); });
    return windows;
}

void send_to_all(const std::vector<t_object*>& windows, t_symbol* message)
{
    for (auto* window : windows)
        if (is_object(window))
            object_method_typed(window, message, 0, nullptr, nullptr);
}

// A command of the Window menu ends by reporting which entry was chosen.
template<void (*Act)()> void from_menu(t_symbol*, kiv::Atoms atoms)
{
    Act();
    if (!atoms.empty())
        jmenu_sendwindowmenuindex(atom_getlong(&atoms[0]));
}

void minimize_all() { send_to_all(visible_windows(jwind_gettopmost(), sym::next), sym::minimize); }
void restore_all() { send_to_all(visible_windows(jwind_getbottommost(), sym::prev), sym::restore); }
void nothing() { }

// The windows keep their order; the first one that has a menu bar gets the keyboard.
void bring_all_to_front()
{
    auto windows = visible_windows(jwind_gettopmost(), sym::next);
    if (windows.empty())
        return;
    auto active =
        std::ranges::find_if(windows, [](auto* window) { return object_attr_getchar(window, sym::reallyhasmenu) != 0; });
    auto* last = active == windows.end() ? windows[0] : *active;
    std::ranges::reverse(windows);
    jwind_suppressfocus(1);
    for (auto* window : windows)
        to_window::bringtofront(window);
    jwind_suppressfocus(0);
    to_window::bringtofront(last);
}

void close_all()
{
    auto* c = class_findbyname(sym::nobox, sym::jwind);
    if (auto* entry = c ? class_mess(c, sym::closeall) : nullptr)
        kiv::call(entry->function, nullptr);
}

void refresh()
{
    auto windows = all_windows();
    std::ranges::reverse(windows);
    send_to_all(windows, sym::refresh);
}

// ---- the list ----------------------------------------------------------------------------------------------------------------

const char* title_of(t_object* window)
{
    auto* title = object_attr_getsym(window, sym::title);
    return title && *title->name ? title->name : "<untitled>";
}

void list_windows(t_jmenu* menu, t_jcommand* command)
{
    auto windows = all_windows();
    std::erase_if(windows, [](auto* window) { return !object_attr_getchar(window, sym::listwindow) || !is_visible(window); });
    std::ranges::stable_sort(windows, [](auto* a, auto* b) { return std::strcmp(title_of(a), title_of(b)) < 0; });
    auto next = [](int32_t index, void* all, char* text, t_word* data) -> t_word {
        auto& windows = *static_cast<std::vector<t_object*>*>(all);
        if (size_t(index) == windows.size())
            return 0;
        std::strncpy(text, title_of(windows[size_t(index)]), 511);
        *data = reinterpret_cast<t_word>(windows[size_t(index)]);
        return 1;
    };
    jmenu_enumerate_data(menu, command, 0, next, &windows, nullptr);
}

void select_window(t_symbol*, kiv::Atoms atoms, t_atom*)
{
    if (atoms.size() < 2)
        return;
    int32_t id = atom_getlong(&atoms[1]);
    auto* item = jcommand_menuitem_fromid(id);
    for (auto* window : all_windows())
        if (item && item->data == reinterpret_cast<t_word>(window)) {
            if (OptionKeyDown())
                to_window::movetomainscreen(window);
            to_window::bringtofront(window);
            break;
        }
    jmenu_sendwindowmenuindex(id);
}

constexpr KivMessage messages[] = {
    on_main_thread<refresh>("refresh", DOCUMENTED),
    on_main_thread<from_menu<nothing>>("hidesubs"),
    on_main_thread<select_window>("window"),
    on_main_thread<select_window>("subwindow"),
    on_main_thread<from_menu<close_all>>("closeall"),
    on_main_thread<from_menu<minimize_all>>("minimizeall"),
    on_main_thread<from_menu<restore_all>>("restoreall"),
    on_main_thread<from_menu<bring_all_to_front>>("bringalltofront"),
    for_code<list_windows>("listwindows"),
};

}

std::span<const KivMessage> window_messages() { return messages; }

void jmenu_sendwindowmenuindex(int32_t id)
{
    auto* item = jcommand_menuitem_fromid(id);
    t_atom position = as_atom(item ? int32_t(item->position) : 0);
    if (item)
        kiv_sendreply(sym::menubar, sym::windowmenuindex, { &position, 1 });
}
