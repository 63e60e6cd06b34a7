// Methods whose values also reach the parameter. The message list holds a dispatcher, and the method's object holds the
// functions that it calls: the real one always, the pre and the post method only in parameter mode.
#include <kiv/convenience.h>

#include <cstdarg>

#include "core/classes/class.h"
#include "params/model/parameter.h"

namespace {

struct Methods {
    Methods(void* x, t_symbol* selector)
        : is_on(enabled_parameter_of(x))
    {
        void* record = class_getmethod_object(object_class(x), selector);
        if (!record)
            record = class_getmethod_object(object_class(x), sym::anything);
        auto function = [&](t_symbol* name) { return reinterpret_cast<t_method>(object_attr_getobj(record, name)); };
        real = function(sym::real_method);
        pre = is_on ? function(sym::pre_method) : nullptr;
        post = is_on ? function(sym::post_method) : nullptr;
    }

    bool is_on;
    t_method real, pre, post;
};

template<class Number> void dispatch_number(void* x, t_symbol* selector, Number value)
{
    Methods methods(x, selector);
    if (methods.pre)
        value = reinterpret_cast<Number (*)(void*, Number)>(methods.pre)(x, value);
    if (methods.real)
        kiv::call(methods.real, x, kiv::widen(value));
    t_atom atom = as_atom(value);
    if (methods.post && is_object(x))
        kiv::call(methods.post, x, kiv::widen(value));
    else if (methods.is_on)
        object_attr_setvalueof(x, sym::valueof, 1, &atom);
}

void parameter_default_bang(void* x)
{
    if (auto real = Methods(x, sym::bang).real)
        kiv::call(real, x);
}

t_method dispatcher_for(t_symbol* selector)
{
    if (selector == sym::bang)
        return reinterpret_cast<t_method>(parameter_default_bang);
    if (selector == sym::int_)
        return reinterpret_cast<t_method>(parameter_default_int);
    if (selector == sym::float_)
        return reinterpret_cast<t_method>(parameter_default_float);
    return reinterpret_cast<t_method>(parameter_default_anything);
}

void record_function(void* record, const char* name, t_method function)
{
    t_atom atom = as_atom(reinterpret_cast<t_object*>(function));
    if (record && function)
        object_addattr_atoms(record, name, sym::object, 0, 1, &atom);
}

}

void parameter_default_int(void* x, int32_t value) noexcept { dispatch_number(x, sym::int_, value); }
void parameter_default_float(void* x, double value) noexcept { dispatch_number(x, sym::float_, value); }

void parameter_default_anything(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    Methods methods(x, selector);
    for (auto function : { methods.pre, methods.real, methods.post })
        if (function && is_object(x))
            kiv::call(function, x, selector, t_word(argc), argv);
    if (!methods.is_on || methods.post)
        return;
    AtomList value;
    if (selector != sym::list)
        value.append(as_atom(selector));
    value.append(argc, argv);
    object_attr_setvalueof(x, sym::valueof, value.size(), value.data());
}

int32_t class_parameter_addmethod(t_class* c, t_method function, const char* name, int32_t flags, ...) noexcept
{
    if (!c)
        return -2;
    auto* selector = gensym(name);
    t_method listed = function, pre = nullptr, post = nullptr;
    va_list extra;
    va_start(extra, flags);
    if (flags & PARAMETER_METHOD_DIRECT) {
        function = nullptr;
    } else if (flags & PARAMETER_METHOD_OWN_DISPATCHER) {
        listed = va_arg(extra, t_method);
    } else {
        listed = dispatcher_for(selector);
        pre = flags & PARAMETER_METHOD_PRE ? va_arg(extra, t_method) : nullptr;
        post = flags & PARAMETER_METHOD_POST ? va_arg(extra, t_method) : nullptr;
    }
    auto entry = read_entry(selector, listed, extra, 7);
    auto* types = entry.types;
    va_end(extra);
    class_addmethod(c, listed, name, types[0], types[1], types[2], types[3], types[4], types[5], types[6], 0);
    void* record = class_getmethod_object(c, selector);
    record_function(record, "real_method", function);
    record_function(record, "pre_method", pre);
    record_function(record, "post_method", post);
    return 0;
}
