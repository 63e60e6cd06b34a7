// What windows ask of the rooms that know the program's commands. Those set their hooks while they start; until then windows
// have no menus and no shortcuts.
#pragma once

#include <kiv/api.h>

namespace juce {
class KeyPress;
class MenuBarModel;
}

struct UiHooks {
    // A new model of the menu bar for this window, which deletes it; null: none. What the user chooses is the model's affair.
    juce::MenuBarModel* (*menu_bar)(t_object* window) = [](t_object*) -> juce::MenuBarModel* { return nullptr; };
    // A key that was pressed in this window, before anything in it hears of it: true when it was a command's.
    bool (*take_shortcut)(t_object* window, const juce::KeyPress& key) = [](t_object*, const juce::KeyPress&) { return false; };
    // The object of a window goes.
    void (*window_freed)(t_object* window) = [](t_object*) { };
};

inline UiHooks ui_hooks;
