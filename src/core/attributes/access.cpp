#include "core/attributes/access.h"

#include <kiv/convenience.h>
#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/thrown.h>

#include <cstring>

#include "core/atoms/known_symbols.h"
#include "core/attributes/to_attribute.h"
#include "core/base/collector.h"
#include "core/classes/class.h"
#include "core/containers/hashtab.h"
#include "core/hooks.h"
#include "core/messages/working_for.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"

// ---- the tables that hold attributes -------------------------------------------------------------------------------

static t_attribute* in_table(t_hashtab* table, t_symbol* name)
{
    if (!table)
        return nullptr;
    Access access(table);
    auto* entry = table->find(name);
    return entry ? static_cast<t_attribute*>(entry->value) : nullptr;
}

t_hashtab* own_attributes(const void* x)
{
    auto* extra = extra_of(x);
    return extra ? extra->attributes.load(std::memory_order_acquire) : nullptr;
}

static bool has_name(const t_attribute* a) { return is_object(a) && a->name && a->name != sym::empty; }

int32_t class_addattr(t_class* given, t_attribute* attribute) noexcept
{
    if (!given || !has_name(attribute))
        return -2;
    auto* c = static_cast<Class*>(given);
    if (!c->attributes)
        c->attributes = hashtab_new(0);
    if (!c->attributes)
        return -1;
    object_attrhash_apply(attribute, static_cast<t_hashtab*>(class_extra_lookup(c, sym::sticky_attr)));
    hashtab_store(c->attributes, attribute->name, attribute);
    return 0;
}

t_attribute* class_attr_get(t_class* c, t_symbol* name) noexcept
{
    return c ? in_table(static_cast<Class*>(c)->attributes, name) : nullptr;
}

int32_t object_addattr(void* x, t_attribute* attribute) noexcept
{
    if (!x || !has_name(attribute))
        return -2;
    auto* table = table_in_extra(x, sym::attributes);
    if (!table)
        return -1;
    hashtab_store(table, attribute->name, attribute);
    object_notify(x, sym::attr_added, attribute);
    return 0;
}

int32_t object_deleteattr(void* x, t_symbol* name) noexcept
{
    if (!x || !name)
        return -2;
    auto* table = own_attributes(x);
    if (!table)
        return -1;
    if (auto* attribute = in_table(table, name)) {
        object_notify(x, sym::attr_deleted, attribute);
        if (hashtab_chuckkey(table, name) == 0)
            discard(attribute, freeobject);      // another thread may be reading from it
    }
    return 0;
}

int32_t object_chuckattr(void* x, t_symbol* name) noexcept
{
    if (!x || !name)
        return -2;
    auto* table = own_attributes(x);
    if (!table)
        return -1;
    hashtab_chuckkey(table, name);
    return 0;
}

int32_t object_attrhash_apply(void* attribute, t_hashtab* attributes) noexcept
{
    if (attribute && attributes)
        hashtab_funall(
            attributes,
            [](t_hashtab_entry* entry, void* x) -> t_word {
                object_addattr(x, static_cast<t_attribute*>(object_clone(entry->value)));
                return 0;
            },
            attribute);
    return 0;
}

// ---- finding by name -----------------------------------------------------------------------------------------------

static t_messlist* class_message(t_object* x, t_symbol* selector) { return class_of(x)->messages->find(selector); }

// Most objects carry nothing: they have no attributes of their own, and nobody listens to them.
static bool has_extra(const t_object* x) { return __atomic_load_n(&x->extra, __ATOMIC_ACQUIRE); }

t_attribute* object_attr_get(void* word, t_symbol* name) noexcept
{
    if (!is_object(word) || !name)
        return nullptr;
    auto* x = static_cast<t_object*>(word);
    if (auto* own = has_extra(x) ? in_table(own_attributes(x), name) : nullptr)
        return own;
    if (auto* shared = class_attr_get(class_of(x), name))
        return shared;
    auto* finder = class_message(x, sym::attr_get);
    return finder ? reinterpret_cast<t_attribute*>(kiv::call(finder->function, x, name)) : nullptr;
}

t_object* object_attr_gettarget(void* word, t_symbol* name)
{
    auto* x = static_cast<t_object*>(word);
    const auto none = reinterpret_cast<t_method>(method_false);
    auto& remembered = class_of(x)->attribute_target;
    auto finder = __atomic_load_n(&remembered, __ATOMIC_RELAXED);
    if (!finder) {
        auto* entry = class_message(x, sym::attr_gettarget);
        finder = entry ? entry->function : none;
        __atomic_store_n(&remembered, finder, __ATOMIC_RELAXED);
    }
    return finder == none ? x : reinterpret_cast<t_object*>(kiv::call(finder, x, name));
}

