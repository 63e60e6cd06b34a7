#include <kiv/attrargs.h>
#include <kiv/coll.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/atomarray.h"
#include "core/atoms/known_symbols.h"
#include "core/base/thread_state.h"
#include "core/containers/dictionary.h"
#include "core/containers/dictionary_registry.h"
#include "core/hooks.h"
#include "core/messages/proxy.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "objects/dict/dict.h"

static t_linklist* all_dicts()
{
    static t_linklist* list = [] {
        auto* list = linklist_new();
        linklist_flags(list, OBJPTR_KEEP);
        return list;
    }();
    return list;
}

// ---- life --------------------------------------------------------------------------------------------------------
void t_dict::begin(kiv::Atoms arguments)
{
    auto leading = arguments.first(attr_args_offset(static_cast<int32_t>(arguments.size()), arguments.data()));
    t_symbol* chosen = leading.empty() ? sym::empty : atom_getsym(&leading[0]);
    attr_args_process(this, static_cast<int32_t>(arguments.size()), arguments.data());
    if (!dictionary)
        set_name(chosen);

    auto* saved = reinterpret_cast<t_dictionary*>(sym::hash_D->thing);
    t_dictionary* data = nullptr;
    if (object_classname_compare(saved, sym::dictionary) && dictionary_getdictionary(saved, sym::data, &data) == 0)
        dictionary_clone_to_existing(data, dictionary);
    if (leading.size() > 1)
        read(atom_getsym(&leading[1]));
    linklist_append(all_dicts(), this);
}

void t_dict::closed()
{
    linklist_chuckobject(all_dicts(), this);
    free_proxies(this);
    object_free(std::exchange(editor, nullptr));
    dictobj_release(std::exchange(dictionary, nullptr));
}

void t_dict::set_name(t_symbol* new_name)
{
    if (dictionary && new_name == name)
        return;
    auto* shared = dictobj_register(dictionary_new(), &new_name);
    if (!shared) {
        object_error(this, "%s is not the name of a dictionary", new_name->name);
        if (dictionary)
            return;
        new_name = nullptr;
        shared = dictobj_register(dictionary_new(), &new_name);
    }
    name = new_name;
    dictobj_release(std::exchange(dictionary, shared));
}

void t_dict::notify_modified()
{
    object_notify(dictionary, sym::modified, nullptr);
    object_notify(this, sym::modified, nullptr);
}

// ---- contents ----------------------------------------------------------------------------------------------------
void t_dict::clear()
{
    dictionary_clear(dictionary);
    notify_modified();
}

void t_dict::clone(t_symbol* other)
{
    if (other == name) {
        object_warn(this, "cannot clone dictionary '%s' to itself.", name->name);
        return;
    }
    if (auto* source = dictobj_findregistered_retain(other)) {
        dictionary_clone_to_existing(source, dictionary);
        dictobj_release(source);
    }
}

// A value to store. A dictionary is copied, since the one in a message belongs to the sender.
static t_atom own_value(const t_atom& value)
{
    if (value.type != ATOM_OBJECT)
        return value;
    t_dictionary* source = nullptr;
    if (object_classname_compare(value.o, sym::dictwrap))
        source = static_cast<t_dict*>(value.o)->dictionary;
    else if (atomisdictionary(&value))
        source = static_cast<t_dictionary*>(value.o);
    return source ? as_atom(static_cast<t_object*>(dictionary_clone(source))) : value;
}

// Stores values under a key. False when the objects that share the dictionary need no notification.
bool t_dict::store(AfterLock& after, t_dictionary* d, t_symbol* key, kiv::Atoms values)
{
    if (auto* entry = d->find(key))
        after.keep(entry->value);
    if (values.empty()) {
        dictionary_appendsym(d, key, sym::empty);
        return true;
    }
    if (values.size() > 1) {
        bool is_named = atom_getsym(&values[0]) == sym::dictionary;
        auto* named = is_named ? dictobj_findregistered_clone(atom_getsym(&values[1])) : nullptr;
        if (named)
            dictionary_appenddictionary(d, key, named);
        else
            dictionary_appendatoms(d, key, static_cast<int32_t>(values.size()), values.data());
        return !named;
    }
    t_atom value = own_value(values[0]);
    if (value.type >= ATOM_LONG && value.type <= ATOM_OBJECT)
        dictionary_appendatom(d, key, &value);
    else
        after.error("can't set key with this data type");
    return true;
}

