#include <kiv/attrargs.h>
#include <kiv/coll.h>
#include <kiv/contents.h>
#include <kiv/deferred.h>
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
#include "core/messages/proxy.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "objects/dict/dict.h"
#include "patcher/document/contents.h"
#include "patcher/model/patcher.h"

// ---- life --------------------------------------------------------------------------------------------------------
void t_dict::begin(kiv::Atoms arguments)
{
    auto leading = arguments.first(attr_args_offset(static_cast<int32_t>(arguments.size()), arguments.data()));
    auto* around = sym::hash_D->thing;
    auto* saved = object_classname_compare(around, sym::dictionary) ? reinterpret_cast<t_dictionary*>(around) : nullptr;
    t_symbol* chosen = leading.empty() ? sym::empty : atom_getsym(&leading[0]);
    t_object* box = nullptr;
    bool is_saved = object_obex_lookup(this, sym::hash_B, &box) == 0;      // else it belongs to the object in the box
    if (is_saved)
        dictionary_getsym(dictionary_in(saved, sym::saved_object_attributes), sym::name, &chosen);
    attr_args_process(this, static_cast<int32_t>(arguments.size()), arguments.data());
    if (!m_dictionary)
        set_name(chosen);

    auto* entries = dictionary_in(saved, sym::data);
    m_saved_entries = entries ? std::hash<std::string>()(json_of(entries)) | 1 : 0;
    m_file = leading.size() > 1 ? atom_getsym(&leading[1]) : sym::empty;
    if ((!entries && leading.size() < 2) || !brings_entries())
        return;
    bool replaces_embedded = is_embedded_elsewhere();
    if (entries)
        replace_entries(entries);
    else if (read(m_file) != 0)
        return;
    if (replaces_embedded)
        object_warn(this, "%s: what this box brings replaces what another document has embedded", name()->name);
}

// Whether there is something under the name that another open document keeps.
bool t_dict::is_embedded_elsewhere()
{
    auto is_embedded_by = [own = top_patcher_of(this)](
                              t_dict* x) { return object_attr_getchar(x, sym::embed) && top_patcher_of(x) != own; };
    return dictionary_getentrycount(reference().get()) > 0 && std::ranges::any_of(namesakes.all(name()), is_embedded_by);
}

// A copy brings nothing over what is stored under the name. It reads no file either when others have emptied that, or it was empty itself.
bool t_dict::brings_entries()
{
    auto place = m_saved_entries ? "" : place_of_file();
    if (m_saved_entries ? box_comes_back() : !begins_with_file(this, m_file, place))
        return false;
    auto others = namesakes.all(name());
    std::erase(others, this);
    if (box_is_copy())
        return dictionary_getentrycount(reference().get()) == 0 && (m_saved_entries || others.empty());
    if (m_saved_entries)
        return std::ranges::find(others, m_saved_entries, &t_dict::m_saved_entries) == others.end();
    return place.empty() || std::ranges::find(others, place, &t_dict::place_of_file) == others.end();
}

void t_dict::replace_entries(t_dictionary* d)
{
    namesakes.will_replace(this, Entries { reference_to(d) });
    dictionary_clone_to_existing(d, reference().get());
}

void t_dict::closed()
{
    m_writes.finish();
    free_proxies(this);
    end_editing();
    take(nullptr, name());
}

t_symbol* t_dict::name() const
{
    Locked locked(m_lock);
    return m_name;
}

OwnedDictionary t_dict::reference() const
{
    OwnedDictionary d;
    {
        Locked locked(m_lock);
        d = reference_to(m_dictionary.get());
    }
    return d ? std::move(d) : OwnedDictionary(dictionary_new());
}

void t_dict::take(OwnedDictionary d, t_symbol* new_name)
{
    namesakes.remove(this);
    if (d)
        namesakes.add(this, new_name);
    Locked locked(m_lock);
    m_name = new_name;
    m_dictionary.swap(d);
}

void t_dict::set_name(t_symbol* new_name)
{
    auto* former = name();
    if (new_name == former)
        return;
    OwnedDictionary shared(dictobj_register(dictionary_new(), &new_name));
    if (!shared) {
        object_error(this, "%s is not the name of a dictionary", new_name->name);
        if (former)
            return;
        new_name = nullptr;
        shared.reset(dictobj_register(dictionary_new(), &new_name));
    }
    take(std::move(shared), new_name);
}

t_dict::Entries t_dict::entries()
{
    take_typed_text();
    return { OwnedDictionary(dictionary_clone(reference().get())) };
}

// Nobody hears of it but those that show the dictionary.
void t_dict::set_entries(const Entries& former)
{
    auto d = reference();
    dictionary_clone_to_existing(former.copy.get(), d.get());
    object_notify(d.get(), sym::modified, nullptr);
}

t_dict::Entries t_dict::taken_back(const Entries& brought, const Entries& former)
{
    OwnedDictionary next(dictionary_clone(former.copy.get()));
    repeat_changes(next.get(), brought.copy.get(), entries().copy.get());
    return { std::move(next) };
}