FoundAttribute find_attribute(void* x, t_symbol* name)
{
    auto* owner = static_cast<t_object*>(x);
    auto* attribute = object_attr_get(owner, name);
    if (!attribute && is_object(x)) {
        owner = hooks.object_in_box(owner);
        attribute = object_attr_get(owner, name);
    }
    auto* target = attribute ? object_attr_gettarget(owner, name) : nullptr;
    return target ? FoundAttribute { attribute, owner, target } : FoundAttribute {};
}

t_symbol* changed_attribute(t_symbol* message, void* data)
{
    return message == sym::attr_modified ? to_attribute::getname(data) : nullptr;
}

// The attribute that a selector reads or sets. The text after "get" need not be anybody's name.
static t_symbol* attribute_name(t_symbol* selector, int32_t* is_get)
{
    *is_get = std::strncmp(selector->name, "get", 3) == 0;
    int32_t bucket = 0;
    return *is_get ? gensym_lookup(selector->name + 3, &bucket) : selector;
}

static t_method accessor(t_attribute* found, int32_t is_get, t_attribute** attribute)
{
    *attribute = found;
    if (!found)
        return nullptr;
    return is_get ? reinterpret_cast<t_method>(found->getter_in_use()) : reinterpret_cast<t_method>(found->setter_in_use());
}

t_method class_attr_method(t_class* c, t_symbol* selector, t_attribute** attribute, int32_t* is_get) noexcept
{
    auto* name = attribute_name(selector, is_get);
    return accessor(name ? class_attr_get(c, name) : nullptr, *is_get, attribute);
}

t_method object_attr_method(void* x, t_symbol* selector, t_attribute** attribute, int32_t* is_get) noexcept
{
    *attribute = nullptr;
    *is_get = 0;
    auto* c = object_class(x);
    if (!c || c->flags & CLASS_FLAG_NO_ATTR_MESSAGES)
        return nullptr;
    if (auto shared = class_attr_method(c, selector, attribute, is_get))
        return shared;
    auto* name = attribute_name(selector, is_get);
    return accessor(name ? in_table(own_attributes(x), name) : nullptr, *is_get, attribute);
}

static void append_names(std::vector<t_symbol*>& names, t_hashtab* table, t_class* but_those_of)
{
    int32_t count = 0;
    t_symbol** keys = nullptr;
    hashtab_getkeys(table, &count, &keys);
    for (int32_t i = 0; i < count; ++i)
        if (!but_those_of || !class_attr_get(but_those_of, keys[i]))
            names.push_back(keys[i]);
    sysmem_freeptr(keys);
}

int32_t object_attr_getnames(void* word, int32_t* count, t_symbol*** names) noexcept
{
    if (!count || !names)
        return -2;
    *count = 0;
    *names = nullptr;
    if (!is_object(word) || object_class(word)->flags & CLASS_FLAG_NO_ATTR_MESSAGES)
        return 0;
    auto* x = static_cast<t_object*>(word);
    if (auto* lister = class_message(x, sym::attr_getnames))
        return static_cast<int32_t>(kiv::call(lister->function, x, count, names));

    std::vector<t_symbol*> found;
    append_names(found, class_of(x)->attributes, nullptr);
    append_names(found, own_attributes(x), class_of(x));
    if (found.empty())
        return 0;
    *names = static_cast<t_symbol**>(sysmem_newptr(found.size() * sizeof(t_symbol*)));
    if (!*names)
        return -4;
    std::copy(found.begin(), found.end(), *names);
    *count = static_cast<int32_t>(found.size());
    return 0;
}

int32_t object_attr_usercanget(void* x, t_symbol* name) noexcept
{
    auto* a = object_attr_get(x, name);
    return a && a->user_can_get();
}

int32_t object_attr_usercanset(void* x, t_symbol* name) noexcept
{
    auto* a = object_attr_get(x, name);
    return a && a->user_can_set();
}

// ---- reading and writing -------------------------------------------------------------------------------------------

template<class Call> static int32_t call_accessor(void* x, Call call)
{
    return kiv::call_watched([x] { return object_classname(x); }, call);
}

int32_t object_attr_getvalueof(void* x, t_symbol* name, int32_t* argc, t_atom** argv) noexcept
{
    auto found = find_attribute(x, name);
    return found.attribute ? call_accessor(found.target, [&] { return found.attribute->get(found.target, argc, argv); }) : -1;
}

static void notify_modified(void* word, t_attribute* attribute)
{
    auto* x = static_cast<t_object*>(word);
    if (is_object(x) && has_extra(x))
        object_notify(x, sym::attr_modified, attribute);
}

int32_t object_attr_setvalueof(void* x, t_symbol* name, int32_t argc, t_atom* argv) noexcept
{
    auto found = find_attribute(x, name);
    if (!found.attribute)
        return -1;
    WorkingFor owner(static_cast<t_object*>(found.target));      // whoever sets it: a file's name means the one beside the owner
    int32_t result = call_accessor(found.target, [&] { return found.attribute->set(found.target, argc, argv); });
    notify_modified(x, found.attribute);
    if (found.owner == x && found.target != x)
        notify_modified(found.target, found.attribute);
    return result;
}

