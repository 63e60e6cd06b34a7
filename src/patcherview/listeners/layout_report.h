// Says how far boxes have been moved or resized: in a bubble beside them, or in the clue window when the user wants no bubbles.
#pragma once

#include <kiv/geometry.h>

#include "patcherview/listeners/owned_bubble.h"

class PatcherComponent;

class LayoutReport {
public:
    explicit LayoutReport(PatcherComponent& canvas)
        : m_canvas(canvas)
    {
    }
    ~LayoutReport() { end(); }

    static bool uses_bubble();
    void show(const char* headline, const juce::String& text, t_rect bounds);
    void end();

private:
    PatcherComponent& m_canvas;
    OwnedBubble<> m_bubble;
    bool m_has_clue = false;
};
