// The rectangle that is dragged over the canvas to select. What it may select is gathered once, when it starts.
#pragma once

#include <vector>

#include "patcherview/canvas/canvas.h"

class RubberBand {
public:
    RubberBand(PatcherComponent& canvas, t_pt origin);
    ~RubberBand() { repaint(); }

    // With Alt it selects cords, too; with Shift it inverts what was selected at its start.
    void drag_to(t_pt place, juce::ModifierKeys modifiers);
    juce::Rectangle<int> area() const;      // in the content

private:
    template<class Component> struct Candidate {
        juce::Component::SafePointer<Component> component;
        bool was_selected;
    };

    void repaint() { m_canvas.content.repaint(area().expanded(1)); }

    PatcherComponent& m_canvas;
    t_pt m_origin, m_corner;
    std::vector<Candidate<BoxComponent>> m_boxes;
    std::vector<Candidate<PatchlineComponent>> m_cords;
};
