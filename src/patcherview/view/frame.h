// What a patcher's window holds: the canvas, with bars around it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

struct t_patcherview;

class PatcherFrameComponent : public juce::Component, private juce::FocusChangeListener {
public:
    explicit PatcherFrameComponent(t_patcherview* view);
    ~PatcherFrameComponent() override;

    // The window that shows the canvas in this rectangle.
    juce::Rectangle<int> frameRectForContent(juce::Rectangle<int> content) const { return content; }

    void resized() override;
    void focusGained(FocusChangeType) override;

private:
    void globalFocusChanged(juce::Component* focused) override;

    t_patcherview* m_view;
    SafePointer<juce::Component> m_last_focus;      // within the frame
};