bool t_dict::store_member(AfterLock& after, t_dictionary* d, t_symbol* key, int32_t index, kiv::Atoms values)
{
    if (values.size() != 1) {
        after.error("wrong number of values for setting array member %s", key->name);
        return false;
    }
    auto* entry = d->find(key);
    if (!entry)
        return true;
    entry->convert_strings();
    auto atoms = entry->atoms();
    if (static_cast<size_t>(index) >= atoms.size()) {
        after.error("index out of range for key %s", key->name);
        return false;
    }
    auto* array = atomisatomarray(&entry->value) ? static_cast<t_atomarray*>(entry->value.o) : nullptr;
    if (!array)
        return store(after, d, key, values);
    array->changed();
    t_atom former = std::exchange(atoms[index], own_value(values[0]));
    after.keep(former);
    if (former.type == ATOM_OBJECT && array->flags & ATOMARRAY_FLAG_OWNER)
        object_free(former.o);
    return true;
}

// The dictionary that was changed, with a reference for the caller, or null.
t_dictionary* t_dict::change(bool creates, kiv::Atoms atoms)
{
    t_dictionary* d;
    t_symbol* key;
    int32_t index = -1;
    AfterLock after(this);
    Access access(dictionary);
    if (atoms.empty() || find_place(after, dictionary, atoms[0], creates, &d, &key, &index) != 0)
        return nullptr;
    auto values = atoms.subspan(1);
    if (!(index < 0 ? store(after, d, key, values) : store_member(after, d, key, index, values)))
        return nullptr;
    object_retain(d);
    return d;
}

void t_dict::set(t_symbol* selector, kiv::Atoms atoms)
{
    auto* d = change(selector == sym::replace, atoms);
    if (!d)
        return;
    object_notify(d, sym::modified, nullptr);
    if (d != dictionary)
        object_notify(dictionary, sym::modified, nullptr);
    for (auto* x : elements<t_dict>(all_dicts()))
        if (x->name == name)
            object_notify(x, sym::modified, nullptr);
    dictobj_release(d);
}

// Appends values to an entry, whose single value becomes the first of an array. False when there is no such entry.
static bool append_values(t_dictionary* d, t_symbol* key, kiv::Atoms values)
{
    Access access(d);
    auto* entry = d->find(key);
    if (!entry || entry->atoms().empty())
        return false;
    if (!atomisatomarray(&entry->value)) {
        auto* array = atomarray_new(1, &entry->value);
        array->flags = entry->owns_object() ? ATOMARRAY_FLAG_OWNER : 0;
        entry->value = as_atom(static_cast<t_object*>(array));
        entry->flags = 0;
    }
    atomarray_appendatoms(static_cast<t_atomarray*>(entry->value.o), static_cast<int32_t>(values.size()), values.data());
    return true;
}

void t_dict::append(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty() || atoms[0].type != ATOM_SYMBOL)
        return;
    if (append_values(dictionary, atoms[0].s, atoms.subspan(1)))
        notify_modified();
    else
        set(sym::set, atoms);
}

void t_dict::remove(t_symbol* path)
{
    {
        AfterLock after(this);
        Access access(dictionary);
        t_dictionary* d;
        t_symbol* key;
        if (find_place(after, dictionary, as_atom(path), false, &d, &key, nullptr) != 0)
            return;
        auto* entry = d->find(key);
        if (!entry)
            return after.error("failed to remove key named '%s'", path->name);
        after.keep(entry->value);
        dictionary_deleteentry(d, key);
    }
    object_notify(dictionary, sym::modified, nullptr);
}

bool t_dict::contains(const t_atom& path)
{
    AfterLock after(this);
    Access access(dictionary);
    t_dictionary* d;
    t_symbol* key;
    return find_place(after, dictionary, path, false, &d, &key, nullptr) == 0 && dictionary_hasentry(d, key);
}

