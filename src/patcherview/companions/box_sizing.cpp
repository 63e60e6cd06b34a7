#include "patcherview/companions/box_sizing.h"

#include <kiv/preferences.h>

#include "patcherview/companions/companions.h"
#include "patcherview/gestures/mouse.h"

BoxSizingComponent::BoxSizingComponent(BoxComponent& box, Handle kind, bool is_active)
    : BoxCompanion(box)
    , m_kind(kind)
    , m_is_active(is_active)
{
    using Cursor = juce::MouseCursor;
    constexpr Cursor::StandardCursorType cursors[] { Cursor::BottomRightCornerResizeCursor, Cursor::TopEdgeResizeCursor,
        Cursor::BottomLeftCornerResizeCursor, Cursor::LeftEdgeResizeCursor };
    if (is_active)
        setMouseCursor(cursors[int(kind) % 4]);
}

t_rect BoxSizingComponent::square(const BoxComponent& box, Handle kind)
{
    auto* view = box.view();
    double side = std::max(8.0, 2 / box.canvas().transform.zoom());
    jbox_drawparams look;
    jbox_getiometrics(box.box(), view, &look);
    t_rect r = box.rect();
    t_pt centre = place_of_handle(grown(r, -look.outline_width / 2), view->presentation ? kind : Handle::BOTTOM_RIGHT);
    double top = view->presentation ? centre.y - side / 2 : r.y + r.height - side - look.outline_width - 1;
    return { centre.x - side / 2, top, side, side };
}

void BoxSizingComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform&)
{
    g.fillAll(juce::Colours::white.withAlpha(0.35f));
    g.setColour(m_is_active ? juce::Colours::black : juce::Colours::lightgrey);
    g.drawRect(getLocalBounds());
}

void BoxSizingComponent::mouseEnter(const juce::MouseEvent&)
{
    if (preferences_getlong("layoutbubbles"))
        m_clue.show([] { jclue_settextbyname("growbox", "jpatcher"); });
}

void BoxSizingComponent::mouseExit(const juce::MouseEvent&)
{
    m_clue.hide();
    m_canvas.companions->remove_hover_handle(*this);
}

void BoxSizingComponent::mouseDown(const juce::MouseEvent& e)
{
    m_canvas.mouse->handleBoxMouseDown(e, m_box, m_is_active ? CanvasPart::SIZING_HANDLE : CanvasPart::BOX, int32_t(m_kind));
}

void BoxSizingComponent::mouseDrag(const juce::MouseEvent& e) { m_canvas.mouse->handleBoxMouseDrag(e); }
void BoxSizingComponent::mouseUp(const juce::MouseEvent& e) { m_canvas.mouse->handleBoxMouseUp(e); }
