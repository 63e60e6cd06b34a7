// Accessors of attributes in C++. kiv::Class::attribute (box.h) takes them behind the attribute's field, or in place of one when
// the value is computed:
//
//     c.attribute<&Lamp::brightness, &Lamp::set_brightness>("brightness").attribute<&Lamp::is_hot>("hot")
//
// A getter answers a number, a symbol, an object, a t_rect or t_jrgba, a range of values, or a std::optional that is empty when there is none. A
// setter takes kiv::Atoms; it refuses with `false` or a code other than 0. Either may take the t_attribute* before them. The
// functions of the interface that work on argc and argv serve, too. Which is which is read off the signature.
#pragma once

#include <kiv/attribute.h>
#include <kiv/geometry.h>

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <optional>
#include <ranges>
#include <span>
#include <type_traits>
#include <vector>

namespace kiv {

using Atoms = std::span<t_atom>;

// The attribute type that belongs to a value of type T.
template<class T> struct Field;
template<> struct Field<char> {
    static t_symbol* type() { return sym::char_; }
};
template<> struct Field<bool> : Field<char> { };
template<> struct Field<uint8_t> : Field<char> { };
template<> struct Field<int16_t> {
    static t_symbol* type() { return sym::filepath; }
};      // a path id
template<> struct Field<int32_t> {
    static t_symbol* type() { return sym::long_; }
};
template<> struct Field<float> {
    static t_symbol* type() { return sym::float32; }
};
template<> struct Field<double> {
    static t_symbol* type() { return sym::float64; }
};
template<> struct Field<t_symbol*> {
    static t_symbol* type() { return sym::symbol; }
};
template<> struct Field<t_atom> {
    static t_symbol* type() { return sym::atom; }
};
template<class T>
    requires std::is_base_of_v<t_object, T>
struct Field<T*> {
    static t_symbol* type() { return sym::object; }
};

namespace accessor {

// A rectangle and a colour are four doubles.
template<class T> constexpr bool is_record = std::is_same_v<T, t_rect> || std::is_same_v<T, t_jrgba>;

// What a getter answers: the type of each value, and how many there always are (0: it depends).
template<class T> struct Answer {
    using Element = std::conditional_t<is_record<T>, double, T>;
    static constexpr int32_t size = is_record<T> ? 4 : 1;
};
template<std::ranges::range T> struct Answer<T> {
    using Element = std::ranges::range_value_t<T>;
    static constexpr int32_t size = 0;
};
template<class T, size_t Size> struct Answer<std::array<T, Size>> {
    using Element = T;
    static constexpr int32_t size = Size;
};
template<class T> struct Answer<std::optional<T>> : Answer<T> { };

template<auto F, class T>
concept PlainGetter = std::is_invocable_r_v<int32_t, decltype(F), T*, t_attribute*, int32_t*, t_atom**>;
template<auto F, class T>
concept PlainSetter = std::is_invocable_r_v<int32_t, decltype(F), T*, t_attribute*, int32_t, t_atom*>;
template<auto F, class T>
concept Setter = std::is_invocable_v<decltype(F), T*, Atoms> || std::is_invocable_v<decltype(F), T*, t_attribute*, Atoms>;
template<auto F, class T>
concept Getter = std::is_invocable_v<decltype(F), T*> || std::is_invocable_v<decltype(F), T*, t_attribute*>;

// Calls an accessor that may, or may not, want to know the attribute.
template<auto F, class T, class... Args> decltype(auto) call(T* x, t_attribute* a, Args... args)
{
    if constexpr (std::is_invocable_v<decltype(F), T*, t_attribute*, Args...>)
        return std::invoke(F, x, a, args...);
    else
        return std::invoke(F, x, args...);
}

template<class T> void write(t_atom* a, const T& value)
{
    if constexpr (std::is_same_v<T, t_atom>)
        *a = value;
    else if constexpr (std::is_floating_point_v<T>)
        atom_setfloat(a, value);
    else if constexpr (std::is_same_v<T, t_symbol*>)
        atom_setsym(a, value);
    else if constexpr (std::is_pointer_v<T>)
        atom_setobj(a, value);
    else if constexpr (std::is_same_v<T, char>)
        atom_setlong(a, static_cast<uint8_t>(value));
    else
        atom_setlong(a, value);
}

// Fills the caller's atoms as far as they reach, or new ones that it frees.
template<class V> int32_t answer_values(const V& value, int32_t* argc, t_atom** argv)
{
    int32_t size = 1;
    if constexpr (std::ranges::range<V>)
        size = static_cast<int32_t>(std::ranges::size(value));
    if (!argc || !argv)
        return -1;
    if (*argc && *argv)
        *argc = std::min(*argc, size);
    else if (atom_alloc_array(size, argc, argv, nullptr) && size > 0)      // there is no memory of 0 atoms
        return -1;
    if constexpr (std::ranges::range<V>)
        for (int32_t i = 0; i < *argc; ++i)
            write<std::ranges::range_value_t<V>>(*argv + i, std::ranges::begin(value)[i]);
    else
        write(*argv, value);
    return 0;
}

template<class V> int32_t answer(const V& value, int32_t* argc, t_atom** argv)
{
    if constexpr (is_record<V>)
        return answer(std::bit_cast<std::array<double, 4>>(value), argc, argv);
    else
        return answer_values(value, argc, argv);
}

template<auto F, class T> int32_t get(T* x, t_attribute* a, int32_t* argc, t_atom** argv)
{
    using Result = std::remove_cvref_t<decltype(call<F>(x, a))>;
    if constexpr (requires(Result r) { r.has_value(); }) {
        auto value = call<F>(x, a);
        return value ? answer(*value, argc, argv) : -1;
    } else {
        return answer<Result>(call<F>(x, a), argc, argv);
    }
}

template<auto F, class T> int32_t set(T* x, t_attribute* a, int32_t argc, t_atom* argv)
{
    Atoms atoms(argv, static_cast<size_t>(argv ? std::max(argc, 0) : 0));
    using Result = decltype(call<F>(x, a, atoms));
    if constexpr (std::is_void_v<Result>) {
        call<F>(x, a, atoms);
        return 0;
    } else if constexpr (std::is_same_v<Result, bool>) {
        return call<F>(x, a, atoms) ? 0 : -1;
    } else {
        return static_cast<int32_t>(call<F>(x, a, atoms));
    }
}

}
}
