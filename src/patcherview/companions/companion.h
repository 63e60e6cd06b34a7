// A small component that the canvas shows for a while beside its boxes and cords: a handle, a button, a mark.
#pragma once

#include "patcherview/canvas/canvas.h"
#include "ui/widgets/soft_shadow.h"

class Companion : public ZoomableComponent {
public:
    explicit Companion(PatcherComponent& canvas)
        : ZoomableComponent(canvas.transform)
        , m_canvas(canvas)
    {
        setMouseClickGrabsKeyboardFocus(false);
    }

protected:
    // Gives the companion a soft shadow without an offset.
    void setShadow(int radius)
    {
        m_shadow.setShadowProperties({ juce::Colours::black.withAlpha(0.6f), radius, {} });
        setComponentEffect(&m_shadow);
    }

    PatcherComponent& m_canvas;

private:
    SoftShadow m_shadow;
};

// A companion that follows a box. It is deleted before the box's component is.
class BoxCompanion : public Companion, private juce::ComponentListener {
public:
    explicit BoxCompanion(BoxComponent& box)
        : Companion(box.canvas())
        , m_box(box)
    {
        box.addComponentListener(this);
    }
    ~BoxCompanion() override { m_box.removeComponentListener(this); }

    BoxComponent& box() const { return m_box; }
    virtual bool isBusy() const { return false; }      // it stays although the pointer has left it

protected:
    BoxComponent& m_box;

private:
    void componentMovedOrResized(juce::Component&, bool, bool) override { updateZoomedBounds(); }
};

inline juce::Rectangle<float> float_rect(t_rect r) { return { float(r.x), float(r.y), float(r.width), float(r.height) }; }
