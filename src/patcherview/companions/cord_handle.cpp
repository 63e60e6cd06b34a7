#include "patcherview/companions/cord_handle.h"

#include "patcherview/companions/companions.h"
#include "patcherview/gestures/mouse.h"

constexpr float handle_length = 10;

PatchlineHandleComponent::PatchlineHandleComponent(PatchlineComponent& cord, bool is_at_inlet)
    : Companion(cord.canvas())
    , m_is_at_inlet(is_at_inlet)
{
    follow(&cord);
}

// The handle lies along the cord. On a cord too short for two handles it stands upright and reaches into the box.
static juce::Line<float> line_of_handle(const juce::Path& path, bool is_at_inlet)
{
    float length = path.getLength(), offset = std::clamp((length - 2 * handle_length) / 2, -5.0f, 2.0f);
    float from = is_at_inlet ? length - offset - handle_length : offset;
    if (offset >= 0)
        return { path.getPointAlongPath(from), path.getPointAlongPath(from + handle_length) };
    auto top = path.getPointAlongPath(is_at_inlet ? length : 0).translated(0, is_at_inlet ? -offset - handle_length : offset);
    return { top, top.translated(0, handle_length) };
}

void PatchlineHandleComponent::follow(PatchlineComponent* cord)
{
    m_cord = cord;
    if (!cord)
        return;
    auto line = line_of_handle(cord->path(), m_is_at_inlet);
    constexpr float half = handle_length / 2;
    m_centre = line.getPointAlongLine(half);
    m_diamond.clear();
    m_diamond.startNewSubPath(line.getStart());
    m_diamond.lineTo(line.getPointAlongLine(half, half));
    m_diamond.lineTo(line.getEnd());
    m_diamond.lineTo(line.getPointAlongLine(half, -half));
    m_diamond.closeSubPath();
    if (getParentComponent())
        updateZoomedBounds();
    repaint();
}

t_rect PatchlineHandleComponent::getUnzoomedBounds() const
{
    return { m_centre.x - handle_length, m_centre.y - handle_length, 2 * handle_length, 2 * handle_length };
}

void PatchlineHandleComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform&)
{
    g.addTransform(canvasToLocal());
    g.setColour((m_is_at_inlet ? juce::Colours::red : juce::Colours::lightgreen).withAlpha(0.3f));
    g.fillPath(m_diamond);
    g.setColour(m_is_at_inlet ? juce::Colours::darkred : juce::Colours::darkgreen);
    g.strokePath(m_diamond, juce::PathStrokeType(1));
}

bool PatchlineHandleComponent::hitTest(int x, int y)
{
    t_pt p = m_canvas.componentToCanvasPoint({ float(x), float(y) }, *this);
    return cord() && m_diamond.contains(float(p.x), float(p.y));
}

void PatchlineHandleComponent::mouseEnter(const juce::MouseEvent& e)
{
    setMouseCursor(e.mods.isAltDown() ? juce::MouseCursor::CopyingCursor : juce::MouseCursor::UpDownLeftRightResizeCursor);
    m_canvas.companions->set_active_cord_handle(this);
}

void PatchlineHandleComponent::mouseExit(const juce::MouseEvent&) { m_canvas.companions->set_active_cord_handle(nullptr); }
void PatchlineHandleComponent::mouseMove(const juce::MouseEvent& e) { m_canvas.mouse->mouseMove(e); }
void PatchlineHandleComponent::mouseDrag(const juce::MouseEvent& e) { m_canvas.mouse->mouseDrag(e); }

void PatchlineHandleComponent::mouseDown(const juce::MouseEvent& e)
{
    m_canvas.companions->set_active_cord_handle(this);
    m_canvas.mouse->mouseDown(e);
}

void PatchlineHandleComponent::mouseUp(const juce::MouseEvent& e)
{
    m_canvas.companions->request_cord_handles();
    m_canvas.mouse->mouseUp(e);
}
