// OpenGL contexts without a window, from EGL. A context that one thread holds is refused to every other, and a sketch's
// messages may come from several threads in turn, so a context is current only for the length of a message.
#pragma once

#define GL_GLEXT_PROTOTYPES
#include <EGL/egl.h>
#include <GL/gl.h>
#include <GL/glu.h>

#include <array>
#include <memory>
#include <vector>

// A GL call that is kept for later, with its arguments.
struct GlCall {
    void (*call)(const GlCall& c);
    std::array<float, 6> values;
    GLenum face = 0, parameter = 0;      // of a material
};

class GlContext {
public:
    static std::unique_ptr<GlContext> create();      // null, with a line that says why
    ~GlContext();
    GlContext(const GlContext&) = delete;
    GlContext& operator=(const GlContext&) = delete;

    // Makes the call when the context is next taken, which costs several times as much as a line does.
    void defer(const GlCall& call);

    // Set while a glBegin was left open for a plug-in's own vertices. Nearly every other call would fail there.
    bool is_inside_primitive = false;

private:
    friend class CurrentContext;
    explicit GlContext(EGLContext handle)
        : m_handle(handle)
    {
    }

    EGLContext m_handle;
    std::vector<GlCall> m_deferred;
};

// Makes a context current while it lives, and then again what was current before. False without a context, or when another
// thread holds it: no GL call may be made then, since it would reach whichever context is current.
class CurrentContext {
public:
    enum OpenPrimitive { END_PRIMITIVE, KEEP_PRIMITIVE };

    explicit CurrentContext(GlContext* context, OpenPrimitive open_primitive = END_PRIMITIVE);
    ~CurrentContext();
    CurrentContext(const CurrentContext&) = delete;
    CurrentContext& operator=(const CurrentContext&) = delete;

    explicit operator bool() const { return m_is_current; }

    // Leaves the context with this thread, for a plug-in's own GL calls, until release_lent_context.
    void lend();

private:
    bool m_is_current = false;
    bool m_must_restore = false;
    EGLContext m_previous = EGL_NO_CONTEXT;
    EGLDisplay m_previous_display = EGL_NO_DISPLAY;
    EGLSurface m_previous_draw = EGL_NO_SURFACE;
    EGLSurface m_previous_read = EGL_NO_SURFACE;
};

void release_lent_context();

// Takes one error from the current context, if it has one, and posts it under the label, which may be null.
void sketch_glerror(const char* label);
