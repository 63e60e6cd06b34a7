#include "patcherview/companions/inspector_button.h"

#include "core/atoms/known_symbols.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/circle_menu.h"
#include "patcherview/companions/companions.h"

InspectorButtonComponent::InspectorButtonComponent(BoxComponent& box)
    : BoxCompanion(box)
{
    setShadow(2);
    setRepaintsOnMouseActivity(true);
}

t_rect InspectorButtonComponent::getUnzoomedBounds() const
{
    t_rect r = m_box.rect();
    double side = 15 / m_transform.zoom();
    return { r.x + 4.5 - side, r.y + (r.height - side) / 2, side, side };
}

void InspectorButtonComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform&)
{
    g.setOrigin(1, 1);
    circlemenu_painticon(g, isMouseButtonDown() && isMouseOver());
}

bool InspectorButtonComponent::listsObjects() const
{
    return m_canvas.editingBox() == &m_box && object_classname(m_box.box()) == sym::newobj;
}

void InspectorButtonComponent::mouseEnter(const juce::MouseEvent&)
{
    m_clue.show([this] { jclue_settextbyname(listsObjects() ? "objectlistbutton" : "inspectorbutton", "jpatcher"); });
}

void InspectorButtonComponent::mouseExit(const juce::MouseEvent&) { m_clue.hide(); }

void InspectorButtonComponent::mouseUp(const juce::MouseEvent& e)
{
    CanvasEvent event(m_canvas, EVENTVARIANT_MOUSE);
    if (getLocalBounds().contains(e.getPosition()) && !listsObjects())
        m_canvas.companions->open_circle_menu(m_box);      // in the place of this button
}
