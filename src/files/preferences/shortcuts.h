// The keyboard shortcuts that start-up texts define with "kiv shortcut": a key and the text of its message. Main thread only.
#pragma once

#include <kiv/box.h>

#include <string>

void shortcut_add(const t_atom& key, kiv::Atoms message);      // takes the place of the key's earlier one
std::string shortcut_message(const t_atom& key);               // empty when the key has none
