// Where a window stands, and whether it is zoomed or minimized.
#include <array>

#include "core/base/thread_rules.h"
#include "graphics/drawing/display.h"
#include "ui/windows/native_windows.h"
#include "ui/windows/top_level_window.h"

constexpr int usual_title_height = 20;      // of a window manager's frame

static juce::Rectangle<int> main_work_area() { return juce::Desktop::getInstance().getDisplays().getPrimaryDisplay()->userArea; }

juce::Rectangle<int> KivTopLevelWindow::area() { return getContentComponentBorder().subtractedFrom(getBounds()); }

// A window is painted as one picture: with a size that a damaged document gives, that would take more than all memory.
void KivTopLevelWindow::setArea(juce::Rectangle<int> area)
{
    assert_main_thread();
    constexpr int always_possible = 8192;
    auto desktop = juce::Desktop::getInstance().getDisplays().getTotalBounds(false);
    area.setSize(std::min(area.getWidth(), std::max(always_possible, desktop.getWidth())),
        std::min(area.getHeight(), std::max(always_possible, desktop.getHeight())));
    setBounds(getContentComponentBorder().addedTo(area));
}

juce::BorderSize<int> KivTopLevelWindow::frame() const
{
    auto* peer = getPeer();
    auto frame = peer ? peer->getFrameSizeIfPresent() : juce::ComponentPeer::OptionalBorderSize();
    return frame ? *frame : juce::BorderSize<int>();
}

void KivTopLevelWindow::setLimits(int least_width, int least_height, int most_width, int most_height)
{
    m_limits.setSizeLimits(least_width, least_height, most_width, most_height);
    if (auto* peer = getPeer()) {
        peer->setConstrainer(&m_limits);
        tell_limits(*peer);
    }
}

juce::Rectangle<int> KivTopLevelWindow::rectForContent(juce::Rectangle<int> content)
{
    auto* limited = m_limits.tracked();
    auto* bars = limited ? limited->findParentComponentOfClass<BarsAroundContent>() : nullptr;
    return getContentComponentBorder().addedTo(bars ? bars->frameRectForContent(content) : content);
}

void KivTopLevelWindow::fitIntoLimits(juce::Rectangle<int> least, juce::Rectangle<int> most)
{
    auto smallest = rectForContent(least), largest = rectForContent(most);
    setSize(std::clamp(getWidth(), smallest.getWidth(), largest.getWidth()),
        std::clamp(getHeight(), smallest.getHeight(), largest.getHeight()));
}

// New windows stand in steps from the corner, each on the place that fewest others have.
static std::array<int, 6> cascade_places;

void KivTopLevelWindow::takeCascadePlace()
{
    auto place = std::min_element(cascade_places.begin(), cascade_places.end()) - cascade_places.begin();
    auto corner = main_work_area().getPosition();
    int step = 25 * (int(place) + 1);
    if (has_display())
        setTopLeftPosition(corner.translated(step, step + usual_title_height));      // the frame is not known yet
    else
        setArea(area().withPosition(corner.translated(step, step)));
    ++cascade_places[place];
    m_cascade_place = int(place);
    m_cascade_corner = getPosition();
}

void KivTopLevelWindow::leaveCascadePlace()
{
    if (m_cascade_place >= 0)
        --cascade_places[std::exchange(m_cascade_place, -1)];
}

void KivTopLevelWindow::moved()
{
    DocumentWindow::moved();
    if (!has_display() || getPosition() != m_cascade_corner)
        leaveCascadePlace();
}

void KivTopLevelWindow::returnToDisplay()
{
    auto border = frame();
    int title_height = hasFrame() && border.getTop() == 0 ? usual_title_height : border.getTop();
    auto title = getBounds().withTrimmedLeft(-border.getLeft()).withTrimmedRight(-border.getRight());
    title = title.withY(getY() - title_height).withHeight(title_height);

    const juce::Displays::Display* nearest = nullptr;
    int least_distance = 0;
    for (auto& display : juce::Desktop::getInstance().getDisplays().displays) {
        if (display.userArea.intersects(title))
            return;
        int distance = int(display.userArea.getPosition().toDouble().getDistanceFrom(title.getPosition().toDouble()));
        if (!nearest || distance < least_distance) {
            nearest = &display;
            least_distance = distance;
        }
    }
    if (!nearest)
        return;
    auto screen = nearest->userArea;
    int x = 0, y = 0;
    if (title.getRight() > screen.getRight())
        x = screen.getRight() - title.getRight();
    if (title.getX() + x < screen.getX())
        x = screen.getX() - title.getX();
    if (title.getBottom() > screen.getBottom())
        y = screen.getBottom() - getHeight() / 2 - getY();
    if (title.getY() + y < screen.getY())
        y = screen.getY() - title.getY();
    setTopLeftPosition(getX() + x, getY() + y);
}

// Without a window manager the zoomed state is only kept here.
void KivTopLevelWindow::setZoomed(bool is_on)
{
    if (is_on == m_is_zoomed)
        return;
    setIconified(false);
    m_is_zoomed = is_on;
    if (has_display()) {
        applyZoom();
    } else if (is_on) {
        m_unzoomed_area = area();
        setBounds(main_work_area());
    } else {
        setArea(m_unzoomed_area);
    }
}

// Zooms the window unless it is hidden, since JUCE would show it.
void KivTopLevelWindow::applyZoom()
{
    if (!has_display() || !isVisible())
        return;
    if (isFullScreen() != m_is_zoomed)
        setFullScreen(m_is_zoomed);
    else if (hasFrame() && is_maximized(*getPeer()) != m_is_zoomed)      // by the user's doing
        set_maximized(*getPeer(), m_is_zoomed);
}

// The user zooms and restores a window through the window manager. Only changes count: it takes time to do as it was asked.
void KivTopLevelWindow::followZoom()
{
    bool is_managed = has_display() && isVisible() && isOnDesktop() && hasFrame();
    bool is_on = is_managed && is_maximized(*getPeer());
    if (std::exchange(m_was_maximized, is_on) != is_on && is_managed)
        m_is_zoomed = is_on;
}

bool KivTopLevelWindow::isIconified() const { return has_display() ? isMinimised() : m_is_minimized; }

void KivTopLevelWindow::setIconified(bool is_on)
{
    if (!isVisible() || is_on == isIconified())
        return;
    m_is_minimized = is_on;
    setMinimised(is_on);
}
