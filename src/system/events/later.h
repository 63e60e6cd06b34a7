// Calls on the main thread, soon, from any thread: a method of x, or a function that takes x first, with a copy of the values.
//
//     later<&Explorer::show_kinds>(this);
//     later<jdataview_redrawcell>(dv, column, row);
//
// Every call counts, and they keep their order; those that still wait when x is freed are dropped. What shall happen once, however
// often it is asked for, is a QueueElement (kiv/queue.h).
#pragma once

#include <kiv/queue.h>

#include <cstring>
#include <functional>
#include <utility>

// A value in the room of an atom, which nobody reads as one.
template<class T> t_atom packed(const T& value)
{
    static_assert(std::is_trivially_copyable_v<T> && sizeof(T) <= sizeof(t_atom));
    t_atom room {};
    std::memcpy(&room, &value, sizeof value);
    return room;
}

template<class T> T unpacked(const t_atom& room)
{
    T value;
    std::memcpy(&value, &room, sizeof value);
    return value;
}

template<auto Function, class T, class... Values> void later(T* x, Values... values)
{
    t_atom rooms[] { packed(values)..., t_atom {} };
    auto call = [](void* x, t_symbol*, int32_t, [[maybe_unused]] t_atom* rooms) {
        [=]<size_t... I>(std::index_sequence<I...>) {
            std::invoke(Function, static_cast<T*>(static_cast<t_object*>(x)), unpacked<Values>(rooms[I])...);
        }(std::index_sequence_for<Values...>());
    };
    defer_low(x, call, nullptr, sizeof...(Values), rooms);
}

// A function that belongs to no object.
template<auto Function> void later()
{
    auto call = [](void*, t_symbol*, int32_t, t_atom*) { Function(); };
    defer_low(nullptr, call, nullptr, 0, nullptr);
}
