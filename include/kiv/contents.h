// For authors in C++ (box.h): what an object holds and no document keeps, such as recorded notes or a sound. Undo brings it back with
// the box, and so does Paste after Cut, when the class says so with one line where it is set up:
//
//     kiv::keep_contents<&Counter::m_count>(c);                         // a field that is a number, a symbol or a pointer
//     kiv::keep_contents<&Recorder::notes, &Recorder::set_notes>(c);    // a method that answers the value, and one that takes it
//
// Both run on the main thread, while a clock or the sound may change the object. So the methods take its lock, and a field that is set
// elsewhere is a kiv::Whole. The value comes back after all attributes and before the cords, and nothing is sent. It comes once more when
// an abstraction has started meanwhile, which may have changed it: a value that is there already changes nothing. What runs, such as a
// clock, a device or an open file, is no value, or it would go on unseen: the method answers what is needed to begin it anew, such as
// whether the clock ran. What several boxes share by a name comes back by a rule of its own (kiv/namesakes.h).
//
// The history has a copy of the value as long as it can bring the box back. What is large stands in a std::shared_ptr, and is shared.
// The value, or what it points to, tells its size with `size_t bytes() const`, or is a std::vector: the oldest go before they fill the
// memory.
//
// In C these are messages with bare words (ATOM_CANT). "getcontents" answers an object that its caller frees, or null, and "setcontents"
// borrows one. That object may answer "getcontentsize" with its bytes, and write to the given place whose they are: what several share
// counts once.
#pragma once

#include <kiv/box.h>

#include <atomic>
#include <memory>
#include <string>

KIV_BEGIN

// For a constructor, on the main thread: whether the box was there before, and comes back by Undo or is pasted or duplicated. What is
// stored under its name stays then. Documents that are opened, and texts that are typed, bring their own.
int32_t box_is_copy(void) noexcept;

// Whether it comes back by Undo or Redo, or is pasted after it was cut, and gets what it held as soon as it is made. So it needs no file to
// begin with. A copy doesn't, nor does a box whose contents the history had to drop.
int32_t box_comes_back(void) noexcept;

// Whether it was cut in another document and is pasted here.
int32_t box_was_cut_elsewhere(void) noexcept;

// For messages that change a value or something that isn't the box's own: whether the box has come back, and starts with an abstraction
// that came back, too. Its loadbang tells what it tells a new one. So a control keeps the value that it has, and sends that.
int32_t box_starts_again(void* x) noexcept;

// For kiv::Namesakes. Boxes that come back together do so under one number, which is 0 while none does. When abstractions are among them,
// these start. Around that, contents are taken just before it and set once more after it.
int32_t return_number(void) noexcept;
int32_t contents_around_start(void) noexcept;

// The same: x is about to replace what others have by what it brings. Undo of the present edit, and Redo, send "swap" to the object that is
// answered here. It puts that back, and answers another with what was there. Without an edit nobody asks.
void keep_replaced_contents(t_object* x, const void* brought, t_object* (*replaced)(t_object* x, const void* brought)) noexcept;

KIV_END

namespace kiv {

// A number, symbol or pointer that any thread reads and sets as a whole. It costs no more than a plain one.
template<class T> class Whole {
    static_assert(std::atomic<T>::is_always_lock_free);

public:
    Whole(T value = {})
        : m_value(value)
    {
    }
    operator T() const { return m_value.load(std::memory_order_relaxed); }
    T operator->() const { return *this; }
    Whole& operator=(T value)
    {
        m_value.store(value, std::memory_order_relaxed);
        return *this;
    }

private:
    std::atomic<T> m_value;
};

template<class Value> size_t bytes_of(const Value& value)
{
    if constexpr (requires { value->bytes(); })
        return value ? value->bytes() : 0;
    else if constexpr (requires { value.bytes(); })
        return value.bytes();
    else if constexpr (requires { value.size() * sizeof(*value.data()); })
        return value.size() * sizeof(*value.data());
    else
        static_assert(std::is_trivially_copyable_v<Value>, "what needs memory tells how much");
    return 0;
}

// The value that an object had, until the history lets go of it.
template<class T, auto Get, auto Set> class Contents : public Object {
public:
    explicit Contents(T* x)
        : m_value(std::invoke(Get, x))
    {
    }
    static t_object* get(t_object* x) { return make<Contents>(static_cast<T*>(x)); }
    static void set(t_object* x, t_object* contents)
    {
        if (object_class(contents) == class_of<Contents>)
            std::invoke(Set, static_cast<T*>(x), static_cast<Contents*>(contents)->m_value);
    }
    int64_t size(const void** whose)
    {
        *whose = this;
        if constexpr (requires { m_value->bytes(); })
            *whose = std::to_address(m_value);
        return int64_t(bytes_of(m_value));
    }

protected:
    std::remove_cvref_t<std::invoke_result_t<decltype(Get), T*>> m_value;
};

template<class T> struct WholeField;      // what other threads can't change in parts
template<class T, class C>
    requires std::is_scalar_v<T>
struct WholeField<T C::*> {
    template<auto Field> static T get(C* x) { return std::atomic_ref(x->*Field).load(std::memory_order_relaxed); }
    template<auto Field> static void set(C* x, T value) { std::atomic_ref(x->*Field).store(value, std::memory_order_relaxed); }
};
template<class T, class C> struct WholeField<Whole<T> C::*> {
    template<auto Field> static T get(C* x) { return x->*Field; }
    template<auto Field> static void set(C* x, T value) { x->*Field = value; }
};

template<auto Get, auto Set, class T> void add_contents(Members<T>& c)
{
    using Held = Contents<T, Get, Set>;
    auto name = std::string(class_nameget(c.get())->name) + " contents";
    Class<Held>(name.c_str(), sym::nobox).template raw<&Held::size>("getcontentsize");
    c.template raw<Held::get>("getcontents").template raw<Held::set>("setcontents");
}

template<auto Get, auto Set, class T>
    requires std::is_member_function_pointer_v<decltype(Get)> && std::is_member_function_pointer_v<decltype(Set)>
    && std::is_invocable_v<decltype(Set), T*, const std::remove_cvref_t<std::invoke_result_t<decltype(Get), T*>>&>
void keep_contents(Members<T>& c)
{
    add_contents<Get, Set>(c);
}
template<auto Field, class T>
    requires requires { sizeof(WholeField<decltype(Field)>); }
void keep_contents(Members<T>& c)
{
    using Access = WholeField<decltype(Field)>;
    add_contents<&Access::template get<Field>, &Access::template set<Field>>(c);
}

}
