#include "docs/web/page_window.h"

#include <utility>

struct PageWindow::Embedded : juce::XEmbedComponent, juce::DeletedAtShutdown {
    explicit Embedded(unsigned long window)
        : XEmbedComponent(window, true, false)
    {
    }
};

// The part of a component that its parents leave to be seen, in its own coordinates. A minimized window counts as seen.
static juce::Rectangle<int> visible_area(juce::Component& component)
{
    auto area = component.getPeer() ? component.getLocalBounds() : juce::Rectangle<int>();
    for (auto* c = &component; c; c = c->getParentComponent())
        area = c->isVisible() ? area.getIntersection(component.getLocalArea(c, c->getLocalBounds())) : juce::Rectangle<int>();
    return area;
}

PageWindow::PageWindow(juce::Component& holder, unsigned long window, std::function<void(juce::Rectangle<int>)> place_page)
    : ComponentMovementWatcher(&holder)
    , m_holder(holder)
    , m_embedded(new Embedded(window))
    , m_place_page(std::move(place_page))
{
    m_embedded->setVisible(true);
    update();
}

// JUCE posts calls with a bare pointer to the embedding component, so that is deleted after them.
PageWindow::~PageWindow()
{
    if (!m_embedded)
        return;
    m_is_updating = true;
    m_holder.removeChildComponent(m_embedded);
    static_cast<Embedded*>(m_embedded.getComponent())->removeClient();
    juce::MessageManager::callAsync([embedded = m_embedded] { delete embedded.getComponent(); });
}

void PageWindow::takeKeyboard()
{
    if (m_embedded && m_embedded->isShowing())
        m_embedded->grabKeyboardFocus();
}

// Only leaving its parent hides the X window. It also saves the window when a hidden top-level window leaves the desktop.
void PageWindow::update()
{
    if (!m_embedded || m_is_updating)
        return;
    juce::ScopedValueSetter updating(m_is_updating, true);
    auto area = visible_area(m_holder);
    if (area.isEmpty())
        return m_holder.removeChildComponent(m_embedded);
    m_embedded->setBounds(area);
    m_holder.addChildComponent(m_embedded);
    static_cast<Embedded*>(m_embedded.getComponent())->updateEmbeddedBounds();
    auto* peer = m_holder.getPeer();
    double scale = peer->getPlatformScaleFactor() * peer->getComponent().getDesktopScaleFactor();
    auto place = ((m_holder.getLocalBounds() - area.getPosition()).toDouble() * scale).toNearestInt();
    if (std::exchange(m_place, place) != place)
        m_place_page(place);
}
