#include "core/containers/dictionary.h"

#include <kiv/services.h>

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/atomarray.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/string.h"
#include "core/atoms/to_value.h"
#include "core/base/number.h"
#include "core/containers/held_dictionary.h"
#include "core/containers/to_dictionary.h"

namespace {

constexpr int32_t most_without_index = 8;
constexpr size_t error_capacity = 2048;      // what the interface promises for error texts

t_class* entry_class;

// Dictionaries free what they hold, so nested ones free each other from within. However deep somebody has nested them, the
// calls do not: what lies too deep waits until the outermost has returned.
void free_owned(t_object* x)
{
    thread_local int depth;
    thread_local std::vector<t_object*> waiting;
    if (depth == deepest_nesting) {
        waiting.push_back(x);
        return;
    }
    ++depth;
    object_free(x);
    --depth;
    while (depth == 0 && !waiting.empty()) {
        x = waiting.back();
        waiting.pop_back();
        free_owned(x);
    }
}

void free_entry(void* x)
{
    auto* entry = static_cast<DictionaryEntry*>(x);
    if (entry->owns_object() && entry->value.o)
        free_owned(entry->value.o);
}

void free_entries(DictionaryEntry* first)
{
    while (first)
        object_free(std::exchange(first, first->next));
}

t_atom object_atom(void* x)
{
    t_atom atom;
    atom_setobj(&atom, x);
    return atom;
}

t_atomarray* atomarray_in(const t_atom& atom) { return atomisatomarray(&atom) ? static_cast<t_atomarray*>(atom.o) : nullptr; }

}

// ---- entries -----------------------------------------------------------------------------------------------------
std::span<t_atom> DictionaryEntry::atoms()
{
    if (auto* array = atomarray_in(value))
        return array->atoms;
    return { &value, 1 };
}

void DictionaryEntry::convert_strings()
{
    auto* array = atomarray_in(value);
    if (!array) {
        atom_stringtosym(value, owns_object());
        return;
    }
    for (auto& atom : array->atoms)
        if (atom_stringtosym(atom, array->flags & ATOMARRAY_FLAG_OWNER))
            array->changed();
}

static void count_dictionaries(int32_t change)
{
    static std::atomic<int32_t> count;
    kivdebug_setvalue(sym::dictionary_instances, "l", count += change);
}

t_dictionary::t_dictionary() { count_dictionaries(1); }

t_dictionary::~t_dictionary()
{
    count_dictionaries(-1);
    for (auto* walk = m_walks; walk; walk = walk->m_other)
        walk->m_dictionary = nullptr;
    free_entries(m_first);
}

DictionaryEntry** t_dictionary::slot_of(const t_symbol* key) const
{
    auto hash = reinterpret_cast<uintptr_t>(key) * 0x9e3779b97f4a7c15;
    return &m_slots[hash >> 32 & (m_slot_count - 1)];
}

DictionaryEntry* t_dictionary::find(const t_symbol* key) const
{
    if (m_slots) {
        auto* entry = *slot_of(key);
        while (entry && entry->key != key)
            entry = entry->next_in_slot;
        return entry;
    }
    auto* entry = m_first;
    while (entry && entry->key != key)
        entry = entry->next;
    return entry;
}

void t_dictionary::make_index()
{
    m_slot_count = std::bit_ceil(static_cast<uint32_t>(m_size));
    m_slots = std::make_unique<DictionaryEntry*[]>(m_slot_count);
    for (auto* entry = m_first; entry; entry = entry->next) {
        auto** slot = slot_of(entry->key);
        entry->next_in_slot = std::exchange(*slot, entry);
    }
}

DictionaryEntry* t_dictionary::add(t_symbol* key)
{
    auto* entry = static_cast<DictionaryEntry*>(dictionary_entry_new(key, nullptr));
    if (!entry)
        return nullptr;
    entry->next = nullptr;
    entry->previous = m_last;
    (m_last ? m_last->next : m_first) = entry;
    m_last = entry;
    ++m_size;
    if (static_cast<uint32_t>(m_size) > std::max<uint32_t>(m_slot_count, most_without_index)) {
        make_index();
    } else if (m_slots) {
        auto** slot = slot_of(key);
        entry->next_in_slot = std::exchange(*slot, entry);
    }
    return entry;
}

