#include "patcherview/canvas/layer.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "patcherview/canvas/zoomable.h"
#include "patcherview/components/box_component.h"

constexpr int scroll_margin = 128;

namespace {

// JUCE leaves all painting of a component to its cached image. This one caches nothing.
class LayerPainter : public juce::CachedComponentImage {
public:
    explicit LayerPainter(PatcherLayerComponent& layer)
        : m_layer(layer)
    {
    }
    void paint(juce::Graphics& g) override
    {
        m_in_sight = m_layer.areaInSight();
        m_changed = {};
        m_pieces = 0;
        m_layer.paintChildren(g);
    }
    bool invalidateAll() override { return true; }

    // The window clips each thing that it draws to every piece that has changed, so many pieces are joined to one.
    bool invalidate(const juce::Rectangle<int>& area) override
    {
        constexpr int most_pieces = 100;
        auto* parent = m_layer.getParentComponent();
        if (!parent || !area.intersects(m_in_sight))
            return true;
        m_changed = m_changed.getUnion(area);
        if (m_pieces < most_pieces) {
            ++m_pieces;
            return true;
        }
        parent->repaint(parent->getLocalArea(&m_layer, m_changed));
        return false;
    }
    void releaseResources() override { }

private:
    PatcherLayerComponent& m_layer;
    juce::Rectangle<int> m_in_sight;      // at the last paint
    juce::Rectangle<int> m_changed;       // since then
    int m_pieces = 0;
};

class LayerImage : public juce::CachedComponentImage {
public:
    explicit LayerImage(PatcherLayerComponent& layer)
        : m_layer(layer)
    {
    }

    void paint(juce::Graphics& g) override
    {
        float scale = g.getInternalContext().getPhysicalPixelScaleFactor();
        placeImage(scale);
        if (m_image.isNull())
            return m_layer.paintChildren(g);
        if (!m_valid.containsRectangle(m_area))
            drawMissing(scale);
        juce::Graphics::ScopedSaveState state(g);
        g.addTransform(juce::AffineTransform::scale(1 / scale).translated(m_area.getPosition().toFloat()));
        g.reduceClipRegion(drawnTiles(g.getClipBounds()));
        g.setOpacity(1);
        g.drawImageAt(m_image, 0, 0);
    }
    bool invalidateAll() override
    {
        m_valid.clear();
        return true;
    }
    bool invalidate(const juce::Rectangle<int>& area) override
    {
        constexpr int most_pieces = 200;      // beyond that, drawing everything is quicker than keeping the list
        if (m_valid.getNumRectangles() > most_pieces)
            m_valid.clear();
        m_valid.subtract(area);
        return true;
    }
    void releaseResources() override
    {
        m_image = {};
        m_valid.clear();
    }

private:
    // Scrolling moves the view within the margin for a while before anything must be drawn again.
    void placeImage(float scale)
    {
        auto seen = m_layer.areaInSight();
        if (seen.isEmpty())
            return releaseResources();
        if (m_image.isValid() && m_area.contains(seen) && scale == m_scale)
            return;
        m_area = seen.expanded(scroll_margin);
        m_scale = scale;
        auto pixels = m_area.withZeroOrigin() * scale;
        if (m_image.getBounds() != pixels)
            m_image = juce::Image(juce::Image::ARGB, pixels.getWidth(), pixels.getHeight(), false);
        m_columns = (pixels.getWidth() + tile_width - 1) / tile_width;
        m_rows = (pixels.getHeight() + tile_height - 1) / tile_height;
        m_is_drawn.assign(size_t(m_columns * m_rows), false);
        m_valid.clear();
    }

    void drawMissing(float scale)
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
        m_layer.paintChildren(g);

        juce::RectangleList<int> missing(m_area);
        missing.subtract(m_valid);
        findDrawnTiles((missing.getBounds() - m_area.getPosition()).toFloat() * scale);
        m_valid = m_area;
    }

    // ---- tiles: most of the layer is empty, and only the tiles with something on them are copied
    static constexpr int tile_width = 32, tile_height = 8;      // in pixels

    juce::Rectangle<int> tilesIn(juce::Rectangle<int> pixels) const
    {
        auto [left, top] = pixels.getTopLeft();
        int right = (pixels.getRight() + tile_width - 1) / tile_width,
            bottom = (pixels.getBottom() + tile_height - 1) / tile_height;
        return juce::Rectangle<int>::leftTopRightBottom(left / tile_width, top / tile_height, right, bottom)
            .getIntersection({ m_columns, m_rows });
    }

