// What patchers ask of the layers that stand on them.
#pragma once

#include <kiv/jgraphics.h>
#include <kiv/jpatchline.h>
#include <kiv/path.h>

#include <span>
#include <string>
#include <vector>

struct PatcherHooks {
    // A patcher from the file that a box's first word names, or null.
    t_object* (*load_abstraction)(
        t_symbol* name, std::span<t_atom> arguments) = [](t_symbol*, std::span<t_atom>) -> t_object* { return nullptr; };
    // A patcher from a file, without arguments, or null.
    t_object* (*load_file)(const char* name, t_pathid path) = [](const char*, t_pathid) -> t_object* { return nullptr; };
    // A patcher by its name, with arguments, in a window of its own or without one; an open one may do.
    t_object* (*load_named)(const char* name, int32_t argc, const t_atom* argv, int32_t is_shown,
        int32_t reuses) = [](const char*, int32_t, const t_atom*, int32_t, int32_t) -> t_object* { return nullptr; };
    // Calls the function with the object of every window.
    void (*each_window)(void (*function)(t_object* window, void* data), void* data) = [](void (*)(t_object*, void*), void*) {};
    // The context in which a view draws at this moment, or null.
    t_jgraphics* (*graphics_of)(void* view) = [](void*) -> t_jgraphics* { return nullptr; };
    // Asks the user for a text, which replaces the proposed one; false when there was no answer.
    bool (*ask_for_text)(const char* title, std::string& text) = [](const char*, std::string&) { return false; };
    // The number of the user's choice, from 1 on, with the menu at this point of the screen or at a box; 0 for none. "---" is a
    // separator and has no number.
    int32_t (*choose_from_menu)(const std::vector<std::string>& items, int32_t x,
        int32_t y) = [](const std::vector<std::string>&, int32_t, int32_t) { return 0; };
    int32_t (*show_box_menu)(t_jbox* b, void* view, const std::vector<std::string>& items,
        const char* checks) = [](t_jbox*, void*, const std::vector<std::string>&, const char*) { return 0; };
    // The name of a new document: one count for all kinds.
    t_symbol* (*next_untitled)() noexcept = []() noexcept { return sym::empty; };
    // The view that hears of what an editing controller does next; null for all.
    void (*set_editing_view)(t_object* controller, void* view) = [](t_object*, void*) {};
    // Watches the messages on a cord, as number `id` when that is free; null while nobody can watch.
    t_object* (*make_watchpoint)(
        t_jpatchline* cord, int32_t id, int32_t mode) = [](t_jpatchline*, int32_t, int32_t) -> t_object* { return nullptr; };
    // The choices that a menu command offers must be gathered again.
    void (*menu_command_changed)(const char* name) = [](const char*) {};
    // The project that the thread works for, or null.
    t_object* (*context_project)() = []() -> t_object* { return nullptr; };
    // Makes the project that a device patcher's document holds.
    void (*read_device_project)(t_object* patcher, t_dictionary* project) = [](t_object*, t_dictionary*) {};
};

inline PatcherHooks patcher_hooks;
