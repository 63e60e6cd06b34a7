#include <kiv/attrargs.h>

#include <kiv/atomarray.h>
#include <kiv/dictionary.h>
#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/string.h>

#include "core/atoms/atom.h"
#include "core/attributes/access.h"
#include "core/classes/class.h"

static bool names_attribute(const t_atom& a) { return a.type == ATOM_SYMBOL && a.s && a.s->name[0] == '@'; }

int32_t attr_args_offset(int32_t argc, const t_atom* argv) noexcept
{
    if (!argv || argc <= 0)
        return argc;
    return static_cast<int32_t>(std::find_if(argv, argv + argc, names_attribute) - argv);
}

// Calls handle(name, count, atoms) for each attribute among the arguments.
template<class Atom, class Handle> static void for_each_attribute(int32_t argc, Atom* argv, Handle handle)
{
    for (int32_t at = attr_args_offset(argc, argv); argv && at < argc;) {
        auto* name = gensym(argv[at++].s->name + 1);
        int32_t count = attr_args_offset(argc - at, argv + at);
        handle(name, count, argv + at);
        at += count;
    }
}

// Sets an attribute as the message of that name would: a method of the class comes first.
static void set_by_message(void* x, t_symbol* name, int32_t argc, t_atom* argv)
{
    auto* entry = class_of(static_cast<t_object*>(x))->messages->find(name);
    if (!entry || object_method_typedfun(x, entry, name, argc, argv, nullptr))
        object_attr_setvalueof(x, name, argc, argv);
}

void attr_args_process(void* x, int32_t argc, t_atom* argv) noexcept
{
    for_each_attribute(argc, argv, [&](t_symbol* name, int32_t count, t_atom* values) {
        if (object_attr_usercanset(x, name))
            set_by_message(x, name, count, values);
        else
            error("%s: \"%s\" is not a valid attribute argument", object_classname(x)->name, name->name);
    });
}

void attr_args_dictionary(t_dictionary* d, int32_t argc, const t_atom* argv) noexcept
{
    for_each_attribute(argc, argv, [&](t_symbol* name, int32_t count, const t_atom* values) {
        if (count == 0)
            return;
        t_atom value = *values;
        if (count > 1) {
            auto* array = atomarray_new(count, values);
            atomarray_flags(array, ATOMARRAY_FLAG_OWNER);
            atom_setobj(&value, array);
        }
        dictionary_appendatom_flags(d, name, &value, 0);
    });
}

// ---- dictionaries of values ----------------------------------------------------------------------------------------

static bool takes_from_dictionary(const t_attribute* a) { return a && !(a->flags & ATTR_FLAG_NODICT); }

static t_word set_from_entry(t_dictionary_entry* entry, void* x)
{
    auto* name = dictionary_entry_getkey(entry);
    auto* attribute = object_attr_get(x, name);
    if (!takes_from_dictionary(attribute))
        return 0;
    t_atom value;
    dictionary_entry_getvalue(entry, &value);
    if (atomisatomarray(&value) && !object_attr_getlong(attribute, sym::atomarray)) {
        int32_t argc = 0;
        t_atom* argv = nullptr;
        dictionary_entry_getvalues(entry, &argc, &argv);
        AtomList values(argc, argv);      // copied, since a listener may change the array
        object_attr_setvalueof(x, name, values.size(), values.data());
        return 0;
    }
    if (value.type == ATOM_SYMBOL || atomisstring(&value))
        value = as_atom(atom_getsym(&value));
    object_attr_setvalueof(x, name, 1, &value);
    return 0;
}

int32_t attr_dictionary_process(void* x, t_dictionary* d) noexcept
{
    dictionary_funall(d, set_from_entry, x);
    return 0;
}

int32_t attr_dictionary_check(void* x, t_dictionary* d) noexcept
{
    dictionary_funall(
        d,
        [](t_dictionary_entry* entry, void* x) -> t_word {
            auto* name = dictionary_entry_getkey(entry);
            if (name != sym::hash_P && !takes_from_dictionary(object_attr_get(x, name)))
                object_error(x, "invalid attribute %s", name->name);
            return 0;
        },
        x);
    return 0;
}
