#include "core/classes/prototype.h"

#include <kiv/attrargs.h>
#include <kiv/hashtab.h>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/hooks.h"
#include "core/messages/dispatch.h"
#include "core/messages/to_patcher.h"

t_dictionary* dictionary_prototypefromclass(t_class* c) noexcept
{
    if (!c)
        return nullptr;
    if (auto* known = class_extra_lookup(c, sym::prototype))
        return static_cast<t_dictionary*>(known);
    auto* d = dictionary_new();
    dictionary_readonly(d, true);
    class_extra_storeflags(c, sym::prototype, d, 0);
    return d;
}

t_dictionary* class_cloneprototype(t_class* c) noexcept
{
    auto* d = dictionary_clone(dictionary_prototypefromclass(c));
    dictionary_readonly(d, true);
    return d;
}

// The user's defaults, those of the patcher first, go before what the class itself says.
int32_t dictionary_prototype_withdefaults(t_dictionary* d, t_class* c) noexcept
{
    if (!d || !c)
        return -1;
    t_object* patchers = nullptr;
    if (auto* patcher = sym::hash_P->thing)
        object_obex_lookup(patcher, sym::defaults, &patchers);
    auto* overridden = to_defaults::createoverridenprototype(patchers, c);
    auto* prototype = overridden ? overridden : dictionary_prototypefromclass(c);
    bool has_old_rect = dictionary_hasentry(d, sym::rect);      // which says where a box stands
    for (auto* key : keys_lacking(prototype, d)) {
        if (key == sym::patching_rect && has_old_rect)
            continue;
        t_atom value;
        bool is_users = (patchers && hooks.default_value(patchers, c->name, key, &value))
            || hooks.default_value(nullptr, c->name, key, &value);
        if (!is_users && dictionary_getatom(prototype, key, &value) != 0)
            continue;
        clone_object_in(value, key, "dictionary_copyunique_defaults_cb");
        dictionary_appendatom(d, key, &value);
    }
    if (overridden)
        object_free(overridden);
    return 0;
}

// Stores an attribute's default, which is kept in a nested attribute.
static t_word store_default(void* word, void* c)
{
    auto* attribute = static_cast<t_attribute*>(word);
    bool is_plain = object_attr_get(attribute, sym::default_);
    if (!is_plain && !object_attr_get(attribute, sym::defaultname))
        return 0;
    dictionary_appendattribute(dictionary_prototypefromclass(static_cast<t_class*>(c)), attribute->name,
        is_plain ? sym::default_ : sym::defaultname, attribute);
    if (!is_plain)
        hooks.define_default(static_cast<t_class*>(c), attribute);
    return 0;
}

void store_prototype(t_class* c) { hashtab_objfunall(static_cast<Class*>(c)->attributes, store_default, c); }

// ---- constructors that take a dictionary -------------------------------------------------------------------------
static t_dictionary* new_arguments(t_object* patcher, t_class* c)
{
    auto* overridden = to_patcher::getoverriddenprototype(patcher, c);
    auto* d = overridden ? dictionary_clone(overridden) : class_cloneprototype(c);
    if (patcher)
        dictionary_appendobject_flags(d, sym::hash_P, patcher, OBJPTR_KEEP);
    return d;
}

static void add_arguments(t_dictionary* d, t_class* c, int32_t argc, t_atom* argv, int32_t flag)
{
    if (argc <= 0)
        return;
    bool wants_all = c->flags & CLASS_FLAG_ALL_ARGUMENTS || flag & 1;
    if (auto* entry = class_mess(c, sym::stdargs))
        kiv::call(entry->function, d, c->name, t_word(wants_all ? argc : attr_args_offset(argc, argv)), argv);
    attr_args_dictionary(d, argc, argv);
}

t_dictionary* object_dictionary_fromnewargs(
    t_object* patcher, t_class* c, int32_t argc, t_atom* argv, int32_t flag, char* was_made) noexcept
{
    auto* given = object_dictionaryarg(argc, argv);
    auto* d = given ? given : new_arguments(patcher, c);
    if (given) {
        dictionary_prototype_withdefaults(d, c);
        --argc;
        ++argv;
    }
    add_arguments(d, c, argc, argv, flag);
    if (was_made)
        *was_made = !given;
    return d;
}

t_word construct_from_dictionary(t_class* c, int32_t argc, t_atom* argv, int32_t flag)
{
    char was_made = 0;
    auto* d = object_dictionary_fromnewargs(sym::hash_P->thing, c, argc, argv, flag, &was_made);
    if (!d)
        return 0;
    t_atom argument;
    atom_setobj(&argument, d);
    bool is_ui = c->flags & CLASS_FLAG_UI;
    t_object* former = sym::hash_D->thing;
    if (is_ui)
        sym::hash_D->thing = d;
    t_word made = call_constructor(c, 1, &argument);
    if (is_ui)
        sym::hash_D->thing = former;
    if (was_made)
        object_free(d);
    return made;
}
