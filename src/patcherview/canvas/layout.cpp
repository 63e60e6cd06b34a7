// How far the canvas can be scrolled, its zoom, and where it stands.
#include <kiv/preferences.h>

#include <algorithm>
#include <cmath>

#include "core/atoms/known_symbols.h"
#include "patcher/box/sets.h"
#include "patcher/box/to_box.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/companions.h"
#include "patcherview/gestures/box_gesture.h"
#include "ui/windows/assume_showing.h"

namespace {

// The space that is scrolled over, by its edges, in canvas units.
struct Extent {
    double left = 0, top = 0, right = 0, bottom = 0;

    void include(t_rect r)
    {
        left = std::min(left, r.x);
        top = std::min(top, r.y);
        right = std::max(right, r.x + r.width);
        bottom = std::max(bottom, r.y + r.height);
    }
};

}

juce::Point<int> PatcherComponent::canvasToComponentPoint(t_pt p, const juce::Component& target) const
{
    return target.getLocalPoint(&m_world, transform.to_world(p));
}

t_pt PatcherComponent::componentToCanvasPoint(juce::Point<float> p, const juce::Component& source) const
{
    return transform.to_canvas(m_world.getLocalPoint(&source, p));
}

juce::Rectangle<int> PatcherComponent::canvasToScreen(t_rect r) const { return m_world.localAreaToGlobal(transform.to_world(r)); }

t_rect PatcherComponent::visibleArea() const
{
    auto view = m_viewport.getViewArea().withPosition(m_viewport.targetPosition());
    t_pt from = componentToCanvasPoint(view.getTopLeft().toFloat(), content);
    t_pt to = componentToCanvasPoint(view.getBottomRight().toFloat(), content);
    return { from.x, from.y, to.x - from.x, to.y - from.y };
}

t_rect PatcherComponent::wholeArea() const
{
    t_pt from = componentToCanvasPoint({}, content);
    t_pt to = componentToCanvasPoint(content.getLocalBounds().getBottomRight().toFloat(), content);
    return { from.x, from.y, to.x - from.x, to.y - from.y };
}

// ---- the extent -----------------------------------------------------------------------------------------------------

t_rect PatcherComponent::boundsOfContents() const
{
    Extent all { HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL };
    for (auto& [box, c] : m_boxes) {
        t_rect r {};
        if (jbox_hiddeninview(view, c->box()) == 0 && jbox_get_rect_for_view(c->box(), view, &r) == 0)
            all.include(r);
    }
    if (all.left > all.right)
        return {};
    for (auto& [cord, c] : m_cords)
        if (c->isVisible()) {
            t_rect r {};
            jpatchline_getbounds(static_cast<t_jpatchline*>(cord), &r);
            all.include(r);
        }
    return { all.left, all.top, all.right - all.left, all.bottom - all.top };
}

// Sets the extent that can be scrolled over. The visible area always belongs to it, so the view never jumps. The space that one
// scroll bar takes must not call for the other one.
void PatcherComponent::updateLayout()
{
    m_retired.clear();
    qelem_unset(m_layout_request);
    if (m_is_closed || box_gesture->is_running())
        return;
    companions->place_scaling_tool();
    t_rect seen = visibleArea();
    Extent extent;
    extent.include(boundsOfContents());
    if (auto& least = view->minimumviewspan; least[2] > 0 && least[3] > 0)
        extent.include({ least[0], least[1], least[2], least[3] });

    double zoom = transform.zoom(), width = getWidth() / zoom, height = getHeight() / zoom;
    double bar = m_viewport.getScrollBarThickness() / zoom;
    auto exceeds = [&](double from, double to, double space) { return to - from > space; };
    bool is_wide = m_viewport.isHorizontalScrollBarShown() && exceeds(extent.left, extent.right, width);
    bool is_high = m_viewport.isVerticalScrollBarShown() && exceeds(extent.top, extent.bottom, height - (is_wide ? bar : 0));
    is_wide |= is_high && m_viewport.isHorizontalScrollBarShown() && exceeds(extent.left, extent.right, width - bar);
    extent.include({ seen.x, seen.y, width - (is_high ? bar : 0), height - (is_wide ? bar : 0) });
    if (zoom > 1)
        extent.include({ 0, 0, double(getWidth()), double(getHeight()) });

    juce::Rectangle<int> pixels(
        transform.to_world(t_pt { extent.left, extent.top }), transform.to_world(t_pt { extent.right, extent.bottom }));
    m_world.setTopLeftPosition(-pixels.getPosition());
    content.setSize(pixels.getWidth(), pixels.getHeight());
    scrollToCanvasPoint({ seen.x, seen.y }, false);
    cacheCords();
}

void PatcherComponent::cacheCords()
{
    bool has_cords = std::any_of(m_cords.begin(), m_cords.end(), [](auto& entry) { return entry.second->isVisible(); });
    m_layers[CORDS].setCachedToImage(has_cords && !is_painting_to_image);
}

void PatcherComponent::applyScrollBars()
{
    bool is_dynamic = m_scroll_bars.isDynamic();      // bars over the content, which hide the viewport's own
    m_scroll_bars.setDynamic(false);
    m_viewport.setScrollBarsShown(view->enablevscroll, view->enablehscroll);
    m_scroll_bars.setDynamic(is_dynamic);
    requestLayout();
}

void PatcherComponent::resized()
{
    m_viewport.setBounds(getLocalBounds());
    updateLayout();
    object_attr_touch(view, sym::rect);
}

// ---- scrolling ------------------------------------------------------------------------------------------------------

