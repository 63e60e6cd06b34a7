// The system's clipboard, which holds a text or a picture. Without a display the program has one of its own.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <string>

#include "ui/input/x_selection.h"

bool copy_bytes_to_clipboard(SelectionKind kind, std::string bytes);      // posts an error when it fails
std::string clipboard_bytes(SelectionKind kind);                          // empty when it holds nothing of this kind

bool copy_to_clipboard(const juce::String& text);
juce::String clipboard_text();      // empty also when the bytes are no UTF-8
