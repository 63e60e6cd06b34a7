// The record behind t_dictionary, for the program's own readers and writers. An entry is an object that never moves, and
// pointers to its value are handed out; it is linked in the order in which the keys were first stored, and that is the one
// order of every walk. Few entries are found by walking them, more through an index.
#pragma once

#include <kiv/dictionary.h>

#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include "core/atoms/atom.h"
#include "core/base/nesting.h"
#include "core/containers/linklist.h"

struct DictionaryEntry : t_dictionary_entry {
    DictionaryEntry* next;
    DictionaryEntry* previous;
    DictionaryEntry* next_in_slot;

    bool owns_object() const { return value.type == ATOM_OBJECT && !(flags & (OBJPTR_KEEP | OBJPTR_DATA)); }

    std::span<t_atom> atoms();      // in their place: an atom array's, or the one value

    // Strings become the symbols of their texts, where they stand.
    void convert_strings();
};

struct t_dictionary : kiv::Object {
    static t_dictionary* create() { return kiv::make<t_dictionary>(); }
    t_dictionary();
    ~t_dictionary();

    // Guards the entries and the arrays in them, but no dictionary among the values: that may be shared by a name of its own, and
    // has its own lock. So whoever needs one inside gets a reference to it under this lock, and gives this one back before taking
    // the other (HeldDictionary). Only who goes through all that is nested here, and counts that with Nesting, holds both, the
    // outer one first. Values are copied before the lock is taken, so no thread holds two that have nothing to do with each other.
    //
    // Nothing is locked once a dictionary is read-only: then one thread uses it, or nobody changes it. It holds no strings
    // either, since reading one would change it.
    CriticalRegion lock { LockRank::DICTIONARY };
    std::atomic<bool> is_read_only = false;

    // All of these are called with the lock held, or while nobody else knows the dictionary.
    DictionaryEntry* find(const t_symbol* key) const;
    DictionaryEntry* first() const { return m_first; }
    int32_t size() const { return m_size; }

    DictionaryEntry* add(t_symbol* key);             // the key must be new
    void remove(DictionaryEntry* entry);             // the caller owns the entry afterwards
    void exchange_entries(t_dictionary& other);      // `other` must not be shared yet
    void convert_strings();

private:
    friend class DictionaryWalk;

    DictionaryEntry** slot_of(const t_symbol* key) const;
    void make_index();

    DictionaryEntry* m_first = nullptr;
    DictionaryEntry* m_last = nullptr;
    int32_t m_size = 0;
    uint32_t m_slot_count = 0;      // a power of two, or 0 without an index
    std::unique_ptr<DictionaryEntry*[]> m_slots;
    class DictionaryWalk* m_walks = nullptr;
};

// A dictionary with a reference that ends with this.
struct FreeDictionary {
    void operator()(t_dictionary* d) const { object_free(d); }
};
using OwnedDictionary = std::unique_ptr<t_dictionary, FreeDictionary>;

OwnedDictionary reference_to(t_dictionary* d);      // null for null, and for one that is being freed

// Goes through the entries without the lock. Any of them may be removed meanwhile, or the dictionary freed.
class DictionaryWalk {
public:
    explicit DictionaryWalk(t_dictionary* d);
    ~DictionaryWalk();
    DictionaryWalk(const DictionaryWalk&) = delete;
    DictionaryWalk& operator=(const DictionaryWalk&) = delete;

    DictionaryEntry* next();      // null at the end

private:
    friend t_dictionary;

    t_dictionary* m_dictionary;
    DictionaryEntry* m_next;
    DictionaryWalk* m_other;
};

// A key such as patcher::box::rect[2], taken apart.
struct KeyPath {
    explicit KeyPath(t_symbol* name);
    explicit KeyPath(const t_atom& name);      // a number stands for its digits; the key is null when it is no name at all
    void take_index();                         // what stands in brackets at the end of the key

    std::vector<t_symbol*> dictionaries;      // from the outermost
    t_symbol* key;
    int32_t index = -1;
};

// Replaces an object in the value by its clone, or by null when it can't be cloned, which is logged with cpost.
void clone_object_in(t_atom& value, t_symbol* key, const char* who);

// Appends a copy of the entry's atoms, made under the lock. False when there is no such entry.
bool read_atoms(t_dictionary* d, t_symbol* key, AtomList& atoms);

// Null when there is no dictionary under this key, or none to look in.
t_dictionary* dictionary_in(t_dictionary* d, t_symbol* key);

std::vector<t_symbol*> keys_lacking(t_dictionary* source, t_dictionary* destination);

// Whether two values say the same, to the last bit: a string is the symbol of its text, and arrays and dictionaries are what they hold.
bool say_the_same(const t_atom& a, const t_atom& b);
bool say_the_same(t_dictionary* a, t_dictionary* b);

// Changes in d what differs from `before` to `after`, entry by entry, also within dictionaries. No other thread may know these three.
void repeat_changes(t_dictionary* d, t_dictionary* before, t_dictionary* after);

// The text of an atom that is no number: a string's or a symbol's own, "$1", ";"; empty for other objects.
const char* plain_text(const t_atom& atom);

void dictionary_initclass();
