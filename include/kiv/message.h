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
// is a message with bare words like any other, so a class may also give it a method by its name alone, as C plug-ins do.
#pragma once

#include <kiv/object.h>

namespace kiv {

// What a method is given while its parameters are checked. A void* is the receiver's own: a pointer of any type, or a number.
template<class T> struct Given {
    template<class U>
        requires(std::is_same_v<T, U> || (std::is_pointer_v<U> && std::is_convertible_v<T, U>)
            || (std::is_same_v<T, void*> && (std::is_pointer_v<U> || std::is_same_v<U, t_word>)))
    operator U() const;
};

// A method without a result answers 0 to whoever wants one.
template<class Answer, class Method, class... Arguments> constexpr bool can_answer()
{
    if constexpr (std::is_invocable_v<Method, Arguments...>) {
        using Result = std::invoke_result_t<Method, Arguments...>;
        return std::is_void_v<Result> || std::is_void_v<Answer> || std::is_convertible_v<Result, Answer>;
    }
    return false;
}

template<class Signature> class Message;
template<class Answer, class... Args> class Message<Answer(Args...)> {
public:
    explicit constexpr Message(t_symbol* const& name)
        : m_name(&name)
    {
    }
    Message(t_symbol* const&&) = delete;      // the symbol is read where it stands: in sym, or in a field of the sender

    // A message that receivers name themselves is declared without a name, and reaches nobody until it is `named`.
    constexpr Message() = default;
    Message named(t_symbol* const& name) const { return Message(name); }

    Answer operator()(void* x, Args... args) const
    {
        auto target = object_method_target(x, *m_name);
        t_word word = target.function ? call(target.function, target.object, widen(args)...) : 0;
        if constexpr (std::is_pointer_v<Answer>)
            return reinterpret_cast<Answer>(word);
        else if constexpr (std::is_same_v<Answer, bool>)
            return static_cast<int32_t>(word) != 0;
        else
            return static_cast<Answer>(word);
    }

    // For a sender that does something else where there is no answer.
    bool is_answered_by(void* x) const
    {
        auto function = object_method_target(x, *m_name).function;
        return function && function != reinterpret_cast<t_method>(method_false);
    }

    // Whether it can be given a method of T, or a function that takes T first or nothing at all.
    template<class T, auto Method> static constexpr bool fits =
        can_answer<Answer, decltype(Method), T*, Given<Args>...>() || can_answer<Answer, decltype(Method)>();

    const char* name() const { return (*m_name)->name; }

private:
    t_symbol* const* m_name = &sym::empty;
};

}
