// An event context on the stack, for code that calls a box from outside: a clock, the mouse, a repaint. As long as
// one is open, nothing that the thread can reach is reclaimed.
#pragma once

#include <kiv/eventcontext.h>

#include "core/base/thread_state.h"

class EventContext {
public:
    EventContext(int32_t kind, void* object, int32_t variant = EVENTVARIANT_NONE)
        : m_context { kind, variant, 0, object, current_eventcontext, 0 }
    {
        if (!this_thread.is_listed) [[unlikely]]
            list_this_thread();
        become_busy(this_thread.contexts);
        current_eventcontext = &m_context;
    }
    ~EventContext()
    {
        current_eventcontext = m_context.previous;
        end_being_busy(this_thread.contexts);
    }
    EventContext(const EventContext&) = delete;
    EventContext& operator=(const EventContext&) = delete;

private:
    t_eventcontext m_context;
};
