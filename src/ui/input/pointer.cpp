// The mouse pointer can be hidden by message or while the user types, over all windows of the program.
#include "ui/input/pointer.h"

#include "app/kiv/kiv_messages.h"
#include "graphics/drawing/display.h"

#include <juce_gui_basics/juce_gui_basics.h>

static void set_hidden(bool is_hidden)
{
    if (is_pointer_hidden == is_hidden)
        return;
    is_pointer_hidden = is_hidden;
    display_init();
    juce::Desktop::getInstance().getMainMouseSource().forceMouseCursorUpdate();
}

namespace {

class MouseHider : public juce::MouseListener {
public:
    void setResting(bool is_resting)
    {
        if (std::exchange(is_pointer_resting, is_resting) == is_resting)
            return;
        auto& desktop = juce::Desktop::getInstance();
        m_place = desktop.getMousePosition();
        if (is_resting)
            desktop.addGlobalMouseListener(this);
        else
            desktop.removeGlobalMouseListener(this);
        desktop.getMainMouseSource().forceMouseCursorUpdate();
    }

private:
    void mouseMove(const juce::MouseEvent& e) override
    {
        setResting(e.getScreenPosition().toFloat().getDistanceFrom(m_place.toFloat()) <= 3);
    }
    void mouseDown(const juce::MouseEvent&) override { setResting(false); }
    void mouseDrag(const juce::MouseEvent&) override { setResting(false); }

    juce::Point<int> m_place;
};

}

void hide_pointer_until_used()
{
    static auto& hider = *new MouseHider;
    hider.setResting(true);
}

void end_unbounded_drag()
{
    auto source = juce::Desktop::getInstance().getMainMouseSource();
    if (source.isUnboundedMouseMovementEnabled())
        source.enableUnboundedMouseMovement(false);
}

static void hidecursor() { set_hidden(true); }
static void showcursor() { set_hidden(false); }

void pointer_init()
{
    static constexpr KivMessage messages[] = {
        on_main_thread<hidecursor>("hidecursor", DOCUMENTED),
        on_main_thread<showcursor>("showcursor", DOCUMENTED),
    };
    kiv_addmessages(messages);
}
