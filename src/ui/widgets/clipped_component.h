// Shows another component inside an outline, with a grey rim along it. Only points inside the outline are hits. The content is
// an ordinary descendant, so it gets the mouse and the keyboard as any other component does.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class ClippedToPathComponent : public juce::Component {
public:
    static constexpr float rimThickness = 5;      // half of it lies outside of the path

    ClippedToPathComponent();

    void setContentComponent(juce::Component* content);      // not owned, may be null; it fills this component
    juce::Component* getContentComponent() const { return m_content; }

    void setPath(const juce::Path& path);      // in this component's coordinates
    const juce::Path& getPath() const { return m_holder.path; }

    void resized() override;
    bool hitTest(int x, int y) override;
    void paintOverChildren(juce::Graphics& g) override;

private:
    // The content's parent. JUCE paints it into an image, which the effect draws through the path.
    struct Holder : juce::Component, juce::ImageEffectFilter {
        void applyEffect(juce::Image& picture, juce::Graphics& g, float scale, float alpha) override;
        juce::Path path;
    };

    Holder m_holder;
    SafePointer<juce::Component> m_content;
};
