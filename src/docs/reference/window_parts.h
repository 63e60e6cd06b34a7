// What the documentation's windows are built with: boxes in a patcher of their own, and a table of commands for the toolbar.
#pragma once

#include <kiv/box.h>
#include <kiv/jpatcher.h>

#include <algorithm>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "core/atoms/atom.h"

// The attributes are a text such as "@kivclass foo @border 2". Addresses, names and translations can hold anything, so they
// are never printed into it and come as values.
t_jbox* add_window_box(
    t_jpatcher* p, const char* attributes, t_rect rect, std::initializer_list<std::pair<t_symbol*, t_symbol*>> values = {});

void place_window_box(t_jbox* box, t_object* view, t_rect rect);      // the box may be null

// A view of the patcher that hands its commands to the owner, who is attached to it.
t_object* make_owned_view(t_jpatcher* p, t_object* owner, bool has_window);

// The name of the attribute of a notification "attr_modified"; null for any other.
t_symbol* modified_attribute(t_symbol* message, void* data);

// Answers "updatecommand": whether the object has a command of this name that can be done now.
bool update_window_command(t_object* x, t_symbol* name, int32_t* is_handled);

template<class T> struct WindowCommand {
    const char* name;
    void (*act)(T& x);
    bool (*is_enabled)(T& x);
};

// Gives a class the commands of a table, and "updatecommand", which disables all others.
template<const auto& Commands, class T> void add_window_commands(kiv::Class<T>& c)
{
    static constexpr auto find = [](t_symbol* name) {
        return std::ranges::find_if(Commands, [=](auto& command) { return std::string_view(command.name) == name->name; });
    };
    auto is_enabled =
        +[](T* x, t_symbol* name) -> t_word { return find(name) != std::end(Commands) && find(name)->is_enabled(*x); };
    auto run = +[](T* x, t_symbol* name, int32_t, t_atom*, t_atom* is_handled) -> t_word {
        if (auto* command = find(name); command != std::end(Commands) && command->is_enabled(*x))
            command->act(*x);
        if (is_handled)
            *is_handled = as_atom(1);
        return 0;
    };
    c.template raw<update_window_command>("updatecommand");
    for (auto& command : Commands)
        class_addcommand(c.get(), t_method(run), t_method(is_enabled), nullptr, command.name);
}
