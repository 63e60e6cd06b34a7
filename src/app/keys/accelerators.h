// Which keys choose which menu entry. Built as a whole from the entries that are there; the window system's keys are put
// into this form by who listens to them.
#pragma once

#include <kiv/menus.h>

struct PressedKey {
    int32_t character = 0;         // in any case, or JSHORTCUT_KEY_DELETE
    int32_t function_key = 0;      // 1 for F1, or 0
    int32_t modifiers = 0;         // JSHORTCUT_SHIFT and so on
};

void jcommand_buildaccelerators();

// The entry that the key chooses, first one that the menu bar shows; or null.
t_jmenuitem* accelerated_entry(const PressedKey& key);
