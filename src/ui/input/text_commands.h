// The editing commands belong to the text field that has the keyboard. Whoever takes the commands of a window leaves them to it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/symbol.h>

#include <optional>

juce::TextEditor* text_with_keyboard();      // null when something else has the keyboard
bool is_editing_command(t_symbol* command);

// Empty without a text, and for other commands.
std::optional<bool> can_edit_text(juce::TextEditor* text, t_symbol* command);
void edit_text(juce::TextEditor& text, t_symbol* command);      // nothing while it can't be done