    void findDrawnTiles(juce::Rectangle<float> changed)
    {
        juce::Image::BitmapData pixels(m_image, juce::Image::BitmapData::readOnly);
        auto tiles = tilesIn(changed.getSmallestIntegerContainer());
        for (int row = tiles.getY(); row < tiles.getBottom(); ++row)
            for (int column = tiles.getX(); column < tiles.getRight(); ++column) {
                auto tile = tileAt(column, row).getIntersection(m_image.getBounds());
                bool is_drawn = false;
                for (int y = tile.getY(); y < tile.getBottom() && !is_drawn; ++y) {
                    auto* line = reinterpret_cast<const uint32_t*>(pixels.getPixelPointer(tile.getX(), y));
                    is_drawn = std::any_of(line, line + tile.getWidth(), [](uint32_t pixel) { return pixel != 0; });
                }
                m_is_drawn[size_t(row * m_columns + column)] = is_drawn;
            }
    }

    juce::RectangleList<int> drawnTiles(juce::Rectangle<int> within) const
    {
        juce::RectangleList<int> drawn;
        auto tiles = tilesIn(within.getIntersection(m_image.getBounds()));
        for (int row = tiles.getY(); row < tiles.getBottom(); ++row)
            for (int column = tiles.getX(), first = column; column < tiles.getRight(); first = ++column) {
                while (column < tiles.getRight() && m_is_drawn[size_t(row * m_columns + column)])
                    ++column;
                if (column > first)
                    drawn.addWithoutMerging(tileAt(first, row).withWidth((column - first) * tile_width));
            }
        return drawn;
    }

    static juce::Rectangle<int> tileAt(int column, int row)
    {
        return { column * tile_width, row * tile_height, tile_width, tile_height };
    }

    PatcherLayerComponent& m_layer;
    juce::Image m_image;
    juce::Rectangle<int> m_area;      // of the layer, in the image
    float m_scale = 1;
    juce::RectangleList<int> m_valid;
    int m_columns = 0, m_rows = 0;      // of tiles
    std::vector<bool> m_is_drawn;
};

}

// JUCE searches all descendants of a component for opaque ones before it paints that component, but not those of a transformed
// child. So the layer stands one pixel aside and is moved back by a transform.
PatcherLayerComponent::PatcherLayerComponent()
{
    setInterceptsMouseClicks(false, true);
    setBounds(-1, 0, ViewTransform::world_size, ViewTransform::world_size);
    setTransform(juce::AffineTransform::translation(1, 0));
    setCachedComponentImage(new LayerPainter(*this));
}

void PatcherLayerComponent::setCachedToImage(bool is_cached)
{
    if (std::exchange(m_is_cached, is_cached) == is_cached)
        return;
    if (is_cached)
        setCachedComponentImage(new LayerImage(*this));
    else
        setCachedComponentImage(new LayerPainter(*this));
}

juce::Rectangle<int> PatcherLayerComponent::areaInSight() const
{
    auto* viewport = findParentComponentOfClass<juce::Viewport>();
    return viewport ? getLocalArea(viewport, viewport->getLocalBounds()).getIntersection(getLocalBounds())
                    : juce::Rectangle<int>();
}

void PatcherLayerComponent::childBoundsChanged(juce::Component* child)
{
    if (m_gathered_area.intersects(child->getBounds()) && !m_is_gathered.contains(child))
        m_gathered_area = {};
}

void PatcherLayerComponent::paintChildren(juce::Graphics& g)
{
    auto clip = g.getClipBounds();
    if (!m_gathered_area.contains(clip)) {
        m_gathered_area = areaInSight().getUnion(clip).expanded(scroll_margin);
        m_gathered.clear();
        m_is_gathered.clear();
        for (auto* child : getChildren())
            if (m_gathered_area.intersects(child->getBounds())) {
                m_gathered.emplace_back(child);
                m_is_gathered.insert(child);
            }
    }
    for (size_t i = 0; i < m_gathered.size(); ++i) {      // a box may free others while it paints
        auto* child = m_gathered[i].get();
        if (!child || !clip.intersects(child->getBounds()) || !child->isVisible() || child->getParentComponent() != this)
            continue;
        juce::Graphics::ScopedSaveState state(g);
        if (!g.reduceClipRegion(child->getBounds()))
            continue;
        g.setOrigin(child->getPosition());
        auto* box = dynamic_cast<BoxComponent*>(child);
        if (auto* cached = box && box->keepsChanging() ? nullptr : child->getCachedComponentImage())
            cached->paint(g);
        else
            child->paintEntireComponent(g, false);
    }
}