void t_dictionary::remove(DictionaryEntry* entry)
{
    for (auto* walk = m_walks; walk; walk = walk->m_other)
        if (walk->m_next == entry)
            walk->m_next = entry->next;
    if (m_slots) {
        auto** place = slot_of(entry->key);
        while (*place != entry)
            place = &(*place)->next_in_slot;
        *place = entry->next_in_slot;
    }
    (entry->previous ? entry->previous->next : m_first) = entry->next;
    (entry->next ? entry->next->previous : m_last) = entry->previous;
    --m_size;
}

void t_dictionary::exchange_entries(t_dictionary& other)
{
    for (auto* d : { this, &other })
        for (auto* walk = d->m_walks; walk; walk = walk->m_other)
            walk->m_next = nullptr;
    std::swap(m_first, other.m_first);
    std::swap(m_last, other.m_last);
    std::swap(m_size, other.m_size);
    std::swap(m_slot_count, other.m_slot_count);
    std::swap(m_slots, other.m_slots);
    if (is_read_only)
        convert_strings();
}

void t_dictionary::convert_strings()
{
    for (auto* entry = m_first; entry; entry = entry->next)
        entry->convert_strings();
}

// A walk is entered under the lock even when the dictionary is read-only, since several threads may be reading it.
DictionaryWalk::DictionaryWalk(t_dictionary* d)
    : m_dictionary(d)
{
    if (!d)
        return;
    Locked locked(d->lock);
    m_next = d->m_first;
    m_other = std::exchange(d->m_walks, this);
}

DictionaryWalk::~DictionaryWalk()
{
    if (!m_dictionary)
        return;
    Locked locked(m_dictionary->lock);
    auto** place = &m_dictionary->m_walks;
    while (*place != this)
        place = &(*place)->m_other;
    *place = m_other;
}

DictionaryEntry* DictionaryWalk::next()
{
    if (!m_dictionary)
        return nullptr;
    Access access(m_dictionary);
    auto* entry = m_next;
    if (entry)
        m_next = entry->next;
    return entry;
}

t_dictionary_entry* dictionary_entry_new(t_symbol* key, const t_atom* atom) noexcept
{
    auto* entry = reinterpret_cast<DictionaryEntry*>(object_alloc(entry_class));
    if (!entry)
        return nullptr;
    entry->key = key;
    entry->value = atom ? *atom : t_atom {};
    entry->flags = 0;
    return entry;
}

t_symbol* dictionary_entry_getkey(t_dictionary_entry* entry) noexcept { return entry->key; }

void dictionary_entry_getvalue(t_dictionary_entry* entry, t_atom* atom) noexcept { *atom = entry->value; }

void dictionary_entry_getvalues(t_dictionary_entry* entry, int32_t* argc, t_atom** argv) noexcept
{
    auto& e = *static_cast<DictionaryEntry*>(entry);
    e.convert_strings();
    auto atoms = e.atoms();
    *argc = static_cast<int32_t>(atoms.size());
    *argv = atoms.data();
}

// ---- whole dictionaries ------------------------------------------------------------------------------------------
OwnedDictionary reference_to(t_dictionary* d) { return OwnedDictionary(d && object_retain(d) == 0 ? d : nullptr); }

t_dictionary* dictionary_new() noexcept { return t_dictionary::create(); }

int32_t dictionary_clear(t_dictionary* d) noexcept
{
    if (!d)
        return -1;
    t_dictionary* former = dictionary_new();
    if (!former)
        return -1;
    {
        Access access(d);
        d->exchange_entries(*former);
    }
    d->is_read_only = false;
    object_free(former);
    return 0;
}

int32_t dictionary_readonly(t_dictionary* d, int32_t flag) noexcept
{
    if (!d)
        return -1;
    Locked lock(d->lock);
    if (flag)
        d->convert_strings();
    d->is_read_only = flag;
    return 0;
}

int32_t dictionary_getentrycount(t_dictionary* d) noexcept
{
    if (!d)
        return 0;
    Access access(d);
    return d->size();
}

int32_t dictionary_getkeys(t_dictionary* d, int32_t* count, t_symbol*** keys) noexcept
{
    return dictionary_getkeys_ordered(d, count, keys);
}

int32_t dictionary_getkeys_ordered(t_dictionary* d, int32_t* count, t_symbol*** keys) noexcept
{
    if (!d || !count || !keys)
        return -1;
    Access access(d);
    *count = 0;
    *keys = nullptr;
    if (d->size() == 0)
        return 0;
    auto** next = static_cast<t_symbol**>(sysmem_newptr(d->size() * sizeof(t_symbol*)));
    if (!next)
        return -1;
    *count = d->size();
    *keys = next;
    for (auto* entry = d->first(); entry; entry = entry->next)
        *next++ = entry->key;
    return 0;
}

