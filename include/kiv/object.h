// Objects: making and freeing them, sending them messages, what each can carry besides its own fields, and how they find
// each other by name and hear of each other's changes. Any word may be given where an object is asked: one that is none,
// or has been freed, is refused. None of this is for real-time threads but sending messages.
#pragma once

#include <kiv/class.h>

// The header that every object begins with. It has no virtual functions, nor has anything derived from it.
struct t_object {
    t_messlist* messages;      // the first entry of its class's list
    t_word magic;              // OBJECT_MAGIC while it lives
    t_inlet* inlets;           // beyond the leftmost, which is the object itself
    t_outlet* outlets;
    void* extra;      // what object_obex_… keeps
};

enum { OBJECT_MAGIC = 0x68cebd9b };

KIV_BEGIN

t_object* object_alloc(t_class* c) noexcept;
void* object_new_typed(t_symbol* name_space, t_symbol* name, int32_t argc, t_atom* argv) noexcept;
void* object_new_imp(
    t_symbol* name_space, t_symbol* name, t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word) noexcept;

// An object begins with one reference; freeing takes one, and the last one ends it.
int32_t object_retain(void* x) noexcept;
int32_t object_release(void* x) noexcept;
int32_t object_free(void* x) noexcept;
void freeobject(void* x) noexcept;

void* object_clone(void* x) noexcept;
void* object_clone_generic(void* x) noexcept;      // for plain C records only
int32_t object_clonable(void* x) noexcept;
void object_zero(void* x) noexcept;
t_dictionary* object_dictionaryarg(int32_t argc, const t_atom* argv) noexcept;
// What a constructor that takes a dictionary is given: the one in the first atom with the defaults that it lacks, or a new one
// for the caller to free (`was_made`). The other atoms are entered. With flag 1 the class's "stdargs" sees attributes too.
t_dictionary* object_dictionary_fromnewargs(
    t_object* patcher, t_class* c, int32_t argc, t_atom* argv, int32_t flag, char* was_made) noexcept;

t_class* object_class(const void* x) noexcept;
t_symbol* object_classname(const void* x) noexcept;      // never null
int32_t object_classname_compare(const void* x, t_symbol* name) noexcept;
t_symbol* object_namespace(const void* x) noexcept;

