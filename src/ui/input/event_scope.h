// Put on the stack around whatever a component's handler calls in a box or an owner: a mouse, key or paint call, or a window's
// own event. What was freed stays readable until the scope ends; components don't, so hold those by SafePointer.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "system/events/event_context.h"

// The object that the events of a native window are said to concern: as a rule its window object.
void set_event_context_parameter(juce::ComponentPeer& peer, void* object);
void* event_context_parameter(const juce::Component& component, void* fallback = nullptr);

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
        : m_context(EVENTCONTEXT_UI, event_context_parameter(component), kind)
    {
    }

private:
    EventContext m_context;
};
