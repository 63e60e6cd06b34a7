// Attributes as plain values. Views read them at every paint, so a plain field is read where it lies.
#include "core/attributes/access.h"
#include "core/object/object_range.h"

// The first value, or nothing (ATOM_NONE). Allocates nothing.
static t_atom first_value(void* x, t_symbol* name)
{
    t_atom value {};
    auto found = find_attribute(x, name);
    if (!found.attribute)
        return value;
    if (auto* plain = plain_field(found.attribute))
        return plain->count(found.target) > 0 ? read_element(plain->element, plain->field(found.target)) : value;
    int32_t argc = 1;
    t_atom* argv = &value;
    return found.attribute->get(found.target, &argc, &argv) || argc < 1 ? t_atom {} : value;
}

// Reads an attribute into `values`. Returns the attribute's count of values, which may exceed `capacity`.
template<class T> static int32_t read_array(void* x, t_symbol* name, int32_t capacity, T* values)
{
    auto found = find_attribute(x, name);
    if (!found.attribute || !values)
        return 0;
    if (auto* plain = plain_field(found.attribute)) {
        int32_t count = plain->count(found.target);
        for (int32_t i = 0; i < std::min(capacity, count); ++i)
            values[i] = atom_as<T>(read_element(plain->element, plain->field(found.target) + i * element_size(plain->element)));
        return count;
    }
    ReceivedAtoms value;
    if (!found.attribute->get(found.target, &value.argc, &value.argv))
        for (int32_t i = 0; i < std::min(capacity, value.argc); ++i)
            values[i] = atom_as<T>(value.argv[i]);
    return value.argc;
}

template<class T> static int32_t write_value(void* x, t_symbol* name, T value)
{
    t_atom atom = as_atom(value);
    return object_attr_setvalueof(x, name, 1, &atom);
}

template<class T> static int32_t write_array(void* x, t_symbol* name, int32_t count, const T* values)
{
    if (!values)
        return -1;
    AtomList atoms(count, values);
    return object_attr_setvalueof(x, name, atoms.size(), atoms.data());
}

int32_t object_attr_getlong(void* x, t_symbol* name) noexcept { return atom_as<int32_t>(first_value(x, name)); }
char object_attr_getchar(void* x, t_symbol* name) noexcept { return atom_as<char>(first_value(x, name)); }
float object_attr_getfloat(void* x, t_symbol* name) noexcept { return atom_as<float>(first_value(x, name)); }
t_object* object_attr_getobj(void* x, t_symbol* name) noexcept { return atom_as<t_object*>(first_value(x, name)); }

t_symbol* object_attr_getsym(void* x, t_symbol* name) noexcept
{
    t_atom value = first_value(x, name);
    return value.type == ATOM_NONE ? nullptr : atom_getsym(&value);
}

int32_t object_attr_setlong(void* x, t_symbol* name, int32_t value) noexcept { return write_value(x, name, value); }
int32_t object_attr_setchar(void* x, t_symbol* name, char value) noexcept { return write_value(x, name, int8_t(value)); }
int32_t object_attr_setfloat(void* x, t_symbol* name, float value) noexcept { return write_value(x, name, value); }
int32_t object_attr_setsym(void* x, t_symbol* name, t_symbol* value) noexcept { return write_value(x, name, value); }

int32_t object_attr_setobj(void* x, t_symbol* name, void* value) noexcept
{
    return write_value(x, name, static_cast<t_object*>(value));
}

int32_t object_attr_getlong_array(void* x, t_symbol* name, int32_t capacity, int32_t* values) noexcept
{
    return read_array(x, name, capacity, values);
}

int32_t object_attr_getchar_array(void* x, t_symbol* name, int32_t capacity, uint8_t* values) noexcept
{
    return read_array(x, name, capacity, values);
}

int32_t object_attr_getfloat_array(void* x, t_symbol* name, int32_t capacity, float* values) noexcept
{
    return read_array(x, name, capacity, values);
}

int32_t object_attr_getdouble_array(void* x, t_symbol* name, int32_t capacity, double* values) noexcept
{
    return read_array(x, name, capacity, values);
}

int32_t object_attr_getsym_array(void* x, t_symbol* name, int32_t capacity, t_symbol** values) noexcept
{
    return read_array(x, name, capacity, values);
}

int32_t object_attr_setlong_array(void* x, t_symbol* name, int32_t count, const int32_t* values) noexcept
{
    return write_array(x, name, count, values);
}

int32_t object_attr_setchar_array(void* x, t_symbol* name, int32_t count, const uint8_t* values) noexcept
{
    return write_array(x, name, count, values);
}

int32_t object_attr_setfloat_array(void* x, t_symbol* name, int32_t count, const float* values) noexcept
{
    return write_array(x, name, count, values);
}

int32_t object_attr_setdouble_array(void* x, t_symbol* name, int32_t count, const double* values) noexcept
{
    return write_array(x, name, count, values);
}

int32_t object_attr_setsym_array(void* x, t_symbol* name, int32_t count, t_symbol* const* values) noexcept
{
    return write_array(x, name, count, values);
}
