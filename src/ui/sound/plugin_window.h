// The window around a hosted plug-in's editor. While it is in use, the wrapper counts as the program's active window.
#pragma once

#include <juce_audio_processors/juce_audio_processors.h>
#include <kiv/api.h>

// The plug-in's own editor, or a generic one when it has none or that is asked for. The caller owns it.
juce::Component* make_editor(juce::AudioProcessor& plugin, bool is_generic);

void close_plugin_editor(t_object* wrapper);      // deletes its window

class PluginWindow : public juce::DocumentWindow {
public:
    PluginWindow(const juce::String& title, juce::Component* editor, t_object* wrapper);      // owns the editor
    ~PluginWindow() override;

private:
    bool keyPressed(const juce::KeyPress& key) override;
    void activeWindowStatusChanged() override;
    void closeButtonPressed() override;      // deletes the window

    t_object* m_wrapper;
};
