// For authors in C++ (box.h): messages that arrive on any thread and are answered on the main one.
//
//     kiv::Class<Reader>("reader")
//         .on<kiv::on_main_thread<&Reader::read>>("read")       // void read(t_symbol*, kiv::Atoms)
//         .on<kiv::on_main_thread<&Reader::skip>>("skip");      // void skip(int32_t count, kiv::Optional<t_symbol*> file)
//
// They are answered in the order in which a thread sends them. All other messages are answered at once, unless they follow one that
// changes what they find, such as "read": kiv::in_order in the place of kiv::on_main_thread lets them wait behind it.
#pragma once

#include <kiv/box.h>
#include <kiv/queue.h>

#include <algorithm>
#include <functional>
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

template<auto Method, auto Defer, class Type = decltype(Method)> struct DeferredMessage;
template<auto Method, auto Defer, class T> struct DeferredMessage<Method, Defer, void (T::*)(t_symbol*, Atoms)> {
    static void send(t_object* x, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        Defer(x, gimme_method<Method>, selector, argc, argv);
    }
};
template<auto Method, auto Defer, class T, class... Args> struct DeferredArguments {
    static void send(t_object* x, Args... args)
    {
        Word atoms[] { Word(static_cast<typename Argument<Args>::Raw>(args))..., Word() };
        Defer(x, receive, nullptr, sizeof...(Args), atoms);
    }

private:
    static void receive(void* x, t_symbol*, int32_t, t_atom* atoms) { call(x, atoms, std::index_sequence_for<Args...>()); }
    template<size_t... index> static void call(void* x, const t_atom* atoms, std::index_sequence<index...>)
    {
        std::invoke(
            Method, static_cast<T*>(static_cast<t_object*>(x)), Args { value<typename Argument<Args>::Raw>(atoms + index) }...);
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
template<auto Method, auto Defer, class T, class... Args> struct DeferredMessage<Method, Defer, void (T::*)(Args...)>
    : DeferredArguments<Method, Defer, T, Args...> { };

// Functions that take the object first.
template<auto Function, auto Defer, class T, class... Args> struct DeferredMessage<Function, Defer, void (*)(T*, Args...)>
    : DeferredArguments<Function, Defer, T, Args...> { };
template<auto Function, auto Defer, class T> struct DeferredMessage<Function, Defer, void (*)(T*, t_symbol*, int32_t, t_atom*)> {
    static void send(t_object* x, t_symbol* selector, int32_t argc, t_atom* argv) { Defer(x, receive, selector, argc, argv); }

private:
    static void receive(void* x, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        Function(static_cast<T*>(static_cast<t_object*>(x)), selector, argc, argv);
    }
};

// Calls the method at once on the main thread, and from any other thread later.
template<auto Method> inline constexpr auto on_main_thread = DeferredMessage<Method, defer>::send;

// As on_main_thread, for a message that changes what the object holds: what other threads send it meanwhile comes behind (defer_inorder).
template<auto Method> inline constexpr auto in_order = DeferredMessage<Method, defer_inorder>::send;

inline bool names_file(int32_t argc, const t_atom* argv)
{
    return std::any_of(argv, argv + argc, [](auto& a) { return a.type == ATOM_SYMBOL && a.s && *a.s->name; });
}

// As defer, for a message that asks the user for the file that it doesn't name. Such questions come one after another (defer_question).
inline t_defer_element* defer_asking_for_file(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, t_atom* argv)
{
    return (names_file(argc, argv) ? defer : defer_question)(x, function, selector, argc, argv);
}

// The same as defer_inorder. No message waits for the answer to a question.
inline t_defer_element* defer_reading_file(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, t_atom* argv)
{
    return (names_file(argc, argv) ? defer_inorder : defer_question)(x, function, selector, argc, argv);
}

// As on_main_thread and in_order, for such a message:
//
//     .on<kiv::reads_file<&Notes::read>>("read")
//     .on<kiv::asks_for_file<&Notes::write>>("write")
template<auto Method> inline constexpr auto asks_for_file = DeferredMessage<Method, defer_asking_for_file>::send;
template<auto Method> inline constexpr auto reads_file = DeferredMessage<Method, defer_reading_file>::send;

// Lets a message declare its arguments, which the function gets as atoms, without a selector:
//
//     .on<kiv::with_atoms<kiv::on_main_thread<&Reader::seek>, double, kiv::Optional<double>>>("seek")
template<auto Function, class... Args> void with_atoms(t_object* x, Args... args)
{
    Word atoms[] { Word(args)..., Word() };
    Function(x, nullptr, sizeof...(Args), atoms);
}

}
