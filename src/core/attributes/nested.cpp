// An attribute's own attributes, such as "label" and "style". One on a class's attribute holds for all its objects.
#include <kiv/convenience.h>
#include <kiv/translation.h>

#include <span>
#include <sstream>

#include "core/atoms/atom.h"
#include "core/attributes/access.h"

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

// ---- all at once -----------------------------------------------------------------------------------------------------

static void describe(t_attribute* a, const char* property, t_symbol* text)
{
    t_atom value = as_atom(text);
    object_addattr_atoms(a, property, sym::symbol, 0, 1, &value);
}

static void add_choices(t_attribute* a, const char* text)
{
    ReceivedAtoms choices([&](int32_t* argc, t_atom** argv) { atom_setparse(argc, argv, text); });
    for (auto& choice : std::span(choices.argv, static_cast<size_t>(choices.argc)))
        if (choice.type == ATOM_SYMBOL)
            choice.s = symbol_tr(choice.s);
    object_addattr_atoms(a, "enumvals", sym::atom, 0, choices.argc, choices.argv);
}

void class_attr_describe(t_class* c, const char* attribute, const kiv::About& about) noexcept
{
    auto* a = class_attr_get(c, gensym(attribute));
    if (!a)
        return;
    if (about.label)
        describe(a, "label", gensym_tr(about.label));
    if (about.category)
        describe(a, "category", gensym_tr(about.category));
    if (about.style)
        describe(a, "style", gensym(about.style));
    if (about.choices)
        add_choices(a, about.choices);
    if (about.default_value)
        object_addattr_parse(a, "default", a->type, 0, about.default_value);
    if (about.user_default)
        object_addattr_parse(a, "defaultname", a->type, 0, about.user_default);
    std::istringstream marks(about.marks ? about.marks : "");
    t_atom yes = as_atom(1);
    for (std::string mark; marks >> mark;)
        object_addattr_atoms(a, mark.c_str(), sym::long_, 0, 1, &yes);
}
