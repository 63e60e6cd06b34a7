// For authors in C++ (box.h): what an object holds and no document keeps, such as recorded notes or a sound. Undo brings it back with
// the box, when the class says so with one line where it is set up:
//
//     kiv::keep_contents<&Recorder::m_notes>(c);                        // a field
//     kiv::keep_contents<&Recorder::notes, &Recorder::set_notes>(c);    // a method that answers the value, and one that takes it
//
// The history has a copy of the value while it can bring the box back. So what is large stands in a std::shared_ptr, and is shared;
// when that has a method `size_t bytes()`, the oldest go before they fill the memory. The value comes back on the main thread, after
// all attributes and before the cords, and nothing is sent.
//
// In C these are two messages: "getcontents" answers an object that its caller frees, or null, and "setcontents" borrows one.
#pragma once

#include <kiv/box.h>

#include <functional>
#include <string>

namespace kiv {

template<class T, auto Get, auto Set> struct Contents : Object {
    explicit Contents(T* x)
        : value(std::invoke(Get, x))
    {
    }
    static t_object* get(t_object* x) { return make<Contents>(static_cast<T*>(x)); }
    static void set(t_object* x, t_object* contents)
    {
        if (object_class(contents) != class_of<Contents>)
            return;
        auto& value = static_cast<Contents*>(contents)->value;
        if constexpr (std::is_member_object_pointer_v<decltype(Set)>)
            std::invoke(Set, static_cast<T*>(x)) = value;
        else
            std::invoke(Set, static_cast<T*>(x), value);
    }
    int64_t size()
    {
        if constexpr (requires { value->bytes(); })
            return int64_t(value->bytes());
        return 0;
    }

    std::decay_t<std::invoke_result_t<decltype(Get), T*>> value;
};

template<auto Get, auto Set = Get, class T> void keep_contents(Members<T>& c)
{
    using Held = Contents<T, Get, Set>;
    auto name = std::string(class_nameget(c.get())->name) + " contents";
    Class<Held>(name.c_str(), sym::nobox).template raw<&Held::size>("getcontentsize");
    c.template raw<Held::get>("getcontents").template raw<Held::set>("setcontents");
}

}
