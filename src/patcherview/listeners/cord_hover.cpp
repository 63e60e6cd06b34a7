// Highlights the cord under the pointer in an unlocked patcher, and gives it its menu button and the cursor for its segment.
#include "patcher/cords/patchline.h"
#include "patcherview/companions/cord_menu_button.h"
#include "patcherview/listeners/listeners.h"

namespace {

juce::MouseCursor cursor_for_segment(const t_jpatchline& l, int32_t segment)
{
    using Cursor = juce::MouseCursor;
    if (segment <= 0 || size_t(segment) >= l.midpoints.size())
        return Cursor::NormalCursor;
    t_pt from = l.midpoints[segment - 1], to = l.midpoints[segment];
    return from.x == to.x ? Cursor::LeftRightResizeCursor
        : from.y == to.y  ? Cursor::UpDownResizeCursor
                          : Cursor::UpDownLeftRightResizeCursor;
}

class PatchlinePatcherComponentListener : public PatcherComponentListener, private juce::Timer {
    void patcherComponentDeleted(PatcherComponent&) override { clear(); }
    void outletEntered(PatcherComponent&) override { clear(); }
    void inletEntered(PatcherComponent&) override { clear(); }
    void boxEntered(PatcherComponent&) override { clear(); }
    void connectionStarted(PatcherComponent&) override { clear(); }
    void patchlineMouseDown(PatcherComponent&) override { m_button.reset(); }

    void patchlineEntered(PatcherComponent& canvas) override
    {
        clear();
        if (!(m_cord = canvas.hover().cord()))
            return;
        m_cord->setHilited(true);
        canvas.content.setMouseCursor(cursor_for_segment(*m_cord->cord(), canvas.hover().index));
        patcherMouseUp(canvas);
    }

    void patcherMouseUp(PatcherComponent& canvas) override
    {
        if (m_button || !m_cord || canvas.selected_boxes.size() + canvas.selected_cords.size() > 1)
            return;
        m_button = std::make_unique<PatchlineMenuButtonComponent>(*m_cord);
        m_button->showIn(canvas.layer(PatcherComponent::BADGES));
    }

    // The highlight stays for a moment, so that the pointer can reach a button that doesn't lie on the cord.
    void patchlineExited(PatcherComponent&) override { startTimer(350); }

    void timerCallback() override
    {
        if (!m_button || !m_button->isMouseOver())
            clear();
    }

    void componentRemoved(PatcherComponent&, SelectableComponent& c) override
    {
        if (&c == m_cord)
            clear();
    }

    void clear()
    {
        stopTimer();
        m_button.reset();
        if (auto* cord = std::exchange(m_cord, nullptr)) {
            cord->setHilited(false);
            cord->canvas().content.setMouseCursor(juce::MouseCursor::NormalCursor);
        }
    }

    PatchlineComponent* m_cord = nullptr;
    std::unique_ptr<PatchlineMenuButtonComponent> m_button;
};

}

std::unique_ptr<PatcherComponentListener> make_patchline_listener()
{
    return std::make_unique<PatchlinePatcherComponentListener>();
}