void dictionary_freekeys(t_dictionary*, int32_t, t_symbol** keys) noexcept
{
    if (keys)
        sysmem_freeptr(keys);
}

void dictionary_funall(t_dictionary* d, t_dictionary_function function, void* argument) noexcept
{
    DictionaryWalk walk(d);
    while (auto* entry = walk.next())
        function(entry, argument);
}

// ---- storing -----------------------------------------------------------------------------------------------------
int32_t dictionary_appendatom_flags(t_dictionary* d, t_symbol* key, const t_atom* atom, int32_t flags) noexcept
{
    if (!d || !key || !atom)
        return -1;
    t_atom value = *atom;
    if (value.type == ATOM_OBJECT && value.o == d)
        return -1;
    t_object* former = nullptr;
    {
        Access access(d);
        auto* entry = d->find(key);
        if (entry && entry->owns_object())
            former = entry->value.o;
        if (!entry)
            entry = d->add(key);
        if (!entry)
            return -1;
        entry->value = value;
        entry->flags = flags;
        if (d->is_read_only)
            entry->convert_strings();
    }
    if (former && !(value.type == ATOM_OBJECT && value.o == former))
        free_owned(former);
    return 0;
}

int32_t dictionary_appendatom(t_dictionary* d, t_symbol* key, const t_atom* atom) noexcept
{
    return dictionary_appendatom_flags(d, key, atom, 0);
}

int32_t dictionary_appendlong(t_dictionary* d, t_symbol* key, int32_t value) noexcept
{
    t_atom atom;
    atom_setlong(&atom, value);
    return dictionary_appendatom(d, key, &atom);
}

int32_t dictionary_appendfloat(t_dictionary* d, t_symbol* key, double value) noexcept
{
    t_atom atom;
    atom_setfloat(&atom, value);
    return dictionary_appendatom(d, key, &atom);
}

int32_t dictionary_appendsym(t_dictionary* d, t_symbol* key, t_symbol* value) noexcept
{
    t_atom atom;
    atom_setsym(&atom, value);
    return dictionary_appendatom(d, key, &atom);
}

int32_t dictionary_appendobject_flags(t_dictionary* d, t_symbol* key, void* x, int32_t flags) noexcept
{
    t_atom atom = object_atom(x);
    return dictionary_appendatom_flags(d, key, &atom, flags);
}

int32_t dictionary_appendobject(t_dictionary* d, t_symbol* key, void* x) noexcept
{
    return dictionary_appendobject_flags(d, key, x, 0);
}

namespace {

// Stores what was just made for this key, and frees it when that fails.
int32_t append_new(t_dictionary* d, t_symbol* key, t_object* x)
{
    if (!x)
        return -1;
    int32_t result = dictionary_appendobject(d, key, x);
    if (result != 0)
        object_free(x);
    return result;
}

}

int32_t dictionary_appendstring(t_dictionary* d, t_symbol* key, const char* text) noexcept
{
    return append_new(d, key, string_new(text));
}

int32_t dictionary_appendatomarray(t_dictionary* d, t_symbol* key, t_atomarray* value) noexcept
{
    t_atom atom = object_atom(value);
    return atomisatomarray(&atom) ? dictionary_appendatom(d, key, &atom) : -1;
}

int32_t dictionary_appenddictionary(t_dictionary* d, t_symbol* key, t_dictionary* value) noexcept
{
    t_atom atom = object_atom(value);
    return atomisdictionary(&atom) ? dictionary_appendatom(d, key, &atom) : -1;
}

int32_t dictionary_appendatoms(t_dictionary* d, t_symbol* key, int32_t argc, const t_atom* argv) noexcept
{
    return dictionary_appendatoms_flags(d, key, argc, argv, 0);
}

int32_t dictionary_appendatoms_flags(t_dictionary* d, t_symbol* key, int32_t argc, const t_atom* argv, int32_t flags) noexcept
{
    auto* array = atomarray_new(argc, argv);
    if (array && !(flags & (OBJPTR_KEEP | OBJPTR_DATA)))
        atomarray_flags(array, ATOMARRAY_FLAG_OWNER);
    return append_new(d, key, array);
}

