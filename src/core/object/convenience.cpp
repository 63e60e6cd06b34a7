#include <kiv/convenience.h>

#include "core/atoms/atom.h"
#include "core/attributes/attribute.h"
#include "core/messages/dispatch.h"
#include "core/object/extra.h"
#include "core/text/evaluate.h"

// ---- where the atoms come from ---------------------------------------------------------------------------------------

static ReceivedAtoms atoms_of_text(const char* text)
{
    return ReceivedAtoms([&](int32_t* argc, t_atom** argv) { atom_setparse(argc, argv, text); });
}

static ReceivedAtoms atoms_of_binbuf(t_binbuf* source)
{
    return ReceivedAtoms([&](int32_t* argc, t_atom** argv) { atom_setbinbuf(argc, argv, source); });
}

static ReceivedAtoms atoms_of_object(void* source)
{
    return ReceivedAtoms([&](int32_t* argc, t_atom** argv) { atom_setobjval(argc, argv, source); });
}

static ReceivedAtoms atoms_of_attribute(t_symbol* attribute, void* source)
{
    return ReceivedAtoms([&](int32_t* argc, t_atom** argv) { atom_setattrval(argc, argv, attribute, source); });
}

#define FORMATTED(atoms, format)                                                                                                 \
    ReceivedAtoms atoms;                                                                                                         \
    va_list values;                                                                                                              \
    va_start(values, format);                                                                                                    \
    atom_setformat_va(&atoms.argc, &atoms.argv, format, values);                                                                 \
    va_end(values);

// ---- calling a function ------------------------------------------------------------------------------------------------

int32_t call_method_typed(t_method function, t_word a, t_word b, int32_t argc, t_atom* argv, t_word c) noexcept
{
    return function ? launder<int32_t (*)(t_word, t_word, int32_t, t_atom*, t_word)>(function)(a, b, argc, argv, c) : -2;
}

static int32_t call(t_method function, t_word a, t_word b, const ReceivedAtoms& atoms, t_word c)
{
    return call_method_typed(function, a, b, atoms.argc, atoms.argv, c);
}

template<class T> static int32_t call(t_method function, t_word a, t_word b, int32_t count, const T* values, t_word c)
{
    AtomList atoms(count, values);
    return call_method_typed(function, a, b, atoms.size(), atoms.data(), c);
}

int32_t call_method_obj(t_method function, t_word a, t_word b, void* value, t_word c) noexcept
{
    auto* object = static_cast<t_object*>(value);
    return call(function, a, b, 1, &object, c);
}

int32_t call_method_parse(t_method function, t_word a, t_word b, const char* text, t_word c) noexcept
{
    return call(function, a, b, atoms_of_text(text), c);
}

int32_t call_method_binbuf(t_method function, t_word a, t_word b, t_binbuf* source, t_word c) noexcept
{
    return call(function, a, b, atoms_of_binbuf(source), c);
}

int32_t call_method_objval(t_method function, t_word a, t_word b, void* source, t_word c) noexcept
{
    return call(function, a, b, atoms_of_object(source), c);
}

int32_t call_method_attrval(t_method function, t_word a, t_word b, t_symbol* attribute, void* source, t_word c) noexcept
{
    return call(function, a, b, atoms_of_attribute(attribute, source), c);
}

int32_t call_method_format(t_method function, t_word a, t_word b, t_word c, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return call(function, a, b, atoms, c);
}

// ---- sending a message -------------------------------------------------------------------------------------------------

static int32_t send(void* x, t_symbol* selector, const ReceivedAtoms& atoms, t_atom* result)
{
    return object_method_typed(x, selector, atoms.argc, atoms.argv, result);
}

template<class T> static int32_t send(void* x, t_symbol* selector, int32_t count, const T* values, t_atom* result)
{
    AtomList atoms(count, values);
    return object_method_typed(x, selector, atoms.size(), atoms.data(), result);
}

int32_t object_method_obj(void* x, t_symbol* selector, void* value, t_atom* result) noexcept
{
    auto* object = static_cast<t_object*>(value);
    return send(x, selector, 1, &object, result);
}

int32_t object_method_parse(void* x, t_symbol* selector, const char* text, t_atom* result) noexcept
{
    return send(x, selector, atoms_of_text(text), result);
}

int32_t object_method_binbuf(void* x, t_symbol* selector, t_binbuf* source, t_atom* result) noexcept
{
    return send(x, selector, atoms_of_binbuf(source), result);
}

