// Methods as objects, to which attributes can be given that describe them, and objects that stand for another.
#include "core/classes/method_object.h"

#include <kiv/box.h>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/object/extra.h"

namespace {

struct MethodObject : kiv::Object {
    t_messlist entry;
};

MethodObject* as_method(void* x) { return static_cast<MethodObject*>(x); }

// Every message that a reference does not answer goes to the object referred to.
struct ObjectReference : kiv::Object {
    static ObjectReference* create(t_object* referred)
    {
        auto* x = kiv::make<ObjectReference>();
        if (x)
            x->referred = referred;
        return x;
    }
    t_object* referred;
};

t_object* referred_object(ObjectReference* x, t_symbol*) { return x->referred; }

}

void set_up_method_objects()
{
    kiv::Class<MethodObject>("method_object", sym::nobox)
        .raw<object_clone_generic>("object_clone")
        .raw<method_object_getname>("getname")
        .raw<method_object_setname>("setname")
        .raw<method_object_getmesslist>("getmesslist")
        .raw<method_object_setmesslist>("setmesslist");
}

void set_up_object_references()
{
    kiv::Class<ObjectReference>("object_reference", sym::nobox)
        .raw<referred_object>("decorator")
        .raw<object_clone_generic>("object_clone");
}

void* method_object_new_messlist(const t_messlist* entry) noexcept
{
    auto* x = kiv::make<MethodObject>();
    if (x)
        x->entry = *entry;
    return x;
}

void* method_object_new(t_method function, const char* selector, ...) noexcept
{
    va_list types;
    va_start(types, selector);
    auto entry = function && selector ? read_entry(gensym(selector), function, types, 7) : t_messlist {};
    va_end(types);
    return method_object_new_messlist(&entry);
}

t_symbol* method_object_getname(void* x) noexcept { return as_method(x)->entry.selector; }
void method_object_setname(void* x, t_symbol* name) noexcept { as_method(x)->entry.selector = name; }
t_method method_object_getmethod(void* x) noexcept { return as_method(x)->entry.function; }
void method_object_setmethod(void* x, t_method function) noexcept { as_method(x)->entry.function = function; }
t_messlist* method_object_getmesslist(void* x) noexcept { return &as_method(x)->entry; }
void method_object_free(void*) noexcept { }

void* method_object_setmesslist(void* x, const t_messlist* entry) noexcept
{
    as_method(x)->entry = *entry;
    return x;
}

// ---- methods of one object alone: they describe, dispatch does not ask them ------------------------------------------

int32_t object_addmethod(void* x, t_method function, const char* selector, ...) noexcept
{
    if (!x)
        return -2;
    va_list types;
    va_start(types, selector);
    auto entry = read_entry(gensym(selector), function, types, 7);
    va_end(types);
    auto* described = method_object_new_messlist(&entry);
    t_hashtab* sticky = nullptr;
    object_obex_lookup(x, sym::sticky_method, &sticky);
    object_attrhash_apply(described, sticky);
    return object_sticky(x, sym::methods, entry.selector, described);
}

static t_hashtab* own_methods(void* x)
{
    t_hashtab* methods = nullptr;
    object_obex_lookup(x, sym::methods, &methods);
    return methods;
}

int32_t object_chuckmethod(void* x, t_symbol* selector) noexcept
{
    if (!x || !selector)
        return -2;
    auto* methods = own_methods(x);
    if (methods)
        hashtab_chuckkey(methods, selector);
    return methods ? 0 : -1;
}

int32_t object_deletemethod(void* x, t_symbol* selector) noexcept
{
    if (!x || !selector)
        return -2;
    auto* methods = own_methods(x);
    if (methods)
        hashtab_delete(methods, selector);
    return methods ? 0 : -1;
}

void* object_getmethod_object(void* x, t_symbol* selector) noexcept
{
    void* described = nullptr;
    if (auto* methods = own_methods(x); methods && hashtab_lookup(methods, selector, &described) == 0)
        return described;
    return class_getmethod_object(object_class(x), selector);
}