int32_t dictionary_appendbinbuf(t_dictionary* d, t_symbol* key, t_binbuf* value) noexcept
{
    AtomList atoms;
    t_atom atom;
    int32_t type_index = 0, value_offset = 0;
    while (value && binbuf_getatom(value, &type_index, &value_offset, &atom) == 0)
        atoms.append(atom);
    return atoms.empty() ? -1 : dictionary_appendatoms(d, key, atoms.size(), atoms.data());
}

static int32_t end_entry(t_dictionary* d, t_symbol* key, bool frees_value)
{
    if (!d)
        return -1;
    DictionaryEntry* entry;
    {
        Access access(d);
        entry = d->find(key);
        if (!entry)
            return -1;
        d->remove(entry);
        if (!frees_value)
            atom_setlong(&entry->value, 0);
    }
    object_free(entry);
    return 0;
}

int32_t dictionary_deleteentry(t_dictionary* d, t_symbol* key) noexcept { return end_entry(d, key, true); }
int32_t dictionary_chuckentry(t_dictionary* d, t_symbol* key) noexcept { return end_entry(d, key, false); }

// ---- reading -----------------------------------------------------------------------------------------------------
// Answers what `read` makes of the entry, under the dictionary's lock; -1 when there is no such entry.
template<class Read> static int32_t read_entry(t_dictionary* d, t_symbol* key, Read read)
{
    if (!d)
        return -1;
    Access access(d);
    auto* entry = d->find(key);
    return entry ? read(*entry) : -1;
}

int32_t dictionary_getatom(t_dictionary* d, t_symbol* key, t_atom* atom) noexcept
{
    return !atom ? -1 : read_entry(d, key, [=](DictionaryEntry& entry) {
        if (entry.value.type == ATOM_OBJECT)
            entry.convert_strings();
        *atom = entry.value;
        return 0;
    });
}

int32_t dictionary_getlong(t_dictionary* d, t_symbol* key, int32_t* value) noexcept
{
    t_atom atom;
    if (!value || dictionary_getatom(d, key, &atom) != 0)
        return -1;
    *value = atom_getlong(&atom);
    return 0;
}

int32_t dictionary_getfloat(t_dictionary* d, t_symbol* key, double* value) noexcept
{
    t_atom atom;
    if (!value || dictionary_getatom(d, key, &atom) != 0)
        return -1;
    *value = atom_getfloat(&atom);
    return 0;
}

int32_t dictionary_getsym(t_dictionary* d, t_symbol* key, t_symbol** value) noexcept
{
    t_atom atom;
    if (!value || dictionary_getatom(d, key, &atom) != 0)
        return -1;
    *value = atom.type == ATOM_SYMBOL ? atom_getsym(&atom) : sym::empty;
    return atom.type == ATOM_SYMBOL ? 0 : -1;
}

const char* plain_text(const t_atom& atom)
{
    static constexpr const char* arguments[] = { "$0", "$1", "$2", "$3", "$4", "$5", "$6", "$7", "$8", "$9" };
    switch (atom.type) {
    case ATOM_SYMBOL: return atom_getsym(&atom)->name;
    case ATOM_SEMICOLON: return ";";
    case ATOM_COMMA: return ",";
    case ATOM_DOLLAR: return arguments[atom.l >= 0 && atom.l <= 9 ? atom.l : 0];
    case ATOM_DOLLARSYMBOL: return gensym((std::string("$") + name_of(atom.s)).c_str())->name;
    }
    return atomisstring(&atom) ? static_cast<t_string*>(atom.o)->c_str() : "";
}

int32_t dictionary_getstring(t_dictionary* d, t_symbol* key, const char** text) noexcept
{
    return !text ? -1 : read_entry(d, key, [=](DictionaryEntry& entry) {
        *text = plain_text(entry.value);
        return 0;
    });
}

int32_t dictionary_getobject(t_dictionary* d, t_symbol* key, t_object** value) noexcept
{
    return !value ? -1 : read_entry(d, key, [=](DictionaryEntry& entry) {
        bool is_object = entry.value.type == ATOM_OBJECT;
        *value = is_object ? entry.value.o : nullptr;
        return is_object ? 0 : -1;
    });
}

// Another kind of value gives null, so that nobody takes a number for an address.
int32_t dictionary_getatomarray(t_dictionary* d, t_symbol* key, t_atomarray** value) noexcept
{
    return !value ? -1 : read_entry(d, key, [=](DictionaryEntry& entry) {
        *value = atomarray_in(entry.value);
        return *value ? 0 : -1;
    });
}

