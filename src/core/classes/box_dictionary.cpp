#include "core/classes/box_dictionary.h"

#include <kiv/attrargs.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/containers/dictionary.h"
#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/evaluate.h"

// ---- attributes --------------------------------------------------------------------------------------------------
int32_t dictionary_appendattribute(t_dictionary* d, t_symbol* key, t_symbol* attribute, void* x) noexcept
{
    return dictionary_appendattribute_ex(x, attribute, d, key, false);
}

// What the attribute holds stays the object's: none of it is freed with the dictionary.
int32_t dictionary_appendattribute_ex(void* x, t_symbol* attribute, t_dictionary* d, t_symbol* key, int32_t frozen) noexcept
{
    auto* a = object_attr_get(x, attribute);
    if (!a)
        return -1;
    ReceivedAtoms value;
    int32_t result = frozen ? object_attr_getvalueof_frozen(attribute, x, false, &value.argc, &value.argv)
                            : object_attr_getvalueof(x, attribute, &value.argc, &value.argv);
    if (result != 0 || value.argc <= 0)
        return result;
    if (value.argc > 1 || object_classname(a) == sym::attr_offset_array)
        return dictionary_appendatoms_flags(d, key, value.argc, value.argv, OBJPTR_KEEP);
    return dictionary_appendatom_flags(d, key, value.argv, OBJPTR_KEEP);
}

static int32_t set_from(t_dictionary* d, t_symbol* key, t_symbol* attribute, void* x)
{
    AtomList atoms;
    return read_atoms(d, key, atoms) ? object_attr_setvalueof(x, attribute, atoms.size(), atoms.data()) : -1;
}

int32_t dictionary_getattribute(t_dictionary* d, t_symbol* key, t_symbol* attribute, void* x) noexcept
{
    if (d && dictionary_hasentry(d, key))
        return set_from(d, key, attribute, x);
    auto* c = object_class(x);
    return set_from(c ? static_cast<t_dictionary*>(class_extra_lookup(c, sym::prototype)) : nullptr, key, attribute, x);
}

// Whether a value from elsewhere could be meant for an attribute with this present value.
static bool fits(std::span<const t_atom> value, std::span<const t_atom> present, t_symbol* style)
{
    if (value.size() != present.size())
        return false;
    if (value.size() == 1 && style == sym::onoff)
        return value[0].type == ATOM_LONG && value[0].l <= 1;
    if (value.size() == 4 && style == sym::rgba)
        return value[0].type == ATOM_FLOAT
            && std::all_of(value.begin(), value.end(), [](const t_atom& a) { return atom_getfloat(&a) <= 1; });
    auto kind = [](const t_atom& a) -> int { return a.type == ATOM_FLOAT ? int(ATOM_LONG) : a.type; };
    return std::equal(value.begin(), value.end(), present.begin(), [&](auto& a, auto& b) { return kind(a) == kind(b); });
}

int32_t object_attr_setfromdictionary(t_dictionary* d, void* x, t_symbol* attribute) noexcept
{
    if (!d)
        return -1;
    if (dictionary_hasentry(d, attribute))
        return set_from(d, attribute, attribute, x);
    auto* a = object_attr_get(x, attribute);
    t_symbol* style = a ? object_attr_getsym(a, sym::style) : nullptr;
    ReceivedAtoms present;
    if (!a || object_attr_getvalueof(x, attribute, &present.argc, &present.argv) != 0)
        return -1;
    DictionaryWalk walk(d);
    while (auto* entry = walk.next()) {
        AtomList value;
        if (read_atoms(d, entry->key, value) && fits(value, { present.argv, size_t(present.argc) }, style))
            return object_attr_setvalueof(x, attribute, value.size(), value.data());
    }
    return -1;
}

// ---- arguments ---------------------------------------------------------------------------------------------------
static std::string text_of(t_atom& atom)
{
    return atomisstring(&atom) ? plain_text(atom) : atoms_text({ &atom, 1 }, ATOM_TEXT_PLAIN);
}

