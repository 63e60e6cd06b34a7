// Messages between objects that the compiler checks on both sides. Each is declared once, with what it carries and answers, in a
// namespace that tells who receives it:
//
//     namespace to_client {
//     inline constexpr kiv::Message<void(t_symbol* column, void* row, char* text, int32_t size)> getcelltext { sym::getcelltext };
//     }
//
// A class gives it a method, and a sender calls it with the receiver in front:
//
//     kiv::Class<List>("list").on<&List::get_text>(to_client::getcelltext);
//     to_client::getcelltext(client, column, row, text, size);
//
// The sender needn't look who is there: null, a freed object and one without such a method answer 0, false or null. On the way it
// is a message with bare words like any other, so a class may also give it a method by its name alone: Members::raw, or ATOM_CANT in C.
// Methods that users' messages call are never meant, nor attributes: a stranger's box may have some of the same name.
#pragma once

#include <kiv/object.h>
#include <kiv/thrown.h>

#include <functional>
#include <type_traits>
#include <utility>

namespace kiv {

// How a value travels, and back. What a method in C answers for a bool may be wider than that, and narrower than a word.
template<class T> using Widened = decltype(widen(std::declval<T>()));
template<class T> T narrow(Widened<T> value)
{
    if constexpr (std::is_same_v<T, bool>)
        return static_cast<int32_t>(value) != 0;
    else if constexpr (std::is_pointer_v<T>)
        return reinterpret_cast<T>(value);
    else
        return static_cast<T>(value);
}

template<class Signature> class Message;
template<class Answer, class... Args> class Message<Answer(Args...)> {
    static_assert(std::is_void_v<Answer> || std::is_integral_v<Answer> || std::is_pointer_v<Answer>,
        "a message answers nothing, a bool, a whole number or a pointer");
    static_assert((... && (std::is_trivially_copyable_v<Args> && !std::is_reference_v<Args>)),
        "a message carries numbers, pointers and small structs");

public:
    explicit constexpr Message(t_symbol* const& name)
        : m_name(&name)
    {
    }
    Message(t_symbol* const&&) = delete;      // the symbol is read where it stands: in sym, or in a field of the sender

    Answer operator()(void* x, Args... args) const noexcept
    {
        auto target = object_method_target_raw(x, *m_name);
        if (!target.function)
            return Answer();
        t_word answer = call_watched([&] { return object_classname(target.object); },
            [&] { return call(target.function, target.object, widen(args)...); });
        if constexpr (!std::is_void_v<Answer>)
            return narrow<Answer>(answer);
    }

    // For a sender that does something else where there is no answer.
    bool is_answered_by(void* x) const noexcept
    {
        auto function = object_method_target_raw(x, *m_name).function;
        return function && function != reinterpret_cast<t_method>(method_false);
    }

    const char* name() const { return (*m_name)->name; }

private:
    t_symbol* const* m_name;
};

// A message that receivers name themselves, such as a data view's clients for each column. Senders learn the name while they run:
// to_client::cellclue.named(column->cellcluemsg)(client, …), and a class tells it: on<&List::get_clue>(to_client::cellclue, "clue").
template<class Signature> class UnnamedMessage {
public:
    constexpr Message<Signature> named(t_symbol* const& name) const { return Message<Signature>(name); }
    Message<Signature> named(t_symbol* const&&) const = delete;      // as above
};

// An argument as a method is given it. It is of the declared type, or a pointer to which that converts. A void* is the receiver's own: a
// pointer of any type, or a number.
template<class T> struct Given {
    template<class U> static constexpr bool is_own =
        std::is_same_v<T, void*> && (std::is_pointer_v<U> || std::is_same_v<U, t_word>);

    template<class U>
        requires(std::is_same_v<T, U> || is_own<U> || (std::is_pointer_v<U> && std::is_convertible_v<T, U>))
    operator U() const
    {
        if constexpr (std::is_convertible_v<T, U>)
            return value;
        else
            return reinterpret_cast<U>(value);
    }
    T value;
};

// A method of T, or a function that takes T first, as it answers a declared message.
template<class T, auto Method, class Signature> struct Answering;
template<class T, auto Method, class Answer, class... Args> struct Answering<T, Method, Answer(Args...)> {
    static constexpr bool takes_the_same = std::is_invocable_v<decltype(Method), T*, Given<Args>...>;

    static constexpr bool answers_the_same()
    {
        if constexpr (takes_the_same) {
            using Result = std::invoke_result_t<decltype(Method), T*, Given<Args>...>;
            return std::is_same_v<Result, Answer>
                || (std::is_pointer_v<Result> && std::is_pointer_v<Answer> && std::is_convertible_v<Result, Answer>);
        }
        return false;
    }

    static t_word call(t_object* x, Widened<Args>... args)
    {
        auto run = [&] { return std::invoke(Method, static_cast<T*>(x), Given<Args> { narrow<Args>(args) }...); };
        if constexpr (!std::is_void_v<Answer>)
            return widen<Answer>(run());
        run();
        return 0;
    }
};

}
