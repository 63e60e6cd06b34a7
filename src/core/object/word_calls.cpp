// The calls with bare words as plug-ins in C see them: a function with "..." has the name that is a template in C++.
#include <kiv/hashtab.h>

#include <cstdarg>

KIV_BEGIN
t_word c_object_method(void* x, t_symbol* selector, ...) noexcept asm("object_method");
t_word c_object_this_method(void* x, t_symbol* selector, ...) noexcept asm("object_this_method");
t_word c_object_super_method(void* x, t_symbol* selector, ...) noexcept asm("object_super_method");
void* c_class_super_construct(t_class* c, ...) noexcept asm("class_super_construct");
void* c_object_new(t_symbol* name_space, t_symbol* name, ...) noexcept asm("object_new");
t_word c_linklist_methodall(t_linklist* x, t_symbol* selector, ...) noexcept asm("linklist_methodall");
t_word c_linklist_methodindex(t_linklist* x, int32_t index, t_symbol* selector, ...) noexcept asm("linklist_methodindex");
int32_t c_hashtab_methodall(t_hashtab* x, t_symbol* selector, ...) noexcept asm("hashtab_methodall");
KIV_END

// Reads a fixed count of variable arguments. What lies behind the last given one is read too, and ignored by the method.
template<class T> struct Given {
    [[gnu::no_sanitize_address]] explicit Given(va_list values)
    {
        for (auto& value : at)
            value = va_arg(values, T);
    }
    T at[8];
};

#define GIVEN(T, name, last)                                                                                                     \
    va_list name##_values;                                                                                                       \
    va_start(name##_values, last);                                                                                               \
    const auto& name = Given<T>(name##_values).at;                                                                               \
    va_end(name##_values)

// Words and doubles travel in registers of their own, so both can be handed on without knowing which were given.
t_word c_object_method(void* x, t_symbol* selector, ...) noexcept
{
    GIVEN(t_word, w, selector);
    GIVEN(double, d, selector);
    auto target = object_method_target(x, selector);
    if (target.function)
        return kiv::call(target.function, target.object, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7], d[0], d[1], d[2], d[3],
            d[4], d[5], d[6], d[7]);
    return object_method_imp(target.object, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}

t_word c_object_this_method(void* x, t_symbol* selector, ...) noexcept
{
    GIVEN(t_word, w, selector);
    return object_this_method_imp(x, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}

t_word c_object_super_method(void* x, t_symbol* selector, ...) noexcept
{
    GIVEN(t_word, w, selector);
    return object_super_method_imp(x, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}

void* c_class_super_construct(t_class* c, ...) noexcept
{
    GIVEN(t_word, w, c);
    return class_super_construct_imp(c, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}

void* c_object_new(t_symbol* name_space, t_symbol* name, ...) noexcept
{
    GIVEN(t_word, w, name);
    return object_new_imp(name_space, name, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}

t_word c_linklist_methodall(t_linklist* x, t_symbol* selector, ...) noexcept
{
    GIVEN(t_word, w, selector);
    return linklist_methodall_imp(x, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}

t_word c_linklist_methodindex(t_linklist* x, int32_t index, t_symbol* selector, ...) noexcept
{
    GIVEN(t_word, w, selector);
    return linklist_methodindex_imp(x, index, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6]);
}

int32_t c_hashtab_methodall(t_hashtab* x, t_symbol* selector, ...) noexcept
{
    GIVEN(t_word, w, selector);
    return hashtab_methodall_imp(x, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7]);
}
