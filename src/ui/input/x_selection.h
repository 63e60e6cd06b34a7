// The X server's selection CLIPBOARD, of any size: what doesn't fit into one request travels in parts (INCR). What we own is
// served by a thread, so other programs get it while this one is busy. The functions belong to the main thread, and need a
// display.
#pragma once

#include <string>

enum class SelectionKind { TEXT, PNG };      // text is UTF-8

bool own_selection(SelectionKind kind, std::string bytes);
bool is_selection_owned_by_juce();      // by one of its own editors; it answers only from the main thread

// Empty when there is nothing of this kind, or when the owner is silent for a second.
std::string read_selection(SelectionKind kind);
