// The messages of the object "kiv". Each family of them is a file of functions that ends in a table:
//
//     constexpr KivMessage messages[] = {
//         for_everybody<set_slop>("setslop", DOCUMENTED),
//         on_main_thread<show_about_box>("about"),
//         for_code<kiv_lockoverdrive>("lockoverdrive"),
//     };
//     std::span<const KivMessage> scheduler_messages() { return messages; }
//
// A family of this layer has its line in the list of kiv_object.cpp; a layer above calls kiv_addmessages while it starts. The
// functions take what a message carries, as the methods of a class do (kiv/box.h), but no object:
//
//     void set_slop(double milliseconds);
//     void show_named(t_symbol* name, kiv::Optional<int32_t> path);
//     void open_document(t_symbol* selector, kiv::Atoms atoms);
//     void find_command(t_symbol* selector, kiv::Atoms atoms, t_atom* answer);
#pragma once

#include <kiv/box.h>
#include <kiv/queue.h>
#include <kiv/thread.h>

#include <array>
#include <span>
#include <utility>

#include "core/atoms/atom.h"

struct KivMessage {
    const char* selector;
    void (*add)(kiv::Members<t_object>& c, const char* selector);
    bool is_documented;      // shown where messages are listed
};

constexpr bool DOCUMENTED = true;

void kiv_addmessages(std::span<const KivMessage> messages);

// The families of messages in this layer.
std::span<const KivMessage> scheduler_messages();
std::span<const KivMessage> settings_messages();
std::span<const KivMessage> option_messages();
std::span<const KivMessage> menu_messages();
std::span<const KivMessage> preference_list_messages();
std::span<const KivMessage> window_messages();
std::span<const KivMessage> document_messages();
std::span<const KivMessage> documentation_messages();
std::span<const KivMessage> object_messages();
std::span<const KivMessage> diagnostic_messages();
std::span<const KivMessage> signedtext_messages();
std::span<const KivMessage> about_messages();

// What follows such a message in a text may be for the document that is opened, or follow from what was changed in it. From any thread.
bool opens_or_changes_document(t_symbol* receiver, std::span<const t_atom> message);

// Answers whoever is found under a name; nobody hears it when nothing there takes the message. Numbers go out as "int" and
// "float", a text as a message without arguments.
void kiv_sendreply(t_symbol* receiver, t_symbol* selector, std::span<t_atom> atoms);
void kiv_sendreply(t_symbol* receiver, int32_t value);
void kiv_sendreply(t_symbol* receiver, double value);

// ---- how a table's lines are made --------------------------------------------------------------------------------------

template<auto Function, class Type = decltype(Function)> struct KivHandler;

template<auto Function, class R, class... Args> struct KivHandler<Function, R (*)(Args...)> {
    template<class T> using Raw = typename kiv::Argument<T>::Raw;

    static void call(t_object*, Args... args) { Function(args...); }
    static void call_on_main_thread(t_object* x, Args... args)
    {
        if (systhread_ismainthread())
            return call(x, args...);
        std::array<t_atom, sizeof...(Args)> atoms { as_atom<Raw<Args>>(args)... };
        defer_low(x, call_later, nullptr, int32_t(atoms.size()), atoms.data());
    }
    static void call_later(void*, t_symbol*, int32_t, t_atom* atoms)
    {
        [atoms]<size_t... I>(std::index_sequence<I...>) { Function(Args { atom_as<Raw<Args>>(atoms[I]) }...); }(
            std::index_sequence_for<Args...> {});
    }
};

template<auto Function, class R> struct KivHandler<Function, R (*)(t_symbol*, kiv::Atoms)> {
    static void call(t_object*, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        Function(selector, kiv::Atoms(argv, size_t(argc)));
    }
    static void call_on_main_thread(t_object* x, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        if (systhread_ismainthread())
            return call(x, selector, argc, argv);
        defer_low(x, call_later, selector, argc, argv);
    }
    static void call_later(void*, t_symbol* selector, int32_t argc, t_atom* argv) { call(nullptr, selector, argc, argv); }
};

// A message that has to be handed to the main thread answers 0.
template<auto Function, class R> struct KivHandler<Function, R (*)(t_symbol*, kiv::Atoms, t_atom*)> {
    static void call(t_object*, t_symbol* selector, int32_t argc, t_atom* argv, t_atom* answer)
    {
        *answer = as_atom(0);
        Function(selector, kiv::Atoms(argv, size_t(argc)), answer);
    }
    static void call_on_main_thread(t_object* x, t_symbol* selector, int32_t argc, t_atom* argv, t_atom* answer)
    {
        if (systhread_ismainthread())
            return call(x, selector, argc, argv, answer);
        *answer = as_atom(0);
        defer_low(x, call_later, selector, argc, argv);
    }
    static void call_later(void*, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        t_atom unread;
        call(nullptr, selector, argc, argv, &unread);
    }
};

// The function runs on the thread that sends the message.
template<auto Function> constexpr KivMessage for_everybody(const char* selector, bool is_documented = false)
{
    auto add = [](kiv::Members<t_object>& c, const char* selector) { c.on<KivHandler<Function>::call>(selector); };
    return { selector, add, is_documented };
}

// For what touches windows, menus or patchers. Messages from other threads keep their order.
template<auto Function> constexpr KivMessage on_main_thread(const char* selector, bool is_documented = false)
{
    auto add = [](kiv::Members<t_object>& c, const char* selector) { c.on<KivHandler<Function>::call_on_main_thread>(selector); };
    return { selector, add, is_documented };
}

// A message with untyped arguments, which only code can send; the sender gets the function's result.
template<auto Function, class Type = decltype(Function)> struct KivCodeHandler;
template<auto Function, class R, class... Args> struct KivCodeHandler<Function, R (*)(Args...)> {
    static R call(t_object*, Args... args) { return Function(args...); }
};
template<auto Function> constexpr KivMessage for_code(const char* selector)
{
    auto add = [](kiv::Members<t_object>& c, const char* selector) { c.raw<KivCodeHandler<Function>::call>(selector); };
    return { selector, add, false };
}
// The same for a declared message of that name (kiv/message.h).
template<auto Function, auto& Message> constexpr KivMessage for_code(const char* selector)
{
    auto add = [](kiv::Members<t_object>& c, const char*) { c.on<KivCodeHandler<Function>::call>(Message); };
    return { selector, add, false };
}
