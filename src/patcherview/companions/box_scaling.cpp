#include "patcherview/companions/box_scaling.h"

#include <kiv/translation.h>

#include "graphics/drawing/convert.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/gestures/mouse.h"

constexpr double margin = 6, handle_size = 8;

t_rect BoxScalingComponent::getUnzoomedBounds() const
{
    m_bounds = jpatcher_getboundsofobjects(m_canvas.view, m_canvas.selectedBoxes());
    return grown(m_bounds, margin);
}

juce::Rectangle<float> BoxScalingComponent::areaOf(Handle handle) const
{
    t_pt centre = place_of_handle(m_bounds, handle);
    return float_rect(handle == Handle::WHOLE ? m_bounds : grown({ centre.x, centre.y, 0, 0 }, handle_size / 2));
}

std::optional<Handle> BoxScalingComponent::handleAt(juce::Point<int> pixel) const
{
    t_pt p = m_canvas.componentToCanvasPoint(pixel.toFloat(), *this);
    for (int i = 0; i <= int(Handle::WHOLE); ++i)
        if (areaOf(Handle(i)).contains(float(p.x), float(p.y)))
            return Handle(i);
    return {};
}

void BoxScalingComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform&)
{
    auto& background = m_canvas.patcher->editing_bgcolor;
    g.setColour(contrasting(color_of({ background[0], background[1], background[2], 1 }), 0.75f).withAlpha(0.75f));
    g.addTransform(canvasToLocal());
    for (int i = 0; i <= int(Handle::WHOLE); ++i)
        g.drawRect(areaOf(Handle(i)).withTrimmedLeft(-1).withTrimmedTop(-1), 1);
}

void BoxScalingComponent::mouseMove(const juce::MouseEvent& e)
{
    using Cursor = juce::MouseCursor;
    constexpr Cursor::StandardCursorType cursors[] { Cursor::TopLeftCornerResizeCursor, Cursor::UpDownResizeCursor,
        Cursor::TopRightCornerResizeCursor, Cursor::LeftRightResizeCursor };
    auto handle = handleAt(e.getPosition()).value_or(Handle::WHOLE);
    setMouseCursor(handle == Handle::WHOLE ? Cursor::DraggingHandCursor : cursors[int(handle) % 4]);
}

void BoxScalingComponent::mouseDown(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    m_handle = handleAt(e.getPosition());
    m_start = m_bounds;
    m_canvas.setHover({});
    m_canvas.mouse->beginPress(e);
}

void BoxScalingComponent::mouseDrag(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    SafePointer<BoxScalingComponent> self(this);
    auto& gesture = *m_canvas.box_gesture;
    t_pt from = m_canvas.mouse->pressPlace(), to = m_canvas.canvasPointOf(e), offset { to.x - from.x, to.y - from.y };
    if (!m_handle || !m_canvas.mouse->isButtonDown())
        return;
    if (!gesture.is_moving())
        gesture.start_move_boxes(m_canvas.selectedBoxes(), "Scale", true);
    if (self && m_handle == Handle::WHOLE)
        gesture.move_boxes_by(offset, e.mods);
    else if (self)
        gesture.scale_boxes(m_start, dragged_rect(m_start, *m_handle, offset, e.mods.isShiftDown()), !e.mods.isCtrlDown());
    if (!self)
        return;
    updateZoomedBounds();
    report(!e.mods.isCtrlDown());
}

void BoxScalingComponent::report(bool scales_sizes)
{
    using juce::String;
    bool is_move = m_handle == Handle::WHOLE;
    auto percent = [](const char* name, double from, double to) {
        return text_of(str_tr(name)) + '=' + String(100 * scale_between(from, to), 1) + '%';
    };
    auto text = is_move
        ? text_of("Δx=") + String(juce::roundToInt(m_bounds.x - m_start.x)) + text_of(" Δy=")
            + String(juce::roundToInt(m_bounds.y - m_start.y))
        : percent("width", m_start.width, m_bounds.width) + ' ' + percent("height", m_start.height, m_bounds.height);
    if (LayoutReport::uses_bubble())
        text = text_of(str_tr(is_move ? "move" : scales_sizes ? "scale" : "scale spacing")) + ": " + text;
    m_report.show(is_move ? "Move Objects" : scales_sizes ? "Scale Objects" : "Scale Object Spacing", text, m_bounds);
}

void BoxScalingComponent::mouseUp(const juce::MouseEvent&)
{
    m_handle.reset();
    m_report.end();
    m_canvas.mouse->finishPress();
}
