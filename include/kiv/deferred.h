// For authors in C++ (box.h): messages that arrive on any thread and are answered on the main one.
//
//     kiv::Class<Reader>("reader")
//         .on<kiv::on_main_thread<&Reader::read>>("read")       // void read(t_symbol*, kiv::Atoms)
//         .on<kiv::on_main_thread<&Reader::skip>>("skip");      // void skip(int32_t count, kiv::Optional<t_symbol*> file)
//
// They are answered in the order in which a thread sends them.
#pragma once

#include <kiv/box.h>
#include <kiv/queue.h>

#include <utility>

namespace kiv {

// A method with a selector and atoms as the plain function that defer and its family take.
template<auto Method> struct GimmeCallback;
template<class T, void (T::*Method)(t_symbol*, Atoms)> struct GimmeCallback<Method> {
    static void call(void* x, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        (static_cast<T*>(static_cast<t_object*>(x))->*Method)(selector, Atoms(argv, static_cast<size_t>(argc)));
    }
};
template<auto Method> inline constexpr t_gimme_function gimme_method = GimmeCallback<Method>::call;

// An argument of a message as an atom.
struct Word : t_atom {
    Word() = default;
    Word(int32_t value) { atom_setlong(this, value); }
    Word(double value) { atom_setfloat(this, value); }
    Word(t_symbol* value) { atom_setsym(this, value); }
};

template<auto Method, class Type = decltype(Method)> struct DeferredMessage;
template<auto Method, class T> struct DeferredMessage<Method, void (T::*)(t_symbol*, Atoms)> {
    static void send(t_object* x, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        defer(x, gimme_method<Method>, selector, argc, argv);
    }
};
template<auto Method, class T, class... Args> struct DeferredMessage<Method, void (T::*)(Args...)> {
    static void send(t_object* x, Args... args)
    {
        Word atoms[] { Word(static_cast<typename Argument<Args>::Raw>(args))..., Word() };
        defer(x, receive, nullptr, sizeof...(Args), atoms);
    }

private:
    static void receive(void* x, t_symbol*, int32_t, t_atom* atoms) { call(x, atoms, std::index_sequence_for<Args...>()); }
    template<size_t... index> static void call(void* x, const t_atom* atoms, std::index_sequence<index...>)
    {
        (static_cast<T*>(static_cast<t_object*>(x))->*Method)(Args { value<typename Argument<Args>::Raw>(atoms + index) }...);
    }
    template<class Raw> static Raw value(const t_atom* a)
    {
        if constexpr (std::is_same_v<Raw, t_symbol*>)
            return atom_getsym(a);
        else if constexpr (std::is_same_v<Raw, double>)
            return atom_getfloat(a);
        else
            return atom_getlong(a);
    }
};

// Calls the method at once on the main thread, and from any other thread later.
template<auto Method> inline constexpr auto on_main_thread = DeferredMessage<Method>::send;

// Lets a message declare its arguments, which the function gets as atoms, without a selector:
//
//     .on<kiv::with_atoms<kiv::on_main_thread<&Reader::seek>, double, kiv::Optional<double>>>("seek")
template<auto Function, class... Args> void with_atoms(t_object* x, Args... args)
{
    Word atoms[] { Word(args)..., Word() };
    Function(x, nullptr, sizeof...(Args), atoms);
}

}
