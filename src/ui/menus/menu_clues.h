// While a menu of the menu bar is open, the clue window explains the command that is lit.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class MenuClues : public juce::MenuBarModel::Listener {
public:
    static MenuClues& instance();

private:
    void menuBarItemsChanged(juce::MenuBarModel*) override { }
    void menuCommandInvoked(juce::MenuBarModel*, const juce::ApplicationCommandTarget::InvocationInfo&) override { }
    void menuBarActivated(juce::MenuBarModel*, bool is_open) override;
};