static size_t size_of(t_dictionary* d)
{
    size_t sum = sizeof(t_dictionary);
    DictionaryWalk walk(d);
    while (auto* entry = walk.next()) {
        sum += sizeof(DictionaryEntry) + entry->atoms().size_bytes();
        for (auto& atom : entry->atoms())
            if (atomisdictionary(&atom))
                sum += size_of(static_cast<t_dictionary*>(atom.o));
    }
    return sum;
}

size_t t_dict::Entries::bytes() const { return size_of(copy.get()); }

void t_dict::notify_modified()
{
    object_notify(reference().get(), sym::modified, nullptr);
    object_notify(this, sym::modified, nullptr);
}

// ---- contents ----------------------------------------------------------------------------------------------------
void t_dict::clear()
{
    dictionary_clear(reference().get());
    notify_modified();
    stored();
}

void t_dict::clone(t_symbol* other)
{
    if (other == name()) {
        object_warn(this, "cannot clone dictionary '%s' to itself.", other->name);
        return;
    }
    if (OwnedDictionary source(dictobj_findregistered_retain(other)); source) {
        dictionary_clone_to_existing(source.get(), reference().get());
        stored();
    }
}

// A copy of the dictionary that the values mean: the one in a message belongs to its sender, and a name to all who use it.
// Null when they mean something else.
static OwnedDictionary copy_of_dictionary(kiv::Atoms values)
{
    if (values.size() > 1 && atom_getsym(&values[0]) == sym::dictionary)
        return OwnedDictionary(dictobj_findregistered_clone(atom_getsym(&values[1])));
    if (values.size() != 1 || values[0].type != ATOM_OBJECT)
        return nullptr;
    if (object_classname_compare(values[0].o, sym::dictwrap))
        return OwnedDictionary(dictionary_clone(static_cast<t_dict*>(values[0].o)->reference().get()));
    return OwnedDictionary(atomisdictionary(&values[0]) ? dictionary_clone(static_cast<t_dictionary*>(values[0].o)) : nullptr);
}

// Stores values, or the copy that was made of them, under a key.
static void store(HeldDictionary& d, t_symbol* key, kiv::Atoms values, OwnedDictionary copy)
{
    if (auto* entry = d->find(key))
        d.keep(entry->value);
    if (copy)
        dictionary_appenddictionary(d.get(), key, copy.release());
    else if (values.empty())
        dictionary_appendsym(d.get(), key, sym::empty);
    else if (values.size() > 1)
        dictionary_appendatoms(d.get(), key, static_cast<int32_t>(values.size()), values.data());
    else if (values[0].type >= ATOM_LONG && values[0].type <= ATOM_OBJECT)
        dictionary_appendatom(d.get(), key, &values[0]);
    else
        d.error("can't set key with this data type");
}

// Puts one value in the place of one that is there. False, with an error, when that can't be.
static bool store_member(HeldDictionary& d, const KeyPath& path, kiv::Atoms values, OwnedDictionary copy)
{
    if (values.size() != 1) {
        d.error("wrong number of values for setting array member %s", path.key->name);
        return false;
    }
    auto* entry = d->find(path.key);
    if (!entry)
        return true;
    auto atoms = d.atoms_at(path);
    if (atoms.empty()) {
        d.error("index out of range for key %s", path.key->name);
        return false;
    }
    auto* array = atomisatomarray(&entry->value) ? static_cast<t_atomarray*>(entry->value.o) : nullptr;
    if (!array) {
        store(d, path.key, values, std::move(copy));
        return true;
    }
    array->changed();
    t_atom former = std::exchange(atoms[0], copy ? as_atom<t_object*>(copy.release()) : values[0]);
    d.keep(former);
    if (former.type == ATOM_OBJECT && array->flags & ATOMARRAY_FLAG_OWNER)
        object_free(former.o);
    return true;
}

std::optional<t_atom> t_dict::take_key(t_symbol* message, kiv::Atoms atoms)
{
    auto* name = atoms.empty() ? nullptr : key_in(atoms[0]);
    if (name)
        return atoms[0].type == ATOM_LONG || atoms[0].type == ATOM_FLOAT ? as_atom(atom_getlong(&atoms[0])) : as_atom(name);
    if (atoms.empty())
        object_error(this, "missing arguments for message \"%s\"", message->name);
    else
        object_error(this, "%s: a key is a word or a whole number", message->name);
    return {};
}

