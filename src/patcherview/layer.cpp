#include "patcherview/layer.h"

namespace {

class LayerImage : public juce::CachedComponentImage {
public:
    explicit LayerImage(juce::Component& layer)
        : m_layer(layer)
    {
    }

    void paint(juce::Graphics& g) override
    {
        float scale = g.getInternalContext().getPhysicalPixelScaleFactor();
        place_image(scale);
        if (m_image.isNull())
            return m_layer.paintEntireComponent(g, true);
        if (!m_valid.containsRectangle(m_area))
            draw_missing(scale);
        g.setOpacity(1);
        g.drawImageTransformed(m_image, juce::AffineTransform::scale(1 / scale).translated(m_area.getPosition().toFloat()));
    }
    bool invalidateAll() override { return m_valid.clear(), true; }
    bool invalidate(const juce::Rectangle<int>& area) override { return m_valid.subtract(area), true; }
    void releaseResources() override
    {
        m_image = {};
        m_valid.clear();
    }

private:
    // Scrolling moves the view within the margin for a while before anything must be drawn again.
    void place_image(float scale)
    {
        constexpr int margin = 128;
        auto* viewport = m_layer.findParentComponentOfClass<juce::Viewport>();
        auto seen = viewport ? m_layer.getLocalArea(viewport, viewport->getLocalBounds()).getIntersection(m_layer.getLocalBounds())
                             : juce::Rectangle<int>();
        if (seen.isEmpty())
            return releaseResources();
        if (m_image.isValid() && m_area.contains(seen) && scale == m_scale)
            return;
        m_area = seen.expanded(margin);
        m_scale = scale;
        auto pixels = m_area.withZeroOrigin() * scale;
        if (m_image.getBounds() != pixels)
            m_image = juce::Image(juce::Image::ARGB, pixels.getWidth(), pixels.getHeight(), false);
        m_valid.clear();
    }

    void draw_missing(float scale)
    {
        juce::Graphics g(m_image);
        g.addTransform(juce::AffineTransform::scale(scale));
        g.setOrigin(-m_area.getPosition());
        for (auto& area : m_valid)
            g.excludeClipRegion(area);
        auto& target = g.getInternalContext();
        target.setFill(juce::Colours::transparentBlack);
        target.fillRect(m_area, true);
        target.setFill(juce::Colours::black);
        m_layer.paintEntireComponent(g, true);
        m_valid = m_area;
    }

    juce::Component& m_layer;
    juce::Image m_image;
    juce::Rectangle<int> m_area;      // of the layer, in the image
    float m_scale = 1;
    juce::RectangleList<int> m_valid;
};

}

void PatcherLayerComponent::setCachedToImage(bool is_cached)
{
    if (is_cached != (getCachedComponentImage() != nullptr))
        setCachedComponentImage(is_cached ? new LayerImage(*this) : nullptr);
}
