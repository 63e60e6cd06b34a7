// The window around a hosted plug-in's editor. While it is in use, the wrapper counts as the program's active window.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/api.h>

class PluginWindow : public juce::DocumentWindow {
public:
    PluginWindow(const juce::String& title, juce::Component* editor, t_object* wrapper);      // owns the editor
    ~PluginWindow() override;

private:
    void activeWindowStatusChanged() override;
    void closeButtonPressed() override;      // the wrapper hears "notifyclose", and deletes the window

    t_object* m_wrapper;
};
