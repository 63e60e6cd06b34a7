// The primitive between the messages "glbegin" and "glend". OpenGL answers no question and gives no pixel while a primitive
// is open, so its vertices are held back and sent when it ends.
#pragma once

#include <optional>
#include <vector>

#include "graphics/sketch/canvas.h"

class Primitive {
public:
    bool is_open() const { return m_mode.has_value(); }

    void begin(Canvas& canvas, GLenum mode);
    void add(Canvas& canvas, const GlCall& call);      // goes to the context when no primitive is open
    void end(Canvas& canvas);

    // Sends what is held and leaves OpenGL inside the primitive, so that a plug-in can add vertices of its own.
    void send(Canvas& canvas);

    std::optional<float> held_alpha;      // of a colour that is still to be sent to OpenGL

private:
    std::optional<GLenum> m_mode;
    std::vector<GlCall> m_calls;
};
