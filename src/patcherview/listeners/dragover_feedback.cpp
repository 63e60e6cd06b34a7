// While boxes are moved or resized, a badge marks those that would react to being dropped on one another. A box takes part by
// answering "testdragoverfeedback" with the other box.
#include <map>
#include <optional>

#include "core/atoms/known_symbols.h"
#include "patcher/box/sets.h"
#include "patcherview/companions/marks.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/listeners/listeners.h"

namespace {

class DragoverFeedbackListener : public PatcherComponentListener {
    void moveChanged(PatcherComponent& canvas) override { updateDragFeedback(canvas); }
    void resizeChanged(PatcherComponent& canvas) override { updateDragFeedback(canvas); }
    void moveEnded(PatcherComponent&) override { clear(); }
    void resizeEnded(PatcherComponent&) override { clear(); }
    void patcherComponentDeleted(PatcherComponent&) override { clear(); }
    void componentRemoved(PatcherComponent&, SelectableComponent& c) override { m_badges.erase(c.getObject()); }

    void clear()
    {
        m_badges.clear();
        m_testers.reset();
    }

    static bool isTester(t_jbox* b) { return zgetfn(b, sym::testdragoverfeedback) != nullptr; }

    static std::vector<t_jbox*> meeting(PatcherComponent& canvas, t_jbox* b, std::vector<t_jbox*> candidates)
    {
        auto* c = canvas.getComponentForObject(b);
        std::erase_if(candidates, [&](auto* other) { return !c || other == b || !canvas.getComponentForObject(other); });
        if (c)
            jpatcher_filterboxes_inrect(
                candidates, canvas.view->presentation ? sym::presentation_rect : sym::patching_rect, c->rect());
        return candidates;
    }

    // Each box that gets a badge, with the box that wants it. Any of the questions may free boxes.
    std::map<t_object*, t_jbox*> askTesters(PatcherComponent& canvas)
    {
        std::map<t_object*, t_jbox*> marked;
        auto ask = [&](t_jbox* tester, t_jbox* other) {
            if (canvas.getComponentForObject(tester) && canvas.getComponentForObject(other)
                && int32_t(object_method(tester, sym::testdragoverfeedback, other)) != 0)
                marked[other] = tester;
        };
        for (auto* b : canvas.box_gesture->boxes()) {
            for (auto* tester : meeting(canvas, b, m_testers.value_or(std::vector<t_jbox*>())))
                ask(tester, b);
            if (canvas.getComponentForObject(b) && isTester(b))
                for (auto* other : meeting(canvas, b, canvas.patcher->boxes()))
                    ask(b, other);
        }
        return marked;
    }

    void updateDragFeedback(PatcherComponent& canvas)
    {
        if (!m_testers) {
            m_testers = canvas.patcher->boxes();
            std::erase_if(*m_testers, [](auto* b) { return !isTester(b); });
        }
        if (m_testers->empty())
            return;
        auto marked = askTesters(canvas);
        std::erase_if(m_badges, [&](auto& badge) { return !marked.contains(badge.first); });
        for (auto [b, tester] : marked)
            if (auto* c = canvas.getComponentForObject(b); c && canvas.getComponentForObject(tester) && !m_badges.contains(b)) {
                m_badges[b] = std::make_unique<DragoverFeedbackBadgeComponent>(*c, tester);
                m_badges[b]->showIn(canvas.layer(PatcherComponent::BADGES));
            }
    }

    std::optional<std::vector<t_jbox*>> m_testers;      // gathered at a gesture's first step
    std::map<t_object*, std::unique_ptr<DragoverFeedbackBadgeComponent>> m_badges;
};

}

std::unique_ptr<PatcherComponentListener> make_dragover_feedback_listener()
{
    return std::make_unique<DragoverFeedbackListener>();
}
