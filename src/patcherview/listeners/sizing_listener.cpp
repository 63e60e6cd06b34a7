// Follows every move and resize: it snaps the boxes, shows guides where they are in line, and reports the distance or the size.
#include <cstring>
#include <unordered_set>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "patcherview/companions/companion.h"
#include "patcherview/companions/fade.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/listeners/layout_report.h"
#include "patcherview/listeners/listeners.h"
#include "patcherview/listeners/snapping.h"
#include "ui/windows/assume_showing.h"

namespace {

class AlignmentGuideComponent : public Companion {
public:
    AlignmentGuideComponent(PatcherComponent& canvas, t_rect line)
        : Companion(canvas)
        , m_line(line)
    {
        setInterceptsMouseClicks(false, false);
        showIn(canvas.layer(PatcherComponent::COMPANIONS));
    }
    t_rect getUnzoomedBounds() const override
    {
        double thickness = std::max(1.0, 1 / m_transform.zoom());
        return { m_line.x, m_line.y, std::max(m_line.width, thickness), std::max(m_line.height, thickness) };
    }
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override
    {
        g.fillAll(juce::Colour(0xff0000cd).withAlpha(0.6f));
    }
    void fadeOut()
    {
        if (getPeer())
            fade_out_picture_of(*this, *getParentComponent());
    }

private:
    t_rect m_line;
};

// ---- texts ----------------------------------------------------------------------------------------------------------

juce::String figure(const char* label, double value) { return text_of(label) + ": " + juce::String(to_int(value)); }
juce::String description_of(t_jbox* b) { return text_of(object_attr_getsym(b, sym::description)->name) + ": "; }

juce::String move_text(t_jbox* b, t_rect start, t_rect now, bool is_alone)
{
    if (object_attr_getsym(sym::kiv->thing, sym::system_fontname) == sym::Arial)      // other fonts may lack the letter
        return figure("Δx", now.x - start.x) + figure(" Δy", now.y - start.y);
    auto way = figure("dx", now.x - start.x) + figure(" dy", now.y - start.y);
    return is_alone ? description_of(b) + way + figure(", x", now.x) + figure(" y", now.y) : way;
}

juce::String resize_text(t_jbox* b, t_rect start, t_rect now, bool is_alone)
{
    auto wider = figure("Δw", now.width - start.width), higher = figure(" Δh", now.height - start.height);
    if (!is_alone)
        return wider + higher;
    return description_of(b) + wider + (b->growboth ? higher : "") + figure(", w", now.width) + figure(" h", now.height);
}

// ---- the listener ---------------------------------------------------------------------------------------------------

t_rect snapped_rect(const t_jbox& b, t_rect r, const Snap& snap)
{
    double wider = snap.right - snap.left, higher = snap.bottom - snap.top;
    t_rect snapped { r.x + snap.left, r.y + snap.top, r.width, r.height };
    if (b.nogrow)
        return snapped;
    if (b.growy && !b.growboth) {
        double scale = std::abs(wider) > std::abs(higher) ? scale_between(r.width, r.width + wider)
                                                          : scale_between(r.height, r.height + higher);
        wider = r.width * (scale - 1);
        higher = r.height * (scale - 1);
    }
    snapped.width += wider;
    snapped.height += b.growy || b.growboth ? higher : 0;
    return snapped.width >= std::min(r.width, smallest_side) && snapped.height >= std::min(r.height, smallest_side) ? snapped : r;
}

class SizingPatcherComponentListener : public PatcherComponentListener, private juce::Timer {
    void moveStarted(PatcherComponent& canvas, bool by_mouse) override { start(canvas, by_mouse); }
    void resizeStarted(PatcherComponent& canvas, bool by_mouse) override { start(canvas, by_mouse); }
    void moveChanged(PatcherComponent& canvas) override { step(canvas); }
    void resizeChanged(PatcherComponent& canvas) override { step(canvas); }
    void moveEnded(PatcherComponent&) override { end(); }
    void resizeEnded(PatcherComponent&) override { end(); }
    void componentRemoved(PatcherComponent&, SelectableComponent&) override { m_gathered_in = {}; }

    void start(PatcherComponent& canvas, bool by_mouse)
    {
        stopTimer();
        m_guides.clear();
        m_by_mouse = by_mouse;
        m_gathered_in = {};
        m_report.emplace(canvas);
    }

