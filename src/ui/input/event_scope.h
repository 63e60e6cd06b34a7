// Put on the stack around whatever a component's handler calls in a box or an owner: a mouse, key or paint call, or a window's
// own event. What was freed stays readable until the scope ends; components don't, so hold those by SafePointer.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "system/events/event_context.h"

class EventScope {
public:
    enum Kind {
        COMMAND = EVENTVARIANT_COMMAND,
        MOUSE = EVENTVARIANT_MOUSE,
        KEYBOARD = EVENTVARIANT_KEYBOARD,
        PAINT = EVENTVARIANT_PAINT,
        WINDOW = EVENTVARIANT_WINDOW
    };

    EventScope(Kind kind, const juce::Component& component)
        : m_context(EVENTCONTEXT_UI, peer_id(component), kind)
    {
    }

private:
    // Contexts name the native window by its number; it is no address.
    static void* peer_id(const juce::Component& component)
    {
        auto* peer = component.getPeer();
        return reinterpret_cast<void*>(uintptr_t(peer ? peer->getUniqueID() : 0));
    }

    EventContext m_context;
};