std::vector<t_symbol*> t_dict::keys(bool is_sorted)
{
    std::vector<t_symbol*> keys;
    {
        Access access(dictionary);
        for (auto* entry = dictionary->first(); entry; entry = entry->next)
            keys.push_back(entry->key);
    }
    if (is_sorted)
        symbolarray_sort(static_cast<int32_t>(keys.size()), keys.data());
    return keys;
}

static bool is_chosen(const t_symbol* name)
{
    std::string_view text = name->name;
    return text.size() != 10 || text[0] != 'u' || text.find_first_not_of("0123456789", 1) != text.npos;
}

std::vector<t_symbol*> dictionary_names(bool all)
{
    int32_t count = 0;
    t_symbol** found = nullptr;
    object_register_getnames(sym::dictionary, &count, &found);
    std::vector<t_symbol*> names(found, found + count);
    if (found)
        sysmem_freeptr(found);
    std::erase_if(names, [&](t_symbol* name) { return !all && !is_chosen(name); });
    symbolarray_sort(static_cast<int32_t>(names.size()), names.data());
    return names;
}

// ---- collections -------------------------------------------------------------------------------------------------
bool t_dict::find_coll(t_symbol* coll, t_coll_data*& data)
{
    data = reinterpret_cast<t_coll_data*>(coll->thing);
    if (!data)
        object_error(this, "%s is not an object reference", coll->name);
    else if (!object_classname_compare(data, gensym("colldata")) || data->name != coll)
        object_error(this, "%s is not a valid coll reference", coll->name);
    else
        return true;
    return false;
}

// Defers a method when this is not the main thread, which alone may change collections.
bool t_dict::is_deferred(t_method method, t_symbol* argument)
{
    if (on_main_thread())
        return false;
    hooks.call_later(this, method, argument, 0, nullptr);
    return true;
}

void t_dict::pull_from_coll(t_symbol* coll)
{
    auto again = +[](t_dict* x, t_symbol* coll) { x->pull_from_coll(coll); };
    t_coll_data* data;
    if (is_deferred(reinterpret_cast<t_method>(again), coll) || !find_coll(coll, data))
        return;
    for (auto* entry : elements<t_coll_entry>(data->entries)) {
        t_symbol* key = entry->flags & COLL_INDEX_SYMBOL ? entry->name
            : entry->flags & COLL_INDEX_INT              ? gensym(std::to_string(entry->index).c_str())
                                                         : nullptr;
        if (!key)
            continue;
        dictionary_deleteentry(dictionary, key);
        dictionary_appendatoms(dictionary, key, entry->count, entry->atoms);
    }
    notify_modified();
}

// Adds an entry's values to a message. A dictionary goes as the word "dictionary" and its name.
static void add_values(AtomList& message, t_dictionary* d, t_symbol* key)
{
    Access access(d);
    AtomList atoms;
    read_atoms(d, key, atoms);
    for (auto& atom : atoms) {
        if (!atomisdictionary(&atom)) {
            message.append(atom);
            continue;
        }
        message.append(as_atom(sym::dictionary));
        if (auto* name = dictobj_namefromptr(static_cast<t_dictionary*>(atom.o)))
            message.append(as_atom(name));
    }
}

void t_dict::push_to_coll(t_symbol* coll)
{
    auto again = +[](t_dict* x, t_symbol* coll) { x->push_to_coll(coll); };
    t_coll_data* data;
    if (is_deferred(reinterpret_cast<t_method>(again), coll) || !find_coll(coll, data))
        return;
    auto arguments = atoms_of(coll, 1);
    void* object = object_new_typed(sym::box, sym::coll, 2, arguments.data());
    if (!object)
        return;
    for (auto* key : keys(false)) {
        AtomList message;
        message.append(as_atom(key));
        add_values(message, dictionary, key);
        if (message.size() > 1)
            object_method_typed(object, sym::store, message.size(), message.data(), nullptr);
    }
    object_free(object);
}
