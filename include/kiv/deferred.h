// For authors in C++ (box.h): messages that arrive on any thread and are answered on the main one.
//
//     kiv::Class<Reader>("reader").on<kiv::on_main_thread<&Reader::read>>("read")      // void read(t_symbol*, kiv::Atoms)
#pragma once

#include <kiv/box.h>
#include <kiv/queue.h>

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

// Calls the method at once on the main thread, and from any other thread later.
template<auto Method> void on_main_thread(t_object* x, t_symbol* selector, int32_t argc, t_atom* argv)
{
    defer(x, gimme_method<Method>, selector, argc, argv);
}

// Lets a message declare its arguments, which the function gets as atoms, without a selector:
//
//     .on<kiv::with_atoms<kiv::on_main_thread<&Reader::seek>, double, kiv::Optional<double>>>("seek")
template<auto Function, class... Args> void with_atoms(t_object* x, Args... args)
{
    struct Word : t_atom {
        Word() = default;
        Word(int32_t value) { atom_setlong(this, value); }
        Word(double value) { atom_setfloat(this, value); }
        Word(t_symbol* value) { atom_setsym(this, value); }
    };
    Word atoms[] { Word(args)..., Word() };
    Function(x, nullptr, sizeof...(Args), atoms);
}

}
