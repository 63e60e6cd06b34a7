// An attribute's own attributes, such as "label" and "style". One on a class's attribute holds for all its objects.
#include <kiv/convenience.h>

#include "core/attraccess.h"

int32_t class_attr_addattr(t_class* c, t_symbol* attribute, t_attribute* added) noexcept
{
    auto* a = class_attr_get(c, attribute);
    return a ? object_addattr(a, added) : -1;
}

int32_t object_attr_addattr(void* x, t_symbol* attribute, t_attribute* added) noexcept
{
    if (object_attr_enforcelocal(x, attribute))
        return -1;
    auto* a = object_attr_get(x, attribute);
    return a ? object_addattr(a, added) : -1;
}

t_attribute* class_attr_attr_get(t_class* c, t_symbol* attribute, t_symbol* name) noexcept
{
    return object_attr_get(class_attr_get(c, attribute), name);
}

t_attribute* object_attr_attr_get(void* x, t_symbol* attribute, t_symbol* name) noexcept
{
    return object_attr_get(object_attr_get(x, attribute), name);
}

int32_t class_attr_attr_getvalueof(t_class* c, t_symbol* attribute, t_symbol* name, int32_t* argc, t_atom** argv) noexcept
{
    return object_attr_getvalueof(class_attr_get(c, attribute), name, argc, argv);
}

int32_t class_attr_attr_setvalueof(t_class* c, t_symbol* attribute, t_symbol* name, int32_t argc, t_atom* argv) noexcept
{
    return object_attr_setvalueof(class_attr_get(c, attribute), name, argc, argv);
}

int32_t object_attr_attr_getvalueof(void* x, t_symbol* attribute, t_symbol* name, int32_t* argc, t_atom** argv) noexcept
{
    return object_attr_getvalueof(object_attr_get(x, attribute), name, argc, argv);
}

int32_t object_attr_attr_setvalueof(void* x, t_symbol* attribute, t_symbol* name, int32_t argc, t_atom* argv) noexcept
{
    return object_attr_setvalueof(object_attr_get(x, attribute), name, argc, argv);
}

int32_t object_attr_attr_getlong(t_symbol* attribute, void* x, t_symbol* name)
{
    return object_attr_getlong(object_attr_get(x, attribute), name);
}
