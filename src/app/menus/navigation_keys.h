// The letters that choose from the program's menus. In the text of an item "&" marks that letter, and "&&" is one to be read.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <string>

// The text as it is shown. Its marked letter is remembered, since JUCE's items have no place for one.
juce::String without_marks(const std::string& text);
int marked_index(const juce::String& shown);      // of the letter that chooses the item with this text, or -1
bool is_chosen_by(const juce::String& shown, const juce::KeyPress& key);

void heed_navigation_keys(juce::Component& menu_window);      // for the window of a pop-up menu that is about to open