int32_t object_attr_touch(void* x, t_symbol* name) noexcept
{
    auto* attribute = object_attr_get(x, name);
    return attribute ? object_notify(x, sym::attr_modified, attribute) : -1;
}

int32_t object_attr_touch_parse(void* x, const char* names) noexcept
{
    ReceivedAtoms parsed;
    atom_setparse(&parsed.argc, &parsed.argv, names);
    for (int32_t i = 0; i < parsed.argc; ++i)
        object_attr_touch(x, atom_getsym(parsed.argv + i));
    return -1;
}

int32_t object_attr_getdump(void* word, t_symbol* selector, int32_t, t_atom*) noexcept
{
    auto* x = static_cast<t_object*>(word);
    auto* dump = is_object(x) && std::strlen(selector->name) > 3 ? class_message(x, sym::dumpout) : nullptr;
    if (!dump)
        return 0;
    auto* name = gensym(selector->name + 3);
    ReceivedAtoms value;
    object_attr_getvalueof(x, name, &value.argc, &value.argv);
    kiv::call(dump->function, x, name, t_word(value.argc), value.argv);
    return 0;
}

int32_t attr_typedfun_set(void* x, t_attribute* attribute, int32_t argc, t_atom* argv) noexcept
{
    if (!attribute)
        return -2;
    auto* described = object_attr_getobj(attribute, sym::typedfun);
    auto* entry = object_classname_compare(described, sym::method_object) ? method_object_getmesslist(described) : nullptr;
    if (entry)
        object_method_typedfun(x, entry, entry->selector, argc, argv, nullptr);
    else
        error("attr_typedfun_set: no method object");
    return 0;
}

// ---- marks and copies of one object --------------------------------------------------------------------------------

int32_t object_attr_setdisabled(void* x, t_symbol* name, int32_t flag) noexcept
{
    auto* attribute = object_attr_get(x, name);
    if (!attribute)
        return -1;
    hashtab_storelong(table_in_extra(x, sym::disabledattrs, OBJPTR_DATA), name, flag != 0);
    object_notify(x, sym::attr_setdisabled, attribute);
    return 0;
}

int32_t object_attr_getdisabled(void* x, t_symbol* name) noexcept
{
    t_hashtab* marks = nullptr;
    object_obex_lookup(x, sym::disabledattrs, &marks);
    if (!marks)
        return object_attr_attr_getlong(name, x, sym::disabled) != 0;
    int32_t flag = 0;
    hashtab_lookuplong(marks, name, &flag);
    return flag != 0;
}

int32_t object_attr_enforcelocal(void* x, t_symbol* name) noexcept
{
    if (in_table(own_attributes(x), name))
        return 0;
    if (auto* shared = object_attr_get(x, name)) {
        auto* copy = static_cast<t_attribute*>(object_clone(shared));
        if (object_addattr(x, copy) == 0)
            return 0;
        if (copy)
            object_free(copy);
    }
    error("object_attr_enforcelocal: could not enforce %s in %s", name_of(name), object_classname(x)->name);
    return -1;
}

int32_t object_attr_freeze(void* x, t_symbol* name, int32_t flag)
{
    auto* attribute = object_attr_get(x, name);
    bool has_mark = object_attr_get(attribute, sym::frozen);
    if (!attribute || (!has_mark && !flag))
        return -1;
    ReceivedAtoms value;
    if (flag)
        object_attr_getvalueof(x, name, &value.argc, &value.argv);
    if (has_mark) {
        object_attr_setlong(attribute, sym::frozen, flag);
        if (flag)
            object_attr_setvalueof(attribute, sym::freezevalue, value.argc, value.argv);
        if (flag && object_attr_get(attribute, sym::autofrozen))      // from now on by the user
            object_attr_setlong(attribute, sym::autofrozen, 0);
    } else {
        t_atom one = as_atom(1);
        object_attr_addattr_atoms(x, name, "freezevalue", sym::atom, 0, value.argc, value.argv);
        object_attr_addattr_atoms(x, name, "frozen", sym::char_, 0, 1, &one);
        attribute = object_attr_get(x, name);      // now the object's own copy of the attribute
    }
    object_notify(x, sym::attr_freeze, attribute);
    return 0;
}

int32_t object_attr_getvalueof_frozen(t_symbol* name, void* x, int32_t frozen, int32_t* argc, t_atom** argv)
{
    if (object_attr_attr_getlong(name, x, sym::frozen))
        return object_attr_getvalueof(object_attr_get(x, name), sym::freezevalue, argc, argv);
    return frozen ? -1 : object_attr_getvalueof(x, name, argc, argv);
}
