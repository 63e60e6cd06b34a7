// What is drawn on a patcher's canvas states its rectangle in canvas coordinates, the patcher's own. One transform for each
// canvas turns them into the pixels of the world, a component that holds everything; only it knows of the zoom. The canvas
// point (0, 0) lies at the world's centre whatever the zoom.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/geometry.h>

class ViewTransform {
public:
    explicit ViewTransform(juce::Component& world)
        : m_world(world)
    {
    }

    static constexpr int world_size = 65536, origin = world_size / 2;

    double zoom() const { return m_zoom; }
    void set_zoom(double zoom);
    const juce::AffineTransform& transform() const { return m_transform; }

    // Neighbours that share an edge also share its pixel.
    juce::Point<int> to_world(t_pt p) const;
    juce::Rectangle<int> to_world(t_rect r) const;
    t_pt to_canvas(juce::Point<float> pixel) const;
    juce::Component& world() const { return m_world; }

    int animation_time = 0;      // not 0 while a change of mode moves the components, in milliseconds
    juce::ComponentAnimator animator;

private:
    juce::Component& m_world;
    double m_zoom = 1;
    juce::AffineTransform m_transform, m_inverse;
};

class ZoomableComponent : public juce::Component {
public:
    explicit ZoomableComponent(ViewTransform& transform);
    ~ZoomableComponent() override;

    virtual void paintZoomed(juce::Graphics&, const juce::AffineTransform&) { }
    virtual void paintOverChildrenZoomed(juce::Graphics&, const juce::AffineTransform&) { }
    virtual t_rect getUnzoomedBounds() const = 0;

    void updateZoomedBounds();
    void showIn(juce::Component& layer);
    juce::AffineTransform canvasToLocal() const;              // for a child of a layer
    static void updateZoomRecursive(juce::Component* c);      // also those within others

    void paint(juce::Graphics& g) final { paintZoomed(g, m_transform.transform()); }
    void paintOverChildren(juce::Graphics& g) final { paintOverChildrenZoomed(g, m_transform.transform()); }

protected:
    ViewTransform& m_transform;
};
