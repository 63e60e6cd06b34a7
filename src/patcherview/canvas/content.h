// What lies behind the boxes and cords: the patcher's background, and while it is edited the grid. It holds the world, and is
// as large as can be scrolled over.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "patcherview/drop_targets/canvas_drop_target.h"
#include "ui/input/pointer_entry.h"

class PatcherComponent;

// A colour that can be seen on the given one, whether that is light or dark.
juce::Colour contrasting(juce::Colour c, float amount);

// Drags that begin in a box, such as those of a table's rows, find their container here.
class PatcherContentComponent : public juce::Component,
                                public PointerEntry,
                                public CanvasDropTarget,
                                public juce::DragAndDropContainer {
public:
    explicit PatcherContentComponent(PatcherComponent& canvas);

    void paint(juce::Graphics& g) override;
    void paintOverChildren(juce::Graphics& g) override;
    void mouseMove(const juce::MouseEvent& e) override;
    void pointerEntered(const juce::MouseEvent& e) override;
    void mouseExit(const juce::MouseEvent& e) override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;
    bool keyPressed(const juce::KeyPress& key) override;
    bool keyStateChanged(bool is_down) override;
    std::unique_ptr<juce::ComponentTraverser> createKeyboardFocusTraverser() override;

private:
    void drawGrid(juce::Graphics& g, juce::Colour background);
    void drawOpeningArea(juce::Graphics& g, juce::Colour background);
    void makeTile(juce::Point<double> steps, bool has_lines, juce::Colour color);

    PatcherComponent& m_canvas;

    // A whole number of steps of the grid in each direction, made again when one of these changes.
    juce::Image m_tile;
    juce::Point<double> m_tile_steps;
    juce::Point<double> m_tile_size;      // before it was rounded to pixels
    juce::Colour m_tile_color;
    bool m_tile_has_lines = false;
};
