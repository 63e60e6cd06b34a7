// The scope of everything that edits through a canvas: a press, a key, a timer, a command. Any message that is sent meanwhile may
// close the view. The canvas is then emptied at once but deleted only when the outermost scope ends, so code in a scope may go on
// using the canvas, its view's fields and its patcher's. Components of boxes and cords are not kept: hold safe pointers to them.
#pragma once

#include "patcherview/canvas/canvas.h"
#include "ui/input/event_scope.h"

class CanvasEvent {
public:
    explicit CanvasEvent(PatcherComponent& canvas, int32_t variant = EVENTVARIANT_NONE)
        : m_context(EVENTCONTEXT_UI, event_context_parameter(canvas, canvas.view), variant)
        , m_canvas(canvas)
    {
        ++canvas.m_events;
    }
    ~CanvasEvent()
    {
        if (--m_canvas.m_events == 0)
            auto closed = std::move(m_canvas.m_self);
    }
    CanvasEvent(const CanvasEvent&) = delete;
    CanvasEvent& operator=(const CanvasEvent&) = delete;

private:
    EventContext m_context;
    PatcherComponent& m_canvas;
};