    void step(PatcherComponent& canvas)
    {
        auto& gesture = *canvas.box_gesture;
        auto boxes = gesture.boxes();
        if (boxes.empty())
            return;
        auto* hovered = m_by_mouse ? canvas.hover().box() : nullptr;
        auto* reference = hovered ? hovered->box() : boxes[0];
        if (m_by_mouse && (!hovered || std::ranges::find(boxes, reference) == boxes.end())) {
            t_rect bounds = jpatcher_getboundsofobjects(canvas.view, boxes);
            reference = jpatcher_nearestbox(boxes, { bounds.x, bounds.y }, canvas.view);
        }
        if (!reference)
            return;
        snap(canvas, boxes, reference);

        boxes = gesture.boxes();
        if (!hovered || !is_object(reference) || !m_report)      // the scaling tool reports for itself
            return;
        bool is_alone = boxes.size() == 1;
        t_rect start = gesture.start_rect(reference), now = *jbox_rect(reference, rect_shown_in(canvas.view));
        t_rect bounds = jpatcher_getboundsofobjects(canvas.view, boxes);
        if (gesture.is_moving())
            m_report->show(is_alone ? "Move Object" : "Move Objects", move_text(reference, start, now, is_alone), bounds);
        else
            m_report->show(is_alone ? "Size Object" : "Size Objects", resize_text(reference, start, now, is_alone), bounds);
    }

    // Ctrl suspends snapping, or turns it on where it is off. Arrow keys show guides at exact alignments, and never snap.
    void snap(PatcherComponent& canvas, Boxes boxes, t_jbox* reference)
    {
        auto* view = canvas.view;
        auto& gesture = *canvas.box_gesture;
        AssumeShowing assumed;
        m_guides.clear();
        bool has_ctrl = gesture.modifiers().isCtrlDown();
        if (has_ctrl == (view->snaptoobjects || view->gridsnap))
            return;
        gatherOthers(canvas, boxes);
        auto found = snapBoxes({ view, reference, boxes, m_others, gesture.handle(), m_by_mouse ? 5.0 : 0.0,
            has_ctrl || view->snaptoobjects, view->gridsnap != 0 });
        for (auto& line : { found.vertical_guide, found.horizontal_guide })
            if (line)
                m_guides.push_back(std::make_unique<AlignmentGuideComponent>(canvas, *line));
        if (!m_by_mouse || (found.left == 0 && found.top == 0 && found.right == 0 && found.bottom == 0))
            return;
        GatheredChanges changes(canvas.patcher);
        auto* which = rect_shown_in(view);
        for (auto* b : boxes)
            if (is_object(b) && !(b->nogrow && gesture.is_resizing()))
                gesture.set_rect(b, snapped_rect(*b, *jbox_rect(b, which), found));
    }

    // The boxes in sight that stay are gathered at the first step, and again after scrolling.
    void gatherOthers(PatcherComponent& canvas, Boxes moving)
    {
        t_rect seen = canvas.visibleArea();
        if (std::memcmp(&seen, &m_gathered_in, sizeof seen) == 0)
            return;
        m_gathered_in = seen;
        m_others = canvas.patcher->boxes();
        jpatcher_filterboxes_inrect(m_others, rect_shown_in(canvas.view), seen);
        std::unordered_set<t_jbox*> excluded(moving.begin(), moving.end());
        std::erase_if(m_others, [&](auto* b) { return excluded.contains(b); });
    }

    void end()
    {
        m_report.reset();
        m_others.clear();
        if (m_by_mouse)
            timerCallback();
        else
            startTimer(950);
    }

    void timerCallback() override
    {
        stopTimer();
        for (auto& guide : std::exchange(m_guides, {}))
            guide->fadeOut();
    }

    bool m_by_mouse = false;
    std::optional<LayoutReport> m_report;
    std::vector<std::unique_ptr<AlignmentGuideComponent>> m_guides;
    std::vector<t_jbox*> m_others;
    t_rect m_gathered_in {};      // the visible area for which they were gathered
};

}

std::unique_ptr<PatcherComponentListener> make_sizing_listener() { return std::make_unique<SizingPatcherComponentListener>(); }
