#include "graphics/sketch/gl_context.h"

#include <EGL/eglext.h>
#include <kiv/post.h>

#include <cstdio>
#include <string>
#include <utility>
#include <vector>

namespace {

// Starts the driver at the first call. The display is never terminated: a plug-in may be using it too.
EGLDisplay display()
{
    static const EGLDisplay started = [] {
        auto found = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
        return found != EGL_NO_DISPLAY && eglInitialize(found, nullptr, nullptr) ? found : EGL_NO_DISPLAY;
    }();
    return started;
}

bool make_current(EGLContext context) { return eglMakeCurrent(display(), EGL_NO_SURFACE, EGL_NO_SURFACE, context); }

// The context that "setcontext" left with this thread. A thread that ends gives it back, or no other could take it again.
thread_local struct LentContext {
    EGLContext handle = EGL_NO_CONTEXT;

    ~LentContext() { release(); }
    void release()
    {
        if (handle != EGL_NO_CONTEXT && std::exchange(handle, EGL_NO_CONTEXT) == eglGetCurrentContext())
            make_current(EGL_NO_CONTEXT);
    }
} lent_context;

// An object that listens to errors may rebuild or free the sketch, so GL errors are posted when the message is over.
thread_local int nesting = 0;
thread_local std::vector<std::string> waiting_errors;

std::string error_text(GLenum code)
{
    switch (code) {
    case GL_INVALID_ENUM: return "Invalid enumeration";
    case GL_INVALID_VALUE: return "Invalid value";
    case GL_INVALID_OPERATION: return "Invalid operation";
    case GL_STACK_OVERFLOW: return "Stack overflow";
    case GL_STACK_UNDERFLOW: return "Stack underflow";
    case GL_OUT_OF_MEMORY: return "Out of memory";
    }
    char text[32];
    std::snprintf(text, sizeof text, "%d, hex %x", int(code), code);
    return text;
}

void post_waiting_errors()
{
    if (nesting == 0 && !waiting_errors.empty())
        for (auto& text : std::exchange(waiting_errors, {}))
            error("%s", text.c_str());
}

}

std::unique_ptr<GlContext> GlContext::create()
{
    if (display() == EGL_NO_DISPLAY) {
        post("sketch_create_context: no device for new gl context!");
        return nullptr;
    }
    // Releasing a context must not flush it: that would make each message a hundred times slower.
    constexpr EGLint attributes[] = { EGL_CONTEXT_MAJOR_VERSION, 4, EGL_CONTEXT_MINOR_VERSION, 5, EGL_CONTEXT_OPENGL_PROFILE_MASK,
        EGL_CONTEXT_OPENGL_COMPATIBILITY_PROFILE_BIT, EGL_CONTEXT_RELEASE_BEHAVIOR_KHR, EGL_CONTEXT_RELEASE_BEHAVIOR_NONE_KHR,
        EGL_NONE };
    auto previous_api = eglQueryAPI();
    eglBindAPI(EGL_OPENGL_API);
    auto handle = eglCreateContext(display(), EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, attributes);
    if (handle == EGL_NO_CONTEXT)
        post("sketch_create_context: wglCreateContext failed - %d", eglGetError());
    eglBindAPI(previous_api);
    return std::unique_ptr<GlContext>(handle == EGL_NO_CONTEXT ? nullptr : new GlContext(handle));
}

GlContext::~GlContext() { eglDestroyContext(display(), m_handle); }

void GlContext::defer(const GlCall& call)
{
    constexpr size_t most_deferred = 1024;
    m_deferred.push_back(call);
    if (m_deferred.size() < most_deferred)
        return;
    CurrentContext current(this);
    m_deferred.clear();      // also when another thread holds the context
}

CurrentContext::CurrentContext(GlContext* context, OpenPrimitive open_primitive)
{
    nesting++;
    if (!context)
        return;
    m_previous = eglGetCurrentContext();
    if (m_previous != context->m_handle) {
        if (m_previous != EGL_NO_CONTEXT) {
            m_previous_display = eglGetCurrentDisplay();
            m_previous_draw = eglGetCurrentSurface(EGL_DRAW);
            m_previous_read = eglGetCurrentSurface(EGL_READ);
        }
        if (!make_current(context->m_handle)) {
            post("sketch_create_context: wglMakeCurrent failed - %d", eglGetError());
            return;
        }
        m_must_restore = true;
    }
    m_is_current = true;
    if (open_primitive == END_PRIMITIVE && std::exchange(context->is_inside_primitive, false))
        glEnd();
    for (auto& deferred : context->m_deferred)
        deferred.call(deferred);
    context->m_deferred.clear();
}

CurrentContext::~CurrentContext()
{
    if (m_must_restore
        && (m_previous == EGL_NO_CONTEXT || !eglMakeCurrent(m_previous_display, m_previous_draw, m_previous_read, m_previous)))
        make_current(EGL_NO_CONTEXT);
    nesting--;
    post_waiting_errors();
}

void CurrentContext::lend()
{
    m_must_restore = false;
    lent_context.handle = eglGetCurrentContext();
}

void release_lent_context() { lent_context.release(); }

void sketch_glerror(const char* label)
{
    GLenum code = glGetError();
    if (code == GL_NO_ERROR)
        return;
    auto prefix = label ? "sketch - " + std::string(label) + ":" : "sketch: ";
    waiting_errors.push_back(prefix + ": GL Error: " + error_text(code));
    post_waiting_errors();
}
