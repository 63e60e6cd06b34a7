// What menus, keys and toolbars can ask an object to do, as one table for its class:
//
//     constexpr Command<Counter> commands[] = {
//         { "clearall", [](Counter& x) { x.clear(); }, [](Counter& x) { return x.count > 0; } },
//     };
//     ...
//     add_commands<commands>(c);
//
// A command runs only while it is enabled. The object gets those of a patcher's window as the "owner" of its view.
#pragma once

#include <kiv/box.h>
#include <kiv/menus.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>
#include <type_traits>

#include "app/menus/to_command_target.h"
#include "core/atoms/atom.h"
#include "system/events/event_context.h"

template<class T> bool always(T&) { return true; }

template<class T> struct Command {
    using Object = T;
    const char* name;
    void (*act)(T& x);
    bool (*is_enabled)(T& x) = always;
    bool (*is_checked)(T& x) = nullptr;      // for the check mark in menus and toolbars
};

auto find_command(const auto& commands, t_symbol* name)
{
    auto found = std::ranges::find_if(commands, [=](auto& command) { return std::string_view(command.name) == name->name; });
    return found == std::end(commands) ? nullptr : &*found;
}

// Empty when the table doesn't have the command.
template<class T> std::optional<bool> can_run(const auto& commands, T& x, t_symbol* name)
{
    auto* command = find_command(commands, name);
    if (!command)
        return {};
    if (command->is_checked)
        jmenu_command_setstate(name, command->is_checked(x));
    return command->is_enabled(x);
}

template<class T> void run_command(const auto& commands, T& x, t_symbol* name)
{
    if (can_run(commands, x, name) == true)
        find_command(commands, name)->act(x);
}

// Answers "updatecommand": whether the object has the command and can do it now. All others are disabled.
int32_t update_own_command(t_object* x, t_symbol* name, int32_t* is_handled);
int32_t update_or_pass_on(t_object* x, t_symbol* name, int32_t* is_handled);      // others are up to whoever comes next

enum class OtherCommands { DISABLED, PASSED_ON };      // those that the class doesn't have

// For a class that has commands already, or that answers "updatecommand" in its own way.
template<const auto& Commands, class X> void add_more_commands(kiv::Members<X>& c)
{
    using T = typename std::remove_cvref_t<decltype(Commands[0])>::Object;
    static_assert(std::is_base_of_v<T, X>, "the table is another class's");
    auto is_enabled = +[](X* x, t_symbol* name) -> t_word { return can_run(Commands, static_cast<T&>(*x), name) == true; };
    auto run = +[](X* x, t_symbol* name, int32_t, t_atom*, t_atom* answer) -> t_word {
        if (answer)
            *answer = as_atom(1);
        EventContext context(EVENTCONTEXT_UI, x, EVENTVARIANT_COMMAND);
        run_command(Commands, static_cast<T&>(*x), name);
        return 0;
    };
    for (auto& command : Commands)
        class_addcommand(c.get(), t_method(run), t_method(is_enabled), nullptr, command.name);
}

template<const auto& Commands, class X> void add_commands(kiv::Members<X>& c, OtherCommands others = OtherCommands::DISABLED)
{
    add_more_commands<Commands>(c);
    if (others == OtherCommands::DISABLED)
        c.template on<update_own_command>(to_command_target::updatecommand);
    else
        c.template on<update_or_pass_on>(to_command_target::updatecommand);
}