int32_t object_method_objval(void* x, t_symbol* selector, void* source, t_atom* result) noexcept
{
    return send(x, selector, atoms_of_object(source), result);
}

int32_t object_method_attrval(void* x, t_symbol* selector, t_symbol* attribute, void* source, t_atom* result) noexcept
{
    return send(x, selector, atoms_of_attribute(attribute, source), result);
}

int32_t object_method_format(void* x, t_symbol* selector, t_atom* result, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return send(x, selector, atoms, result);
}

// ---- both, for each type of plain values -------------------------------------------------------------------------------

#define VALUE(name, T)                                                                                                           \
    int32_t call_method_##name(t_method function, t_word a, t_word b, T value, t_word c) noexcept                                \
    {                                                                                                                            \
        return call(function, a, b, 1, &value, c);                                                                               \
    }                                                                                                                            \
    int32_t object_method_##name(void* x, t_symbol* selector, T value, t_atom* result) noexcept                                  \
    {                                                                                                                            \
        return send(x, selector, 1, &value, result);                                                                             \
    }
#define ARRAY(name, T)                                                                                                           \
    int32_t call_method_##name##_array(t_method function, t_word a, t_word b, int32_t count, T const* values, t_word c) noexcept \
    {                                                                                                                            \
        return call(function, a, b, count, values, c);                                                                           \
    }                                                                                                                            \
    int32_t object_method_##name##_array(void* x, t_symbol* selector, int32_t count, T const* values, t_atom* result) noexcept   \
    {                                                                                                                            \
        return send(x, selector, count, values, result);                                                                         \
    }
VALUE(long, int32_t)
VALUE(char, uint8_t)
VALUE(float, float)
VALUE(double, double)
VALUE(sym, t_symbol*)
ARRAY(long, int32_t)
ARRAY(char, uint8_t)
ARRAY(float, float)
ARRAY(double, double)
ARRAY(sym, t_symbol*)
ARRAY(obj, t_object*)
#undef VALUE
#undef ARRAY

// ---- making an object --------------------------------------------------------------------------------------------------

static void* make(t_symbol* name_space, t_symbol* name, const ReceivedAtoms& atoms)
{
    return object_new_typed(name_space, name, atoms.argc, atoms.argv);
}

void* object_new_parse(t_symbol* name_space, t_symbol* name, const char* text) noexcept
{
    return make(name_space, name, atoms_of_text(text));
}

void* object_new_binbuf(t_symbol* name_space, t_symbol* name, t_binbuf* source) noexcept
{
    return make(name_space, name, atoms_of_binbuf(source));
}

void* object_new_objval(t_symbol* name_space, t_symbol* name, void* source) noexcept
{
    return make(name_space, name, atoms_of_object(source));
}

void* object_new_attrval(t_symbol* name_space, t_symbol* name, t_symbol* attribute, void* source) noexcept
{
    return make(name_space, name, atoms_of_attribute(attribute, source));
}

void* object_new_format(t_symbol* name_space, t_symbol* name, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return make(name_space, name, atoms);
}

int32_t object_replaceargs(void* x, int32_t argc, t_atom* argv, int32_t keep_unmatched, int32_t keep_objects) noexcept
{
    auto* patcher = patcher_around(x);
    if (!patcher)
        return -1;
    auto arguments = atoms_of_attribute(sym::arguments, patcher);
    for (int32_t i = 0; i < argc; ++i)
        atom_substpoundarg(argv[i], std::span(arguments.argv, arguments.argc), '#', keep_unmatched, keep_objects);
    return 0;
}

// ---- setting an attribute ----------------------------------------------------------------------------------------------

static int32_t set(void* x, t_symbol* name, const ReceivedAtoms& atoms)
{
    return object_attr_setvalueof(x, name, atoms.argc, atoms.argv);
}

int32_t object_attr_setparse(void* x, t_symbol* name, const char* text) noexcept { return set(x, name, atoms_of_text(text)); }

int32_t object_attr_setbinbuf(void* x, t_symbol* name, t_binbuf* source) noexcept
{
    return set(x, name, atoms_of_binbuf(source));
}

int32_t object_attr_setobjval(void* x, t_symbol* name, void* source) noexcept { return set(x, name, atoms_of_object(source)); }

int32_t object_attr_setattrval(void* x, t_symbol* name, t_symbol* attribute, void* source) noexcept
{
    return set(x, name, atoms_of_attribute(attribute, source));
}

int32_t object_attr_setformat(void* x, t_symbol* name, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return set(x, name, atoms);
}

