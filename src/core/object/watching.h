// Pointers to objects that may go at any time. Whoever holds one is attached to that object, and forgets it when it is freed:
//
//     void show(t_object* view) { watch(this, m_view, view); }
//     void notify(t_symbol*, t_symbol* message, void* sender, void*) { forget_freed(message, sender, m_view); }
//     void closed() { watch(this, m_view, nullptr); }
//
// Two pointers of one holder that may be equal need a rule of their own, since the holder is attached to an object only once.
#pragma once

#include <kiv/object.h>

#include <type_traits>
#include <utility>

#include "core/atoms/known_symbols.h"

// The pointer changes first: whoever hears of the rest finds the new object. A holder needs no notice that it goes itself.
template<class T> void watch(void* holder, T*& watched, std::type_identity_t<T>* x)
{
    auto* old = std::exchange(watched, x);
    if (old == x)
        return;
    if (old && old != holder)
        object_detach_byptr(holder, old);
    if (x && x != holder)
        object_attach_byptr_register(holder, x, sym::nobox);
}

// For the holder's notify(). True when one of its pointers was cleared.
template<class... T> bool forget_freed(t_symbol* message, const void* sender, T*&... watched)
{
    if (message != sym::free || !sender)
        return false;
    bool is_forgotten = false;
    auto forget = [&](auto*& pointer) { is_forgotten |= pointer == sender && std::exchange(pointer, nullptr); };
    (forget(watched), ...);
    return is_forgotten;
}
