#include "ui/widgets/clipped_component.h"

#include <limits>

ClippedToPathComponent::ClippedToPathComponent()
{
    m_holder.setComponentEffect(&m_holder);
    // JUCE paints nothing behind opaque descendants, which would leave the corners outside of the path unpainted. It doesn't
    // look into a transformed component, so the holder gets a transform that moves nothing.
    m_holder.setTransform(juce::AffineTransform::translation(std::numeric_limits<float>::min(), 0.0f));
    addAndMakeVisible(m_holder);
}

void ClippedToPathComponent::setContentComponent(juce::Component* content)
{
    m_holder.removeAllChildren();
    m_content = content;
    m_holder.addAndMakeVisible(content);
    resized();
}

void ClippedToPathComponent::setPath(const juce::Path& path)
{
    m_holder.path = path;
    repaint();
}

void ClippedToPathComponent::resized()
{
    m_holder.setBounds(getLocalBounds());
    if (m_content && m_content->getParentComponent() == &m_holder)
        m_content->setBounds(getLocalBounds());
}

bool ClippedToPathComponent::hitTest(int x, int y)
{
    return Component::hitTest(x, y) && getPath().contains(float(x), float(y), 1.0f);
}

void ClippedToPathComponent::paintOverChildren(juce::Graphics& g)
{
    g.setColour(juce::Colour(0xff808080));
    g.strokePath(getPath(), juce::PathStrokeType(rimThickness));
}

void ClippedToPathComponent::Holder::applyEffect(juce::Image& picture, juce::Graphics& g, float scale, float alpha)
{
    g.reduceClipRegion(path, juce::AffineTransform::scale(scale));
    g.setOpacity(alpha);
    g.drawImageAt(picture, 0, 0);
}
