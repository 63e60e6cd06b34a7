// The layers of a canvas, each as large as the world. They take no clicks; what they hold may. JUCE looks at every child of a
// component several times for each paint, however small; a layer paints its children itself, and looks only at those near what
// can be seen.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <unordered_set>
#include <vector>

class PatcherLayerComponent : public juce::Component {
public:
    PatcherLayerComponent();

    // Keeps what the layer shows in an image, around the part of it that can be seen at this moment. What is repainted in the
    // layer is drawn again, nothing else.
    void setCachedToImage(bool is_cached);

    juce::Rectangle<int> areaInSight() const;
    void paintChildren(juce::Graphics& g);

private:
    void childrenChanged() override { m_gathered_area = {}; }
    void childBoundsChanged(juce::Component* child) override;

    bool m_is_cached = false;
    juce::Rectangle<int> m_gathered_area;
    std::vector<juce::WeakReference<juce::Component>> m_gathered;      // the children in that area, from back to front
    std::unordered_set<juce::Component*> m_is_gathered;
};