// The dictionary that was changed, or null when nobody is to hear of it.
OwnedDictionary t_dict::change(bool creates, kiv::Atoms atoms)
{
    auto key = take_key(creates ? sym::replace : sym::set, atoms);
    if (!key)
        return nullptr;
    KeyPath path(*key);
    path.take_index();
    auto values = atoms.subspan(1);
    auto copy = copy_of_dictionary(values);
    bool is_quiet = copy && values.size() > 1;
    OwnedDictionary changed;
    {
        auto d = hold();
        if (!d.find_place(path, creates))
            return nullptr;
        if (path.index < 0)
            store(d, path.key, values, std::move(copy));
        else if (!store_member(d, path, values, std::move(copy)))
            return nullptr;
        changed = reference_to(d.get());
    }
    stored();
    return is_quiet ? nullptr : std::move(changed);
}

void t_dict::set(t_symbol* selector, kiv::Atoms atoms)
{
    auto changed = change(selector == sym::replace, atoms);
    if (!changed)
        return;
    object_notify(changed.get(), sym::modified, nullptr);
    if (auto own = reference(); own != changed)
        object_notify(own.get(), sym::modified, nullptr);
    for (auto* x : namesakes.all(name()))
        object_notify(x, sym::modified, nullptr);
}

// Appends values to an entry, whose single value becomes the first of an array. False when there is no such entry.
static bool append_values(HeldDictionary d, t_symbol* key, kiv::Atoms values)
{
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

void t_dict::append(t_symbol* selector, kiv::Atoms atoms)
{
    auto key = take_key(selector, atoms);
    if (!key)
        return;
    if (!append_values(hold(), key_in(*key), atoms.subspan(1)))
        return set(sym::set, atoms);
    notify_modified();
    stored();
}

void t_dict::remove(t_symbol* selector, kiv::Atoms atoms)
{
    auto key = take_key(selector, atoms);
    if (!key)
        return;
    {
        KeyPath path(*key);
        auto d = hold();
        if (!d.find_place(path))
            return;
        auto* entry = d->find(path.key);
        if (!entry)
            return d.error("failed to remove key named '%s'", key_in(*key)->name);
        d.keep(entry->value);
        dictionary_deleteentry(d.get(), path.key);
    }
    object_notify(reference().get(), sym::modified, nullptr);
    stored();
}

bool t_dict::contains(const t_atom& name)
{
    KeyPath path(name);
    auto d = hold();
    return d.find_place(path) && d->find(path.key);
}

std::vector<t_symbol*> t_dict::keys(bool is_sorted)
{
    std::vector<t_symbol*> keys;
    {
        auto d = hold();
        for (auto* entry = d->first(); entry; entry = entry->next)
            keys.push_back(entry->key);
    }
    if (is_sorted)
        symbolarray_sort(static_cast<int32_t>(keys.size()), keys.data());
    return keys;
}

bool is_chosen(const t_symbol* name)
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
    else if (!object_classname_compare(data, sym::colldata) || data->name != coll)
        object_error(this, "%s is not a valid coll reference", coll->name);
    else
        return true;
    return false;
}

// Copies with all atoms: a clock may replace an entry at any time, but for while the list is locked.
static std::vector<std::pair<t_coll_entry, std::vector<t_atom>>> copies_of(t_linklist* entries)
{
    std::vector<std::pair<t_coll_entry, std::vector<t_atom>>> copies;
    Access access(entries);
    for (auto* node = entries->head; node; node = node->next) {
        auto* entry = static_cast<t_coll_entry*>(node->element);
        copies.emplace_back(*entry, std::vector(entry->atoms, entry->atoms + entry->count));
    }
    return copies;
}

void t_dict::pull_from_coll(t_symbol* coll)
{
    if (!on_main_thread())      // which alone frees collections
        return kiv::in_order<&t_dict::pull_from_coll>(this, coll);
    t_coll_data* data;
    if (!find_coll(coll, data))
        return;
    auto d = reference();
    for (auto& [entry, atoms] : copies_of(data->entries)) {
        t_symbol* key = entry.flags & COLL_INDEX_SYMBOL ? entry.name
            : entry.flags & COLL_INDEX_INT              ? gensym(std::to_string(entry.index).c_str())
                                                        : nullptr;
        if (!key)
            continue;
        dictionary_deleteentry(d.get(), key);
        dictionary_appendatoms(d.get(), key, entry.count, atoms.data());
    }
    notify_modified();
    stored();
}

// Adds an entry's values to a message. A dictionary goes as the word "dictionary" and its name.
static void add_values(AtomList& message, HeldDictionary d, t_symbol* key)
{
    AtomList atoms;
    read_atoms(d.get(), key, atoms);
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
    if (!on_main_thread())      // which alone makes boxes
        return kiv::in_order<&t_dict::push_to_coll>(this, coll);
    t_coll_data* data;
    if (!find_coll(coll, data))
        return;
    auto arguments = atoms_of(coll, 1);
    void* object = object_new_typed(sym::box, sym::coll, 2, arguments.data());
    if (!object)
        return;
    for (auto* key : keys(false)) {
        AtomList message;
        message.append(as_atom(key));
        add_values(message, hold(), key);
        if (message.size() > 1)
            object_method_typed(object, sym::store, message.size(), message.data(), nullptr);
    }
    object_free(object);
}
