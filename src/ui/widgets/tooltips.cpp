#include "ui/widgets/tooltips.h"

#include "graphics/drawing/display.h"
#include "system/scheduler/systimer.h"
#include "ui/look/look_and_feel.h"
#include "ui/windows/window_shape.h"

TrackingTooltipWindow& TrackingTooltipWindow::instance()
{
    static auto& window = *new TrackingTooltipWindow;
    return window;
}

TrackingTooltipWindow::TrackingTooltipWindow()
    : Component("tooltip")
{
    setAlwaysOnTop(true);
    setOpaque(true);
    setLookAndFeel(&KivLookAndFeel::instance());
    if (!has_display())
        return;      // there is no mouse to wait for
    juce::Desktop::getInstance().addGlobalMouseListener(this);
    startTimer(123);
}

// ---- what is under the mouse ----------------------------------------------------------------------------------------------

static juce::String tip_of(juce::Component& c)
{
    auto* client = dynamic_cast<juce::TooltipClient*>(&c);
    return client && !c.isCurrentlyBlockedByAnotherModalComponent() ? client->getTooltip() : juce::String();
}

static juce::Component* find_client(juce::Component& c, juce::Point<int> place)
{
    if (!c.isVisible() || !c.hitTest(place.x, place.y) || !c.getLocalBounds().contains(place))
        return nullptr;
    for (int i = c.getNumChildComponents(); --i >= 0;) {
        auto* child = c.getChildComponent(i);
        if (auto* found = find_client(*child, child->getLocalPoint(&c, place)))
            return found;
    }
    return tip_of(c).isNotEmpty() ? &c : nullptr;
}

juce::Component* TrackingTooltipWindow::getComponentUnderMouse()
{
    juce::ScopedValueSetter<bool> testing(tooltipHitTesting, true);
    auto& desktop = juce::Desktop::getInstance();
    auto place = desktop.getMainMouseSource().getScreenPosition().roundToInt();
    for (int i = desktop.getNumComponents(); --i >= 0;) {
        auto* window = desktop.getComponent(i);
        auto local = window->getLocalPoint(nullptr, place);
        if (window != this && window->isVisible() && window->getLocalBounds().contains(local))
            return find_client(*window, local);
    }
    return nullptr;
}

// ---- showing --------------------------------------------------------------------------------------------------------------

void TrackingTooltipWindow::show(const juce::String& tip)
{
    m_tip = tip;
    auto& desktop = juce::Desktop::getInstance();
    auto place = desktop.getMousePosition();
    setBounds(getLookAndFeel().getTooltipBounds(tip, place, desktop.getDisplays().getDisplayForPoint(place)->userArea));
    using Peer = juce::ComponentPeer;
    addToDesktop(
        Peer::windowHasDropShadow | Peer::windowIsTemporary | Peer::windowIgnoresKeyPresses | Peer::windowIgnoresMouseClicks);
    set_window_ignores_pointer(*this, true);
    setVisible(true);
    toFront(false);
    repaint();
}

void TrackingTooltipWindow::hide()
{
    if (!isVisible())
        return;
    m_tip = {};
    removeFromDesktop();
    setVisible(false);
    m_hidden_since = raw_time();
}

void TrackingTooltipWindow::hideAndTrack(bool is_tracking)
{
    hide();
    m_is_tracking = is_tracking;
}

void TrackingTooltipWindow::showTipFor(juce::Component& c)
{
    if (auto tip = tip_of(c); tip.isNotEmpty())
        show(tip);
}

juce::String TrackingTooltipWindow::wantedTip()
{
    bool is_button_down = juce::ModifierKeys::getCurrentModifiers().isAnyMouseButtonDown();
    if (!juce::Process::isForegroundProcess() || (is_button_down && hidesTipOnMouseButtons()))
        return {};
    auto* client = getComponentUnderMouse();
    return client ? tip_of(*client) : juce::String();
}

void TrackingTooltipWindow::timerCallback()
{
    constexpr double usual_delay = 700, soon_after = 500;      // milliseconds
    auto wanted = wantedTip();
    auto* client = wanted.isEmpty() ? nullptr : getComponentUnderMouse();
    int own_delay = client ? int(client->getProperties()["tip_delay"]) : 0;
    double patience = own_delay > 0 ? own_delay : usual_delay;
    bool was_clicked = std::exchange(m_was_clicked, false) && hidesTipOnMouseButtons();
    bool is_new = wanted != m_wanted_tip;
    if (is_new || was_clicked) {
        m_wanted_tip = wanted;
        m_wanted_since = raw_time();
    }
    if (wanted.isEmpty() || was_clicked)
        hide();
    else if (isVisible() || raw_time() < m_hidden_since + soon_after ? is_new
                                                                     : wanted != m_tip && raw_time() > m_wanted_since + patience)
        show(wanted);
}

void TrackingTooltipWindow::paint(juce::Graphics& g) { getLookAndFeel().drawTooltip(g, m_tip, getWidth(), getHeight()); }
