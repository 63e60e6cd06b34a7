// The layer for authors in C++: a class of objects is a C++ class whose methods are its messages. It must not have virtual
// functions. What an object holds comes back with Undo when its class says so (kiv/contents.h). A whole example:
//
//     class Counter : public kiv::Object {
//     public:
//         static Counter* create(kiv::Optional<int32_t> start) { return kiv::make<Counter>(start); }
//         static void set_up() { kiv::Class<Counter>("counter").on<&Counter::bang>("bang").on<&Counter::set>("int"); }
//         explicit Counter(int32_t start) : m_count(start), m_out(outlet_new(this, "int")) { }
//
//     private:
//         void bang() { outlet_int(m_out, m_count++); }
//         void set(int32_t count) { m_count = count; }
//
//         int32_t m_count;
//         t_outlet* m_out;
//     };
//
// set_up is called once: by a plug-in's main, or by the program while it starts. create may refuse by answering null. A box
// that is freed while it answers a message stays readable until that is over; its destructor runs later, on any thread, and
// only gives back memory. What others can see of it ends in a public method `void closed()`, called at once. Its members
// kiv::Clock (kiv/clock.h) and kiv::QueueElement (kiv/queue.h) call it later, and never once it was freed.
//
// Attributes that are typed into a box, as in "pulse @interval 200", are set by a create that takes all that was typed (include
// kiv/attrargs.h; examples/plugin/pulse.cpp is the whole box):
//
//     static Pulse* create(kiv::Atoms typed)
//     {
//         auto* x = kiv::make<Pulse>();
//         if (x)
//             attr_args_process(x, static_cast<int32_t>(typed.size()), typed.data());
//         return x;
//     }
//
// The first attr_args_offset(size, data) atoms are the arguments before the first "@". Where create has typed parameters, as
// Counter's has, an attribute only brings a complaint about the arguments.
//
// Methods, constructors and destructors must not throw: an exception that leaves one ends the whole program. Its last line names the
// class and what was thrown, and tells where the crash report lies. Catch what a library throws where you call it, and tell users with
// object_error (kiv/post.h).
//
// An object that makes or deletes an inlet or outlet while it lives tells its box before and after, so that the cords follow and
// no message comes in between:
//
//     t_object* box = nullptr;
//     object_obex_lookup(this, gensym("#B"), &box);
//     object_method(box, gensym("dynlet_begin"));
//     outlet_append(this, nullptr, nullptr);      // at the right; outlet_delete(outlet_nth(this, 0)) takes the first away
//     object_method(box, gensym("dynlet_end"));
#pragma once

#include <kiv/accessor.h>
#include <kiv/geometry.h>
#include <kiv/message.h>
#include <kiv/outlet.h>

#include <new>
#include <type_traits>

namespace kiv {

// What users and documents learn of an attribute; a field that is left out is not set. Labels, categories and choices are
// translated. Values are written as one types them: "0.5 0.5 0.5 1."
struct About {
    const char* label = nullptr;
    const char* category = nullptr;
    const char* style = nullptr;        // how it is edited: "onoff", "rgba", "enumindex" ...
    const char* choices = nullptr;      // for the styles "enum" and "enumindex"
    const char* default_value = nullptr;
    const char* user_default = nullptr;      // a default that the user may replace with another
    const char* marks = nullptr;             // words such as "save" (with the box), "basic", "paint" and "invisible"
};

}

KIV_BEGIN
// Used by kiv::Class: `closed` (or null) is called when an object is freed, `destroy` when nobody can be using it any more.
void class_setdestructor(t_class* c, void (*closed)(void* x), void (*destroy)(void* x)) noexcept;
// Used by kiv::Class: the function that outlets call for "bang", "int", "float" or "list" in place of the method. Outlets read
// no result, so a method that ends with a send leaves nothing on the stack, and long chains of boxes stay quick.
void class_setoutletmethod(t_class* c, t_method function, const char* selector) noexcept;
void class_attr_describe(t_class* c, const char* attribute, const kiv::About& about) noexcept;
KIV_END