int32_t dictionary_getdictionary(t_dictionary* d, t_symbol* key, t_dictionary** value) noexcept
{
    return !value ? -1 : read_entry(d, key, [=](DictionaryEntry& entry) {
        if (!atomisdictionary(&entry.value))
            return -1;
        *value = static_cast<t_dictionary*>(entry.value.o);
        return 0;
    });
}

t_dictionary* dictionary_in(t_dictionary* d, t_symbol* key)
{
    t_dictionary* inner = nullptr;
    dictionary_getdictionary(d, key, &inner);
    return inner;
}

int32_t dictionary_getatoms_ext(t_dictionary* d, t_symbol* key, int32_t convert_strings, int32_t* argc, t_atom** argv) noexcept
{
    return !argc || !argv ? -1 : read_entry(d, key, [=](DictionaryEntry& entry) {
        if (convert_strings)
            entry.convert_strings();
        auto atoms = entry.atoms();
        *argc = static_cast<int32_t>(atoms.size());
        *argv = atoms.data();
        return 0;
    });
}

int32_t dictionary_getatoms(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv) noexcept
{
    return dictionary_getatoms_ext(d, key, true, argc, argv);
}

bool read_atoms(t_dictionary* d, t_symbol* key, AtomList& atoms)
{
    if (!d)
        return false;
    Access access(d);
    int32_t argc;
    t_atom* argv;
    if (dictionary_getatoms(d, key, &argc, &argv) != 0)
        return false;
    atoms.append(argc, argv);
    return true;
}

int32_t dictionary_copyatoms(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv) noexcept
{
    if (!d)
        return -1;
    Access access(d);
    int32_t count;
    t_atom* atoms;
    if (dictionary_getatoms(d, key, &count, &atoms) != 0)
        return -1;
    return atoms_copyout(argc, argv, count, atoms);
}

// ---- paths -------------------------------------------------------------------------------------------------------
t_symbol* key_in(const t_atom& atom)
{
    if (atom.type == ATOM_SYMBOL || atomisstring(&atom))
        return atom_getsym(&atom);
    bool is_number = atom.type == ATOM_LONG || (atom.type == ATOM_FLOAT && double(atom_getlong(&atom)) == double(atom.f));
    return is_number ? gensym(std::to_string(atom_getlong(&atom)).c_str()) : nullptr;
}

KeyPath::KeyPath(const t_atom& name)
    : KeyPath(key_in(name))
{
}

KeyPath::KeyPath(t_symbol* name)
    : key(name)
{
    std::string_view rest = name_of(name);
    size_t end = rest.find("::");
    if (end == std::string_view::npos)
        return;
    for (; end != std::string_view::npos; end = rest.find("::")) {
        dictionaries.push_back(gensym(std::string(rest.substr(0, end)).c_str()));
        rest.remove_prefix(end + 2);
    }
    key = gensym(rest.data());
}

void KeyPath::take_index()
{
    std::string_view name = name_of(key);
    size_t bracket = name.find('[');
    if (!name.ends_with(']') || bracket == std::string_view::npos)
        return;
    if (auto number = leading_int(name.substr(bracket + 1)))
        index = *number;
    key = gensym(std::string(name.substr(0, bracket)).c_str());
}

int32_t dictionary_get_ex(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv, char* error_text) noexcept
{
    if (!d || !key || !argc || !argv)
        return -1;
    auto reference = reference_to(d);
    if (!reference)
        return -1;
    KeyPath path(key);
    path.take_index();
    HeldDictionary held(nullptr, std::move(reference));
    if (auto* missing = held.enter(path)) {
        if (error_text)
            std::snprintf(error_text, error_capacity, "no dictionary named %s, cannot get value", missing->name);
        return -1;
    }
    if (!held->find(path.key))
        return 0;
    auto atoms = held.atoms_at(path);
    *argc = static_cast<int32_t>(atoms.size());
    *argv = atoms.data();
    return 0;
}

// ---- with a fallback ---------------------------------------------------------------------------------------------
namespace {

template<class Value> int32_t with_fallback(int32_t result, Value* value, Value fallback)
{
    if (result != 0 && value)
        *value = fallback;
    return result;
}

}

int32_t dictionary_getdeflong(t_dictionary* d, t_symbol* key, int32_t* value, int32_t fallback) noexcept
{
    return with_fallback(dictionary_getlong(d, key, value), value, fallback);
}

int32_t dictionary_getdeffloat(t_dictionary* d, t_symbol* key, double* value, double fallback) noexcept
{
    return with_fallback(dictionary_getfloat(d, key, value), value, fallback);
}