static int scroll_time(bool is_animated) { return is_animated ? preferences_getlong("patcher_scrollanimatetime") : 0; }

void PatcherComponent::scrollToCanvasPoint(t_pt p, bool is_animated)
{
    m_viewport.scrollToAnimated(canvasToComponentPoint(p, content), scroll_time(is_animated));
    m_viewport.constrainViewPosition();
}

// The new start of the visible range along one axis: it moves no further than is needed to show the wanted range.
static double scrolled(double seen, double seen_size, double shown, double shown_size)
{
    if (shown < seen)
        return shown;
    return shown + shown_size > seen + seen_size ? shown + shown_size - seen_size : seen;
}

void PatcherComponent::scrollToShowRect(t_rect r, bool is_animated)
{
    updateLayout();
    t_rect seen = visibleArea();
    t_pt corner { scrolled(seen.x, seen.width, r.x, r.width), scrolled(seen.y, seen.height, r.y, r.height) };
    if (corner.x != seen.x || corner.y != seen.y)
        scrollToCanvasPoint(corner, is_animated);
}

void PatcherComponent::scrollToShowSelection(bool is_animated)
{
    if (!selected_boxes.is_empty())
        scrollToShowRect(jpatcher_getboundsofobjects(view, selectedBoxes()), is_animated);
}

void PatcherComponent::scrollTowards(const juce::MouseEvent& e)
{
    constexpr int repeat_time = 50, longest_step = 100;
    auto p = m_viewport.getLocalPoint(e.eventComponent, e.getPosition());
    int width = m_viewport.getViewWidth(), height = m_viewport.getViewHeight();
    if (p.x > 0 && p.x < width && p.y > 0 && p.y < height)
        return;
    if (e.source.isDragging())
        beginDragAutoRepeat(repeat_time);
    auto step = [&](int place, int size) { return place < 0 ? place / 5 : std::clamp((place - size) / 5, 0, longest_step); };
    m_viewport.scrollBy({ step(p.x, width), step(p.y, height) });
}

void PatcherComponent::visibleAreaChanged()
{
    if (companions && !selected_cords.is_empty())
        companions->request_cord_handles();
    if (view->canvas)
        object_attr_touch(view, sym::visiblecanvasrect);
}

// ---- zoom -----------------------------------------------------------------------------------------------------------

// Zooms around the middle of the selected boxes, or of the visible area.
void PatcherComponent::setZoom(double zoom)
{
    constexpr double least = 0.01, most = 100;
    zoom = zoom > 0.99 && zoom < 1.01 ? 1 : std::clamp(zoom, least, most);
    if (!(std::abs(zoom - transform.zoom()) >= 0.001))
        return;
    t_rect seen = visibleArea();
    t_rect anchor = selected_boxes.is_empty() ? seen : jpatcher_getboundsofobjects(view, selectedBoxes());
    t_pt middle { anchor.x + anchor.width / 2, anchor.y + anchor.height / 2 };
    AssumeShowing assumed;
    repaint();
    transform.set_zoom(zoom);
    ZoomableComponent::updateZoomRecursive(&m_world);
    m_viewport.scrollToAnimated({}, 0);
    updateLayout();
    seen = visibleArea();
    scrollToCanvasPoint({ middle.x - seen.width / 2, middle.y - seen.height / 2 }, false);
    for (auto& [box, c] : m_boxes)
        c->invalidateLayers();
    repaint();
    CanvasEvent event(*this);
    view->send_to_boxes(to_box::notifyzoom);
}

void PatcherComponent::fitInView(t_rect r)
{
    if (!(r.width > 0 && r.height > 0))
        return;
    t_rect whole = wholeArea();
    double width = m_viewport.getWidth(), height = m_viewport.getHeight(), bar = m_viewport.getScrollBarThickness();
    double whole_fit = std::min(width / r.width, height / r.height);
    if (m_viewport.isHorizontalScrollBarShown() && (whole.x < r.x || whole.x + whole.width > r.x + r.width))
        height -= bar;
    if (m_viewport.isVerticalScrollBarShown() && (whole.y < r.y || whole.y + whole.height > r.y + r.height))
        width -= bar;
    double fit = std::min(width / r.width, height / r.height);
    setZoom(fit < 1 && whole_fit > 1 ? 1 : fit);
    scrollToCanvasPoint({ r.x, r.y }, false);
}

// ---- as a picture ---------------------------------------------------------------------------------------------------

juce::Image PatcherComponent::paintToImage(t_rect area)
{
    auto pixels = content.getLocalBounds();
    if (area.width > 0 && area.height > 0)
        pixels = content.getLocalArea(&m_world, transform.to_world(area));
    constexpr double most_pixels = 1 << 28;
    if (double(pixels.getWidth()) * pixels.getHeight() > most_pixels)
        return {};
    CanvasEvent event(*this);
    auto was_painting = is_painting_to_image;
    auto hide_selection = [&](bool is_hidden) {
        is_painting_to_image = is_hidden;
        for (auto* c : selected_boxes)
            c->repaint();
        m_layers[COMPANIONS].setVisible(!is_hidden);
        cacheCords();
    };
    hide_selection(true);
    auto image = content.createComponentSnapshot(pixels, false);
    hide_selection(was_painting);
    return image;
}

// The viewport covers the whole canvas, except while the window grows.
void PatcherComponent::paint(juce::Graphics& g)
{
    g.excludeClipRegion(m_viewport.getBounds());
    g.fillAll(juce::Colours::lightgrey);
}
