// A pointer that works on a canvas without a window. It hands events to the component at a canvas point as JUCE would: the
// component that was pressed gets the drags and the release, and nobody gets them once it has gone.
#pragma once

#include "patcherview/canvas/canvas.h"
#include "ui/input/pointer_entry.h"

class Hand {
public:
    static constexpr int shift = juce::ModifierKeys::shiftModifier, ctrl = juce::ModifierKeys::ctrlModifier,
                         alt = juce::ModifierKeys::altModifier, right = juce::ModifierKeys::rightButtonModifier;

    explicit Hand(PatcherComponent& canvas)
        : m_canvas(&canvas)
    {
        canvas.setVisible(true);
    }

    // With the button down this is a drag.
    void move(t_pt place, int keys = 0)
    {
        m_place = place;
        if (m_button)
            return send(&juce::Component::mouseDrag, keys | m_button);
        if (auto* under = componentUnder(); under != m_component) {
            send(&juce::Component::mouseExit, keys);
            m_component = componentUnder();
            send(&juce::Component::mouseEnter, keys);
            if (auto* entered = dynamic_cast<PointerEntry*>(m_component.getComponent()))
                entered->pointerEntered(event(*m_component, keys));
        }
        send(&juce::Component::mouseMove, keys);
    }

    // The pointer comes to rest first, so that what the hovering brings is under it.
    void press(t_pt place, int keys = 0)
    {
        if (m_button)
            release();
        move(place, keys & ~right);
        move(place, keys & ~right);
        m_button = keys & right ? right : juce::ModifierKeys::leftButtonModifier;
        send(&juce::Component::mouseDown, keys | m_button);
    }

    void release(int keys = 0)
    {
        if (int button = std::exchange(m_button, 0))
            send(&juce::Component::mouseUp, keys | button);
    }

    void click(t_pt place, int keys = 0)
    {
        press(place, keys);
        release(keys);
    }

    void drag(t_pt from, t_pt to, int keys = 0)
    {
        press(from, keys);
        move({ (from.x + to.x) / 2, (from.y + to.y) / 2 }, keys);
        move(to, keys);
        release(keys);
    }

private:
    juce::Component* componentUnder() const
    {
        return m_canvas ? m_canvas->getComponentAt(m_canvas->canvasToComponentPoint(m_place, *m_canvas)) : nullptr;
    }

    void send(void (juce::Component::*handler)(const juce::MouseEvent&), int modifiers)
    {
        juce::Component* c = m_component;
        if (c && m_canvas)
            (c->*handler)(event(*c, modifiers));
    }

    juce::MouseEvent event(juce::Component& c, int modifiers) const
    {
        auto pixel = m_canvas->canvasToComponentPoint(m_place, c).toFloat();
        auto now = juce::Time::getCurrentTime();
        return { juce::Desktop::getInstance().getMainMouseSource(), pixel, modifiers, 0, 0, 0, 0, 0, &c, &c, now, pixel, now, 1,
            false };
    }

    juce::Component::SafePointer<PatcherComponent> m_canvas;
    juce::Component::SafePointer<juce::Component> m_component;
    t_pt m_place {};
    int m_button = 0;
};