namespace kiv {

// An argument that a message may leave out; it is 0 or the empty symbol then.
template<class T> struct Optional {
    T value;
    operator T() const { return value; }
};

// How a parameter of type T is declared to the class, and how it is passed.
template<class T> struct Argument;
template<> struct Argument<int32_t> {
    using Raw = int32_t;
    static constexpr int type = ATOM_LONG;
};
template<> struct Argument<double> {
    using Raw = double;
    static constexpr int type = ATOM_FLOAT;
};
template<> struct Argument<t_symbol*> {
    using Raw = t_symbol*;
    static constexpr int type = ATOM_SYMBOL;
};
template<> struct Argument<t_object*> {
    using Raw = t_object*;
    static constexpr int type = ATOM_OBJECT;
};
template<class T>
    requires requires { Argument<T>::type; }
struct Argument<Optional<T>> {
    using Raw = T;
    static constexpr int type = Argument<T>::type + 4;
};
template<class T> constexpr bool is_declarable = requires { Argument<T>::type; };

// The header is written before the constructor runs, so a constructor can make inlets and outlets; they belong to the
// header and go with it.
struct Object : t_object {
    Object() { }
    Object(const Object&) { }      // a copy has a header of its own
    static void* operator new(size_t) = delete;
};

template<class T> inline t_class* class_of = nullptr;

// Makes an object of class T. Fields without an initialiser are 0.
template<class T, class... Args> T* make(Args... args)
{
    void* memory = object_alloc(class_of<T>);
    if (!memory)
        return nullptr;
    if constexpr (sizeof...(Args) == 0)
        return ::new (memory) T;      // not T(), which would clear the header first
    else
        return ::new (memory) T(args...);
}

// Gives a class its messages and attributes. The class may be one that exists already: kiv::Members<t_jbox>(c).on<…>(…)
template<class T> class Members {
public:
    explicit Members(t_class* c)
        : m_class(c)
    {
    }

    // The declared types are read off the method's own signature, or named after the method where one method serves
    // several messages: on<&Accum::add, int32_t>("in1"). A function of the interface that takes the object first serves
    // as it is: on<outlet_int>("int").
    template<auto Method, class... Declared> Members& on(const char* selector)
    {
        add<Method>(selector, Method, Types<Declared...> {});
        return *this;
    }

    // A declared message, which only code sends (kiv/message.h). method_true and method_false answer any.
    template<auto Method, class Signature> Members& on(const Message<Signature>& message)
    {
        return add_declared<Method, Signature>(message.name());
    }
    template<auto Method, class Signature> Members& on(const UnnamedMessage<Signature>&, const char* name)
    {
        return add_declared<Method, Signature>(name);
    }

    // A message that only code sends, with bare words, floats and small structs as they are.
    template<auto Method> Members& raw(const char* selector)
    {
        add_raw<Method>(selector, Method);
        return *this;
    }
    template<class R, class... Args>
    [[deprecated("raw<function>(selector) also answers 0 where the function has no result")]] Members& raw(
        const char* selector, R (*function)(Args...))
    {
        class_addmethod(m_class, reinterpret_cast<t_method>(function), selector, ATOM_CANT, 0);
        return *this;
    }

    // A value that is read and set by name: a field, an accessor in its place, or both (accessor.h). An array is always full, unless
    // a field counts what it holds. A computed value without a setter is read-only.
    template<auto Member, auto... Accessors>
        requires std::is_member_object_pointer_v<decltype(Member)>
    Members& attribute(const char* name, int32_t flags = 0)
    {
        return add_field<Member>(name, flags, getter<Accessors...>(), setter<Accessors...>());
    }
    template<auto... Accessors>
        requires(sizeof...(Accessors) > 0 && (... && !std::is_member_object_pointer_v<decltype(Accessors)>))
    Members& attribute(const char* name, int32_t flags = 0, t_symbol* type = type_of<Accessors...>())
    {
        t_method get = getter<Accessors...>(), set = setter<Accessors...>();
        if (!set) {
            flags |= ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
            set = reinterpret_cast<t_method>(method_false);
        }
        if constexpr (constexpr int32_t size = size_of<Accessors...>(); size > 1)
            class_addattr(m_class, attr_offset_array_new(name, type, size, flags, get, set, 0, 0));
        else
            class_addattr(m_class, attribute_new(name, type, flags, get, set));
        m_attribute = name;
        return *this;
    }
    template<auto Member> [[deprecated("attribute<&Lamp::on, set_on>(name) checks the accessors")]] Members& attribute(
        const char* name, int32_t flags, t_method getter, t_method setter = nullptr)
    {
        return add_field<Member>(name, flags, getter, setter);
    }
    template<auto Member, auto Count> Members& counted_attribute(const char* name, int32_t flags = 0)
    {
        using Value = std::remove_reference_t<decltype(std::declval<T&>().*Member)>;
        class_addattr(m_class,
            attr_offset_array_new(name, Field<std::remove_extent_t<Value>>::type(), std::extent_v<Value>, flags, nullptr, nullptr,
                offset(Count), offset(Member)));
        m_attribute = name;
        return *this;
    }

    // Describes the attribute declared last, or another one that the class has:
    // attribute<&Lamp::on>("on").about({ .label = "Light", .style = "onoff", .marks = "basic save" })
    Members& about(const About& about) { return this->about(m_attribute, about); }
    Members& about(const char* attribute, const About& about)
    {
        class_attr_describe(m_class, attribute, about);
        return *this;
    }

    t_class* get() const { return m_class; }

protected:
    static T* self(void* x) { return static_cast<T*>(static_cast<t_object*>(x)); }

private:
    template<class...> struct Types { };

    template<class Member> static int32_t offset(Member member)
    {
        alignas(T) static char place[sizeof(T)];
        return static_cast<int32_t>(reinterpret_cast<char*>(&(reinterpret_cast<T*>(place)->*member)) - place);
    }

    template<auto Member> Members& add_field(const char* name, int32_t flags, t_method getter, t_method setter)
    {
        using Value = std::remove_reference_t<decltype(std::declval<T&>().*Member)>;
        constexpr bool is_record = accessor::is_record<Value>;
        using Element = std::conditional_t<is_record, double, std::remove_extent_t<Value>>;
        constexpr int32_t size = is_record ? 4 : std::extent_v<Value>;
        constexpr bool has_type = requires { Field<Element>::type(); };
        static_assert(has_type,
            "an attribute's field is a bool, char, int32_t, float, double, t_symbol* or t_object*, or an array of them; any "
            "other "
            "needs a getter and a setter in its place (see accessor.h)");
        if constexpr (has_type && size > 0)
            class_addattr(
                m_class, attr_offset_array_new(name, Field<Element>::type(), size, flags, getter, setter, 0, offset(Member)));
        else if constexpr (has_type)
            class_addattr(m_class, attr_offset_new(name, Field<Element>::type(), flags, getter, setter, offset(Member)));
        m_attribute = name;
        return *this;
    }

    template<auto F> static constexpr bool is_setter = accessor::PlainSetter<F, T> || accessor::Setter<F, T>;
    template<auto F> static constexpr bool is_getter = accessor::PlainGetter<F, T> || (!is_setter<F> && accessor::Getter<F, T>);

    template<auto... Accessors> static t_method getter()
    {
        t_method found = nullptr;
        (add_getter<Accessors>(found), ...);
        return found;
    }
    template<auto... Accessors> static t_method setter()
    {
        t_method found = nullptr;
        (add_setter<Accessors>(found), ...);
        return found;
    }
    template<auto F> static void add_getter(t_method& found)
    {
        static_assert(is_getter<F> || is_setter<F>, "this is no accessor of the class (see accessor.h)");
        if constexpr (is_getter<F>)
            found = reinterpret_cast<t_method>(+[](void* x, t_attribute* a, int32_t* argc, t_atom** argv) -> int32_t {
                if constexpr (accessor::PlainGetter<F, T>)
                    return std::invoke(F, self(x), a, argc, argv);
                else
                    return accessor::get<F>(self(x), a, argc, argv);
            });
    }
    template<auto F> static void add_setter(t_method& found)
    {
        if constexpr (is_setter<F>)
            found = reinterpret_cast<t_method>(+[](void* x, t_attribute* a, int32_t argc, t_atom* argv) -> int32_t {
                if constexpr (accessor::PlainSetter<F, T>)
                    return std::invoke(F, self(x), a, argc, argv);
                else
                    return accessor::set<F>(self(x), a, argc, argv);
            });
    }
    // The type and the number of what the getter answers; any atoms where that can't be seen.
    template<auto F> static constexpr bool tells_type = is_getter<F> && !accessor::PlainGetter<F, T>;
    template<auto F> using AnswerOf =
        accessor::Answer<std::remove_cvref_t<decltype(accessor::call<F>(std::declval<T*>(), std::declval<t_attribute*>()))>>;
    template<auto F, auto... More> static t_symbol* type_of()
    {
        if constexpr (tells_type<F>)
            return Field<typename AnswerOf<F>::Element>::type();
        else if constexpr (sizeof...(More) > 0)
            return type_of<More...>();
        else
            return sym::atom;
    }
    template<auto F, auto... More> static constexpr int32_t size_of()
    {
        if constexpr (tells_type<F>)
            return AnswerOf<F>::size;
        else if constexpr (sizeof...(More) > 0)
            return size_of<More...>();
        else
            return 0;
    }

    template<auto Function, class R, class X, class... Args, class... Declared>
    void add(const char* selector, R (*function)(X*, Args...), Types<Declared...>)
    {
        auto answering = answering_method<Function>(function);
        using Given = Types<Args...>;
        if constexpr (std::is_same_v<Given, Types<t_symbol*, int32_t, t_atom*>>
            || std::is_same_v<Given, Types<t_symbol*, int32_t, const t_atom*>>)
            class_addmethod(m_class, answering, selector, ATOM_GIMME, 0);
        else if constexpr (std::is_same_v<Given, Types<t_symbol*, int32_t, t_atom*, t_atom*>>)
            class_addmethod(m_class, answering, selector, ATOM_GIMMEBACK, 0);
        else if constexpr (sizeof...(Declared) == 0)
            declare<Args...>(answering, selector);
        else
            declare<Declared...>(answering, selector);
        if constexpr (std::is_void_v<R>)
            class_setoutletmethod(m_class, reinterpret_cast<t_method>(function), selector);
    }

    template<class... Declared> void declare(t_method function, const char* selector)
    {
        static_assert((... && is_declarable<Declared>),
            "a message brings int32_t, double, t_symbol* and t_object*, each of them also as kiv::Optional<...>; a method that "
            "takes "
            "(t_symbol*, kiv::Atoms) gets whatever was sent");
        if constexpr ((... && is_declarable<Declared>))
            class_addmethod(m_class, function, selector, Argument<Declared>::type..., 0);
    }

    template<auto Method, class R, class C> void add(const char* selector, R (C::*)(t_symbol*, Atoms), Types<>)
    {
        auto call = +[](t_object* x, t_symbol* s, int32_t count, t_atom* atoms) -> t_word {
            return result([&] { return (self(x)->*Method)(s, Atoms(atoms, static_cast<size_t>(count))); });
        };
        class_addmethod(m_class, reinterpret_cast<t_method>(call), selector, ATOM_GIMME, 0);
        auto silent = +[](t_object* x, t_symbol* s, int32_t count, t_atom* atoms) {
            (self(x)->*Method)(s, Atoms(atoms, static_cast<size_t>(count)));
        };
        class_setoutletmethod(m_class, reinterpret_cast<t_method>(silent), selector);
    }
    template<auto Method, class R, class C> void add(const char* selector, R (C::*)(t_symbol*, Atoms, t_atom*), Types<>)
    {
        auto call = +[](t_object* x, t_symbol* s, int32_t count, t_atom* atoms, t_atom* answer) -> t_word {
            return result([&] { return (self(x)->*Method)(s, Atoms(atoms, static_cast<size_t>(count)), answer); });
        };
        class_addmethod(m_class, reinterpret_cast<t_method>(call), selector, ATOM_GIMMEBACK, 0);
    }
    template<auto Method, class R, class C, class... Args, class... Declared>
    void add(const char* selector, R (C::*)(Args...), Types<Declared...>)
    {
        if constexpr (sizeof...(Declared) == 0)
            add_typed<Method, Args...>(selector);
        else
            add_typed<Method, Declared...>(selector);
    }
    template<auto Method, class R, class C, class... Args, class... Declared>
    void add(const char* selector, R (C::*)(Args...) const, Types<Declared...> declared)
    {
        add<Method>(selector, static_cast<R (C::*)(Args...)>(nullptr), declared);
    }
    template<auto Method, class... Declared> void add_typed(const char* selector)
    {
        static_assert(sizeof...(Declared) <= 7);
        if constexpr (!(... && is_declarable<Declared>)) {
            declare<Declared...>(nullptr, selector);      // which says so
        } else {
            auto call = +[](t_object* x, typename Argument<Declared>::Raw... args) -> t_word {
                return result([&] { return (self(x)->*Method)(Declared { args }...); });
            };
            declare<Declared...>(reinterpret_cast<t_method>(call), selector);
            if constexpr (sizeof...(Declared) <= 1) {
                auto silent =
                    +[](t_object* x, typename Argument<Declared>::Raw... args) { (self(x)->*Method)(Declared { args }...); };
                class_setoutletmethod(m_class, reinterpret_cast<t_method>(silent), selector);
            }
        }
    }

    template<auto Method, class Signature> Members& add_declared(const char* selector)
    {
        if constexpr (std::is_same_v<decltype(Method), decltype(&method_false)>) {
            return raw<Method>(selector);
        } else {
            using Answer = Answering<T, Method, Signature>;
            static_assert(Answer::takes_the_same, "the method takes something else than the message carries");
            static_assert(
                !Answer::takes_the_same || Answer::answers_the_same(), "the method answers something else than the message");
            if constexpr (Answer::answers_the_same())
                class_addmethod(m_class, reinterpret_cast<t_method>(Answer::call), selector, ATOM_CANT, 0);
            return *this;
        }
    }

    template<auto Function, class R, class... Args> void add_raw(const char* selector, R (*function)(Args...))
    {
        class_addmethod(m_class, answering_method<Function>(function), selector, ATOM_CANT, 0);
    }
    template<auto Method, class R, class C, class... Args> void add_raw(const char* selector, R (C::*)(Args...))
    {
        auto call = +[](t_object* x, Args... args) -> t_word { return result([&] { return (self(x)->*Method)(args...); }); };
        class_addmethod(m_class, reinterpret_cast<t_method>(call), selector, ATOM_CANT, 0);
    }
    template<auto Method, class R, class C, class... Args> void add_raw(const char* selector, R (C::*)(Args...) const)
    {
        add_raw<Method>(selector, static_cast<R (C::*)(Args...)>(nullptr));
    }

    // A function that answers a word, or a double in its own register, is the method itself.
    template<auto Function, class R, class... Args> static t_method answering_method(R (*)(Args...))
    {
        if constexpr (std::is_same_v<R, t_word> || std::is_same_v<R, double>)
            return reinterpret_cast<t_method>(Function);
        else
            return reinterpret_cast<t_method>(+[](Args... args) -> t_word { return result([&] { return Function(args...); }); });
    }

    // A method without a result answers 0, not a stray register.
    template<class Call> static t_word result(Call call)
    {
        using R = decltype(call());
        if constexpr (std::is_void_v<R>) {
            call();
            return 0;
        } else if constexpr (std::is_pointer_v<R>) {
            return reinterpret_cast<t_word>(call());
        } else {
            return static_cast<t_word>(call());
        }
    }

    t_class* m_class;
    const char* m_attribute = "";
};

// Describes a class and registers it when the description ends.
template<class T> class Class : public Members<T> {
    static_assert(std::is_base_of_v<t_object, T>);
    static_assert(!std::is_polymorphic_v<T>, "a virtual function would push the header away from the object's start");

public:
    explicit Class(const char* name, t_symbol* name_space = sym::box)
        : Class(make_class(name), name_space)
    {
        void (*closed)(void*) = nullptr;
        if constexpr (requires(T& x) { x.closed(); })
            closed = [](void* x) { Members<T>::self(x)->closed(); };
        class_setdestructor(this->get(), closed, destroy);
    }
    ~Class() { class_register(m_space, this->get()); }
    Class(const Class&) = delete;
    Class& operator=(const Class&) = delete;

protected:
    Class(t_class* made, t_symbol* name_space)
        : Members<T>(class_of<T> = made)
        , m_space(name_space)
    {
    }

    static void destroy(void* x) { Members<T>::self(x)->~T(); }

private:
    static t_class* make_class(const char* name)
    {
        if constexpr (requires { &T::create; })
            return constructor(name, &T::create);
        else
            return class_new(name, nullptr, nullptr, sizeof(T), nullptr, 0);
    }

    // A constructor whose arguments no message can carry takes them as bare words.
    template<class R, class... Args>
        requires(... || !is_declarable<Args>)
    static t_class* constructor(const char* name, R* (*)(Args...))
    {
        static_assert((... && (is_declarable<Args> || std::is_pointer_v<Args>)),
            "what is typed into a box arrives as int32_t, double or t_symbol*, each of them also as kiv::Optional<...>, or all "
            "together "
            "as kiv::Atoms");
        auto create = +[](Args... args) -> void* { return static_cast<t_object*>(T::create(args...)); };
        return class_new(name, reinterpret_cast<t_method>(create), nullptr, sizeof(T), nullptr, ATOM_CANT, 0);
    }
    template<class R> static t_class* constructor(const char* name, R* (*)(Atoms))
    {
        auto create = +[](t_symbol*, int32_t count, t_atom* atoms) -> void* {
            return static_cast<t_object*>(T::create(Atoms(atoms, static_cast<size_t>(count))));
        };
        return class_new(name, reinterpret_cast<t_method>(create), nullptr, sizeof(T), nullptr, ATOM_GIMME, 0);
    }
    template<class R> static t_class* constructor(const char* name, R* (*)(t_symbol*, Atoms))      // the name or alias first
    {
        auto create = +[](t_symbol* name, int32_t count, t_atom* atoms) -> void* {
            return static_cast<t_object*>(T::create(name, Atoms(atoms, static_cast<size_t>(count))));
        };
        return class_new(name, reinterpret_cast<t_method>(create), nullptr, sizeof(T), nullptr, ATOM_GIMME, 0);
    }
    template<class R, class... Args> static t_class* constructor(const char* name, R* (*)(Args...))
    {
        static_assert(sizeof...(Args) <= 6);
        auto create =
            +[](typename Argument<Args>::Raw... args) -> void* { return static_cast<t_object*>(T::create(Args { args }...)); };
        return class_new(name, reinterpret_cast<t_method>(create), nullptr, sizeof(T), nullptr, Argument<Args>::type..., 0);
    }

    t_symbol* m_space;
};

}