// ---- messages with atoms -----------------------------------------------------------------------------------------
t_word typedmess(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
int32_t object_method_typed(void* x, t_symbol* selector, int32_t argc, t_atom* argv, t_atom* result) noexcept;
int32_t object_method_typedfun(
    void* x, t_messlist* entry, t_symbol* selector, int32_t argc, t_atom* argv, t_atom* result) noexcept;

// ---- messages with bare words ------------------------------------------------------------------------------------
t_word object_method_imp(void* x, t_symbol* selector, t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word) noexcept;
t_word object_this_method_imp(
    void* x, t_symbol* selector, t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word) noexcept;
t_word object_super_method_imp(
    void* x, t_symbol* selector, t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word) noexcept;
void* class_super_construct_imp(t_class* c, t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word) noexcept;
#ifndef __cplusplus
t_word object_method(void* x, t_symbol* selector, ...);      // up to 8, each cast to t_word or double
t_word object_this_method(void* x, t_symbol* selector, ...);
t_word object_super_method(void* x, t_symbol* selector, ...);
void* class_super_construct(t_class* c, ...);
void* object_new(t_symbol* name_space, t_symbol* name, ...);
#endif

// Who would answer a message, and with what function. No function when no method does; the object is then who was asked
// last, since others may stand in for the first.
typedef struct t_target {
    t_object* object;
    t_method function;
} t_target;
t_target object_method_target(void* x, t_symbol* selector) noexcept;
// The same among the methods that only code calls (ATOM_CANT).
t_target object_method_target_raw(void* x, t_symbol* selector) noexcept;

t_method object_getmethod(void* x, t_symbol* selector) noexcept;      // method_false when nothing answers
t_method object_method_direct_getmethod(void* x, t_symbol* selector) noexcept;
void* object_method_direct_getobject(void* x, t_symbol* selector) noexcept;
t_method getfn(void* x, t_symbol* selector) noexcept;       // without such a method: complains, answers nullfn
t_method egetfn(void* x, t_symbol* selector) noexcept;      // without such a method: answers nullfn
t_method zgetfn(void* x, t_symbol* selector) noexcept;      // without such a method: answers null
void* nullfn(void) noexcept;

int32_t object_getvalueof(void* x, int32_t* argc, t_atom** argv) noexcept;
int32_t object_getvalueof_ext(void* x, int32_t* argc, t_atom** argv, t_word ext) noexcept;
int32_t object_setvalueof(void* x, int32_t argc, t_atom* argv) noexcept;
int32_t object_setvalueof_ext(void* x, int32_t argc, t_atom* argv, t_word ext) noexcept;

// ---- methods as objects ------------------------------------------------------------------------------------------
int32_t object_addmethod(void* x, t_method function, const char* selector, ...) noexcept;
int32_t object_chuckmethod(void* x, t_symbol* selector) noexcept;
int32_t object_deletemethod(void* x, t_symbol* selector) noexcept;
void* object_getmethod_object(void* x, t_symbol* selector) noexcept;
void* method_object_new(t_method function, const char* selector, ...) noexcept;
void* method_object_new_messlist(const t_messlist* entry) noexcept;
t_symbol* method_object_getname(void* x) noexcept;
void method_object_setname(void* x, t_symbol* name) noexcept;
t_method method_object_getmethod(void* x) noexcept;
void method_object_setmethod(void* x, t_method function) noexcept;
t_messlist* method_object_getmesslist(void* x) noexcept;
void* method_object_setmesslist(void* x, const t_messlist* entry) noexcept;
void method_object_free(void* x) noexcept;

// ---- what an object carries --------------------------------------------------------------------------------------
t_hashtab* object_obex_get(void* x) noexcept;
t_hashtab* object_obex_enforce(void* x) noexcept;
int32_t object_obex_store(void* x, t_symbol* key, void* value) noexcept;      // freed with the object
int32_t object_obex_storeflags(void* x, t_symbol* key, void* value, int32_t flags) noexcept;
int32_t object_obex_storesym(void* x, t_symbol* key, t_symbol* value) noexcept;
int32_t object_obex_storelong(void* x, t_symbol* key, int32_t value) noexcept;
int32_t object_obex_lookup(void* x, t_symbol* key, void* value) noexcept;      // writes a whole word
int32_t object_obex_lookupsym(void* x, t_symbol* key, t_symbol** value) noexcept;
int32_t object_obex_lookuplong(void* x, t_symbol* key, int32_t* value) noexcept;
int32_t object_obex_chuck(void* x, t_symbol* key) noexcept;
t_word object_obex_dumpout(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
void object_obex_free(void* x) noexcept;
void object_obex_quickref(void* x) noexcept;
int32_t object_sticky(void* x, t_symbol* table, t_symbol* name, void* value) noexcept;
int32_t object_sticky_clear(void* x, t_symbol* table, t_symbol* name) noexcept;

// ---- names, and who listens to whom ------------------------------------------------------------------------------
// Registering answers the object that now has the name: x, or the one of its class that had it before.
void* object_register(t_symbol* name_space, t_symbol* name, void* x) noexcept;
int32_t object_unregister(void* x) noexcept;
void* object_findregistered(t_symbol* name_space, t_symbol* name) noexcept;
int32_t object_findregisteredbyptr(t_symbol** name_space, t_symbol** name, void* x) noexcept;
int32_t object_register_getnames(t_symbol* name_space, int32_t* count, t_symbol*** names) noexcept;
t_hashtab* reg_object_namespace_lookup(t_symbol* name_space) noexcept;      // keyed by name; null if never used

// A client's method "notify" (client, sender's name, message, sender, data) gets the sender's notifications.
void* object_attach(t_symbol* name_space, t_symbol* name, void* client) noexcept;
int32_t object_detach(t_symbol* name_space, t_symbol* name, void* client) noexcept;
int32_t object_attach_byptr(void* client, void* x) noexcept;
int32_t object_attach_byptr_register(void* client, void* x, t_symbol* name_space) noexcept;
int32_t object_detach_byptr(void* client, void* x) noexcept;
void* object_subscribe(t_symbol* name_space, t_symbol* name, t_symbol* class_name, void* client) noexcept;
int32_t object_unsubscribe(t_symbol* name_space, t_symbol* name, t_symbol* class_name, void* client) noexcept;
int32_t object_notify(void* x, t_symbol* message, void* data) noexcept;

KIV_END

#ifdef __cplusplus
#include <type_traits>

namespace kiv {

// How a value travels in a message with bare words: integers, enumerations and addresses as a word, floats as a double,
// small structs as themselves. A whole number for a parameter that is a double is written 5.0.
template<class T> auto widen(T value)
{
    if constexpr (std::is_null_pointer_v<T>)
        return t_word(0);
    else if constexpr (std::is_pointer_v<T>)
        return reinterpret_cast<t_word>(value);
    else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
        return static_cast<t_word>(value);
    else if constexpr (std::is_floating_point_v<T>)
        return static_cast<double>(value);
    else
        return value;
}

template<class T> t_word to_word(T value)
{
    static_assert(!std::is_floating_point_v<T>, "only object_method carries floats");
    return widen(value);
}

// Calls a function whose own type only its author knows. The compiler must not see both sides of the call, or it takes
// the difference between them for a reason to drop it.
template<class... Args> t_word call(t_method function, void* x, Args... args)
{
    asm volatile("" : "+r"(function));
    return reinterpret_cast<t_word (*)(void*, Args...)>(function)(x, args...);
}

// Hands up to eight words to one of the functions that take them all.
template<auto Function, class A, class... Args> auto call_with_words(A first, t_symbol* name, Args... args)
{
    static_assert(sizeof...(Args) <= 8);
    t_word w[8] = { to_word(args)... };
    return Function(first, name, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}

}

template<class... Args> t_word object_method(void* x, t_symbol* selector, Args... args)
{
    auto target = object_method_target(x, selector);
    if (target.function)
        return kiv::call(target.function, target.object, kiv::widen(args)...);
    if constexpr ((... && std::is_same_v<decltype(kiv::widen(args)), t_word>))
        return kiv::call_with_words<object_method_imp>(target.object, selector, args...);
    else
        return 0;
}

template<class... Args> t_word object_this_method(void* x, t_symbol* selector, Args... args)
{
    return kiv::call_with_words<object_this_method_imp>(x, selector, args...);
}

template<class... Args> t_word object_super_method(void* x, t_symbol* selector, Args... args)
{
    return kiv::call_with_words<object_super_method_imp>(x, selector, args...);
}

template<class... Args> void* object_new(t_symbol* name_space, t_symbol* name, Args... args)
{
    return kiv::call_with_words<object_new_imp>(name_space, name, args...);
}

template<class... Args> void* class_super_construct(t_class* c, Args... args)
{
    static_assert(sizeof...(Args) <= 8);
    t_word w[8] = { kiv::to_word(args)... };
    return class_super_construct_imp(c, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}
#endif
