// Joins a GLib signal to a method, which takes the signal's arguments without the sender.
#pragma once

#include <glib-object.h>

template<auto Method> struct SignalHandler;
template<class T, class R, class... Args, R (T::*Method)(Args...)> struct SignalHandler<Method> {
    static R call(void*, Args... args, T* receiver) { return (receiver->*Method)(args...); }
};

template<auto Method> void connect(void* sender, const char* signal, void* receiver)
{
    g_signal_connect(sender, signal, G_CALLBACK(SignalHandler<Method>::call), receiver);
}

// The same for a function or lambda, which takes the sender and as many of the arguments as it needs.
template<class Function> void connect(void* sender, const char* signal, Function function)
{
    g_signal_connect(sender, signal, G_CALLBACK(+function), nullptr);
}

// Calls a method once, after a time.
class Timeout {
public:
    template<auto Method, class T> void start(unsigned milliseconds, T* receiver)
    {
        stop();
        m_receiver = receiver;
        auto call = [](void* data) -> gboolean {
            auto* timeout = static_cast<Timeout*>(data);
            timeout->m_source = 0;
            (static_cast<T*>(timeout->m_receiver)->*Method)();
            return G_SOURCE_REMOVE;
        };
        m_source = g_timeout_add(milliseconds, call, this);
    }
    void stop() { g_clear_handle_id(&m_source, g_source_remove); }
    bool is_running() const { return m_source != 0; }

private:
    unsigned m_source = 0;
    void* m_receiver = nullptr;
};