int32_t dictionary_getatoms_poundargs(
    t_dictionary* d, t_symbol* key, int32_t argc, const t_atom* argv, int32_t* old_argc, t_atom** old_argv) noexcept
{
    bool wants_old = old_argc && old_argv;
    if (wants_old) {
        *old_argc = 0;
        *old_argv = nullptr;
    }
    if (!d)
        return 0;
    Access access(d);
    auto* entry = d->find(key);
    if (!entry)
        return 0;
    std::span<const t_atom> arguments(argv, static_cast<size_t>(std::max(argc, 0)));
    AtomList former;
    bool has_changed = false;
    for (auto& atom : entry->atoms()) {
        t_atom old = atom;
        if (atomisstring(&old))
            atom_setsym(&old, atom_getsym(&old));      // the string is freed when it is replaced
        former.append(old);
        if (atom_substpoundarg(atom, arguments, '#', false, false))
            has_changed |= text_of(atom) != old.s->name;
    }
    if (has_changed && wants_old)
        atoms_copyout(old_argc, old_argv, former.size(), former.data());
    return has_changed;
}

// ---- text --------------------------------------------------------------------------------------------------------
t_dictionary* dictionary_fromtext(const char* text) noexcept
{
    auto* d = dictionary_new();
    auto atoms = atoms_parsetext(text ? text : "");
    if (d && !atoms.empty())
        attr_args_dictionary(d, static_cast<int32_t>(atoms.size()), atoms.data());
    return d;
}

t_dictionary* dictionary_vsprintf(const char* format, va_list arguments) noexcept
{
    va_list copy;
    va_copy(copy, arguments);
    std::string text(std::max(0, std::vsnprintf(nullptr, 0, format, copy)), 0);
    va_end(copy);
    std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    return dictionary_fromtext(text.c_str());
}

t_dictionary* dictionary_sprintf(const char* format, ...) noexcept
{
    va_list arguments;
    va_start(arguments, format);
    auto* d = dictionary_vsprintf(format, arguments);
    va_end(arguments);
    return d;
}

// The text goes into the dictionary as it was typed; only what begins with "newobj" may set attributes of the box itself.
t_dictionary* boxtext_todictionary(const char* text) noexcept
{
    std::string_view typed = text ? text : "";
    constexpr std::string_view box_class = "newobj";
    if (typed.starts_with(box_class) && (typed.size() == box_class.size() || typed[box_class.size()] == ' '))
        return dictionary_fromtext(("@kivclass " + std::string(typed)).c_str());
    auto* d = dictionary_new();
    dictionary_appendsym(d, sym::kivclass, sym::newobj);
    dictionary_appendstring(d, sym::text, typed.data());
    return d;
}

// ---- new boxes ---------------------------------------------------------------------------------------------------
void* newobject_fromdictionary(void* patcher, t_dictionary* d) noexcept
{
    if (!is_object(patcher)) {
        object_warn(nullptr, "method %s called on invalid object", sym::newobject->name);
        return nullptr;
    }
    t_atom argument, made;
    atom_setobj(&argument, d);
    auto* entry = typedmess_lookup(patcher, sym::newobject, true);
    int32_t result = object_method_typedfun(patcher, entry, sym::newobject, 1, &argument, &made);
    return result == 0 ? atom_getobj(&made) : nullptr;
}

static void* new_box(void* patcher, t_dictionary* box)
{
    auto* d = dictionary_new();
    dictionary_appenddictionary(d, sym::box, box);
    auto* made = newobject_fromdictionary(patcher, d);
    object_free(d);
    return made;
}

void* newobject_sprintf(void* patcher, const char* format, ...) noexcept
{
    va_list arguments;
    va_start(arguments, format);
    auto* box = dictionary_vsprintf(format, arguments);
    va_end(arguments);
    return new_box(patcher, box);
}

void* newobject_fromboxtext(const char* text, void* patcher) noexcept { return new_box(patcher, boxtext_todictionary(text)); }

void* newobject(void* patcher, std::initializer_list<BoxEntry> entries)
{
    auto* box = dictionary_new();
    for (auto& [key, values] : entries) {
        if (values.size() == 1)
            dictionary_appendatom(box, key, values.begin());
        else
            dictionary_appendatoms(box, key, static_cast<int32_t>(values.size()), values.begin());
    }
    return new_box(patcher, box);
}