int32_t dictionary_getdefsym(t_dictionary* d, t_symbol* key, t_symbol** value, t_symbol* fallback) noexcept
{
    return with_fallback(dictionary_getsym(d, key, value), value, fallback);
}

int32_t dictionary_getdefstring(t_dictionary* d, t_symbol* key, const char** text, const char* fallback) noexcept
{
    return with_fallback(dictionary_getstring(d, key, text), text, fallback);
}

int32_t dictionary_getdefatom(t_dictionary* d, t_symbol* key, t_atom* atom, const t_atom* fallback) noexcept
{
    return with_fallback(dictionary_getatom(d, key, atom), atom, fallback ? *fallback : t_atom {});
}

int32_t dictionary_getdefatoms(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv, t_atom* fallback) noexcept
{
    return with_fallback(dictionary_getatoms(d, key, argc, argv), argv, fallback);
}

int32_t dictionary_copydefatoms(t_dictionary* d, t_symbol* key, int32_t* argc, t_atom** argv, t_atom* fallback) noexcept
{
    return dictionary_getdefatoms(d, key, argc, argv, fallback);
}

// ---- what kind of value ------------------------------------------------------------------------------------------
int32_t dictionary_hasentry(t_dictionary* d, t_symbol* key) noexcept
{
    t_atom atom;
    return dictionary_getatom(d, key, &atom) == 0;
}

int32_t dictionary_entryisstring(t_dictionary* d, t_symbol* key) noexcept
{
    return read_entry(d, key, [](DictionaryEntry& entry) { return int32_t(atomisstring(&entry.value)); }) == 1;
}

int32_t dictionary_entryisatomarray(t_dictionary* d, t_symbol* key) noexcept
{
    t_atom atom;
    return dictionary_getatom(d, key, &atom) == 0 && atomisatomarray(&atom);
}

int32_t dictionary_entryisdictionary(t_dictionary* d, t_symbol* key) noexcept
{
    t_atom atom;
    return dictionary_getatom(d, key, &atom) == 0 && atomisdictionary(&atom);
}

// ---- classes -----------------------------------------------------------------------------------------------------
void dictionary_initclass()
{
    entry_class = class_new("dictionary_entry", reinterpret_cast<t_method>(dictionary_entry_new),
        reinterpret_cast<t_method>(free_entry), sizeof(DictionaryEntry), nullptr, ATOM_CANT, 0);
    kiv::Members<t_dictionary_entry>(entry_class)
        .raw<dictionary_entry_getkey>("getkey")
        .raw<dictionary_entry_getvalue>("getvalue")
        .raw<dictionary_entry_getvalues>("getvalues");
    class_register(sym::nobox, entry_class);

    kiv::Class<t_dictionary>("dictionary", sym::nobox)
        .raw<dictionary_appendlong>("appendlong")
        .raw<dictionary_appendfloat>("appendfloat")
        .raw<dictionary_appendsym>("appendsym")
        .raw<dictionary_appendatom>("appendatom")
        .raw<dictionary_appendattribute>("appendattribute")
        .raw<dictionary_appendatoms>("appendatoms")
        .raw<dictionary_appendatomarray>("appendatomarray")
        .raw<dictionary_appenddictionary>("appenddictionary")
        .raw<dictionary_getlong>("getlong")
        .raw<dictionary_getfloat>("getfloat")
        .raw<dictionary_getsym>("getsym")
        .raw<dictionary_getatom>("getatom")
        .raw<dictionary_getattribute>("getattribute")
        .raw<dictionary_getatoms>("getatoms")
        .raw<dictionary_copyatoms>("copyatoms")
        .raw<dictionary_getatomarray>("getatomarray")
        .on<dictionary_getdictionary>(to_dictionary::getdictionary)
        .raw<dictionary_get_ex>("get_ex")
        .raw<dictionary_getentrycount>("getentrycount")
        .raw<dictionary_getkeys>("getkeys")
        .raw<dictionary_getkeys_ordered>("getorderedkeys")
        .raw<dictionary_freekeys>("freekeys")
        .raw<dictionary_deleteentry>("deleteentry")
        .raw<dictionary_clear>("clear")
        .raw<dictionary_funall>("funall")
        .raw<dictionary_clone>("object_clone")
        .raw<dictionary_clone>("newcopy")
        .raw<dictionary_copyunique>("copyunique")
        .raw<dictionary_readonly>("readonly")
        .on<dictionary_serializeblob>(to_value::serializeblob)
        .on<dictionary_deserializeblob>(to_value::deserializeblob);
}
