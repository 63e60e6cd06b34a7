#include "graphics/sketch/primitive.h"

void Primitive::begin(Canvas& canvas, GLenum mode)
{
    end(canvas);
    m_mode = mode;
}

void Primitive::add(Canvas& canvas, const GlCall& call)
{
    if (is_open())
        m_calls.push_back(call);
    else if (canvas.context())
        canvas.context()->defer(call);
}

void Primitive::send(Canvas& canvas)
{
    if (!is_open())
        return;
    if (CurrentContext current { canvas.context(), CurrentContext::KEEP_PRIMITIVE }) {
        if (!canvas.context()->is_inside_primitive) {
            canvas.begin_drawing();
            glBegin(*m_mode);
            canvas.context()->is_inside_primitive = true;
        }
        for (auto& call : m_calls)
            call.call(call);
    }
    m_calls.clear();
    held_alpha.reset();
}

void Primitive::end(Canvas& canvas)
{
    if (!is_open())
        return;
    if (CurrentContext current { canvas.context(), CurrentContext::KEEP_PRIMITIVE }) {
        send(canvas);
        glEnd();
        canvas.context()->is_inside_primitive = false;
    }
    *this = {};
}