// ---- making an attribute -----------------------------------------------------------------------------------------------

t_attribute* attribute_new_atoms(const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept
{
    auto* a = attribute_new(name, type, flags, nullptr, nullptr);
    t_atom empty = as_atom(sym::empty);
    if (a && type == sym::symbol && argc <= 0)
        a->set(nullptr, 1, &empty);
    else if (a)
        a->set(nullptr, argc, argv);
    return a;
}

static t_attribute* make(const char* name, t_symbol* type, int32_t flags, const ReceivedAtoms& atoms)
{
    return attribute_new_atoms(name, type, flags, atoms.argc, atoms.argv);
}

t_attribute* attribute_new_parse(const char* name, t_symbol* type, int32_t flags, const char* text) noexcept
{
    return make(name, type, flags, atoms_of_text(text));
}

t_attribute* attribute_new_binbuf(const char* name, t_symbol* type, int32_t flags, t_binbuf* source) noexcept
{
    return make(name, type, flags, atoms_of_binbuf(source));
}

t_attribute* attribute_new_objval(const char* name, t_symbol* type, int32_t flags, void* source) noexcept
{
    return make(name, type, flags, atoms_of_object(source));
}

t_attribute* attribute_new_attrval(const char* name, t_symbol* type, int32_t flags, t_symbol* attribute, void* source) noexcept
{
    return make(name, type, flags, atoms_of_attribute(attribute, source));
}

t_attribute* attribute_new_format(const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return make(name, type, flags, atoms);
}

// ---- adding it to an object, a class, or an attribute of theirs ----------------------------------------------------------

// Frees the attribute when adding it has failed, and passes the error on.
static int32_t added(int32_t error, t_attribute* a)
{
    if (error && a)
        object_free(a);
    return a ? error : -1;
}

static int32_t add_to_object(void* x, t_attribute* a) { return added(object_addattr(x, a), a); }
static int32_t add_to_class(t_class* c, t_attribute* a) { return added(class_addattr(c, a), a); }
static int32_t add_to_object(void* x, t_symbol* attribute, t_attribute* a)
{
    return added(object_attr_addattr(x, attribute, a), a);
}
static int32_t add_to_class(t_class* c, t_symbol* attribute, t_attribute* a)
{
    return added(class_attr_addattr(c, attribute, a), a);
}

int32_t object_addattr_atoms(void* x, const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept
{
    return add_to_object(x, attribute_new_atoms(name, type, flags, argc, argv));
}

int32_t object_addattr_parse(void* x, const char* name, t_symbol* type, int32_t flags, const char* text) noexcept
{
    return add_to_object(x, attribute_new_parse(name, type, flags, text));
}

int32_t object_addattr_format(void* x, const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return add_to_object(x, make(name, type, flags, atoms));
}

int32_t class_addattr_atoms(t_class* c, const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept
{
    return add_to_class(c, attribute_new_atoms(name, type, flags, argc, argv));
}

int32_t class_addattr_parse(t_class* c, const char* name, t_symbol* type, int32_t flags, const char* text) noexcept
{
    return add_to_class(c, attribute_new_parse(name, type, flags, text));
}

int32_t class_addattr_format(t_class* c, const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return add_to_class(c, make(name, type, flags, atoms));
}

int32_t object_attr_addattr_atoms(
    void* x, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept
{
    return add_to_object(x, attribute, attribute_new_atoms(name, type, flags, argc, argv));
}

int32_t object_attr_addattr_parse(
    void* x, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, const char* text) noexcept
{
    return add_to_object(x, attribute, attribute_new_parse(name, type, flags, text));
}

int32_t object_attr_addattr_format(
    void* x, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return add_to_object(x, attribute, make(name, type, flags, atoms));
}

int32_t class_attr_addattr_atoms(
    t_class* c, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, int32_t argc, t_atom* argv) noexcept
{
    return add_to_class(c, attribute, attribute_new_atoms(name, type, flags, argc, argv));
}

int32_t class_attr_addattr_parse(
    t_class* c, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, const char* text) noexcept
{
    return add_to_class(c, attribute, attribute_new_parse(name, type, flags, text));
}

int32_t class_attr_addattr_format(
    t_class* c, t_symbol* attribute, const char* name, t_symbol* type, int32_t flags, const char* format, ...) noexcept
{
    FORMATTED(atoms, format)
    return add_to_class(c, attribute, make(name, type, flags, atoms));
}
