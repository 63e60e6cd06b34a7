#include "app/menus/menu_model.h"

#include <cstdlib>
#include <cstring>

// The last character is the key, unless an "F" stands before a number. Control is never named.
t_jshortcut jcommand_parseshortcut(const char* text)
{
    std::string_view words(text);
    auto has = [=](const char* word) { return words.find(word) != words.npos; };
    if (words.empty())
        return {};
    auto modifiers = int16_t((has("shift") ? JSHORTCUT_SHIFT : 0) | (has("alt") || has("opt") ? JSHORTCUT_ALT : 0));
    if (size_t f = words.find('F'); f != words.npos && f + 1 < words.size()) {
        long number = std::strtol(text + f + 1, nullptr, 10);
        if (number < 1 || number > 35)
            return {};
        return { JSHORTCUT_KEY_FUNCTION, JSHORTCUT_FUNCTION, int16_t(number), modifiers };
    }
    int32_t key = has("del") ? int32_t(JSHORTCUT_KEY_DELETE) : int32_t(static_cast<unsigned char>(words.back()));
    return { key, JSHORTCUT_CHARACTER, 0, modifiers };
}

void jcommand_setshortcut(const char* text, t_jcommand* command) { command->shortcut = jcommand_parseshortcut(text); }

// A shortcut as menus show it, behind a tab.
std::string shortcut_text(const t_jshortcut& shortcut)
{
    if (shortcut.kind == JSHORTCUT_NONE || shortcut.key == 0)
        return {};
    if (shortcut.key == JSHORTCUT_KEY_DELETE)
        return "\tDel";
    std::string text = "\t";
    if ((shortcut.modifiers & JSHORTCUT_CONTROL) || shortcut.kind == JSHORTCUT_CHARACTER)
        text += "Ctrl+";
    if (shortcut.modifiers & JSHORTCUT_SHIFT)
        text += "Shift+";
    if (shortcut.modifiers & JSHORTCUT_ALT)
        text += "Alt+";
    return text
        + (shortcut.kind == JSHORTCUT_FUNCTION ? "F" + std::to_string(shortcut.function_key)
                                               : std::string(1, char(shortcut.key)));
}
