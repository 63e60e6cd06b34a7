// The drawing context of a view while one of its components is painted. It lies on the stack, since there is one for every box
// and cord of each repaint; nobody may keep it.
#pragma once

#include "graphics/drawing/context.h"
#include "patcherview/view/view.h"
#include "system/events/event_context.h"

class PaintContext {
public:
    PaintContext(
        t_patcherview* view, juce::Graphics& graphics, const juce::AffineTransform& transform, double width, double height)
        : m_event(EVENTCONTEXT_UI, view, EVENTVARIANT_PAINT)
        , m_view(view)
        , m_surface(graphics, width, height)
        , m_context(&m_surface)
        , m_outer(std::exchange(view->jgraphics, &m_context))
    {
        m_context.state.device = transform;
        ++s_depth;
    }
    ~PaintContext()
    {
        --s_depth;
        m_view->jgraphics = m_outer;
    }
    PaintContext(const PaintContext&) = delete;
    PaintContext& operator=(const PaintContext&) = delete;

    operator t_jgraphics*() { return &m_context; }
    static bool is_painting() { return s_depth > 0; }      // in any view: one may lie in another

private:
    struct Surface : t_jsurface {
        Surface(juce::Graphics& target, double w, double h)
        {
            graphics = &target;
            width = w;
            height = h;
        }
    };

    EventContext m_event;      // a box that its own "paint" frees stays readable
    t_patcherview* m_view;
    Surface m_surface;
    t_jgraphics m_context;
    t_jgraphics* m_outer;
    static inline int s_depth = 0;
};
