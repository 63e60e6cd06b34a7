// What a preset remembers, slot by slot: messages, and the objects that they go back to. A document names an object by its box: by
// id, or by its place among the boxes in old ones. It is looked for once the whole patcher is there. The id stays known: the object
// may be deleted and come back by Undo.
#pragma once

#include <kiv/box.h>
#include <kiv/dictionary.h>

#include <mutex>
#include <vector>

#include "patcher/model/patcher.h"

struct t_binbuf;

// Points to an object as long as that lives, and never to a later one in its place.
class WeakPointer {
public:
    WeakPointer() = default;
    explicit WeakPointer(t_object* x);
    t_object* get() const;

private:
    t_object* m_object = nullptr;
    int32_t m_number = 0;
};

struct PresetRecord {
    t_object* find(const t_jpatcher* p) const;      // null while it isn't there

    WeakPointer target;
    t_atom place;      // the id of the target's box, or its place in an old document until it was looked for
    t_symbol* class_name;
    t_symbol* selector;
    std::vector<t_atom> arguments;
};

// The slots of a preset. Messages come on any thread and the box is drawn on the main one, so every call takes the lock.
class PresetSlots {
public:
    static constexpr int32_t most = 2048;

    bool has(int32_t number) const;      // from 1
    bool is_stored(int32_t number) const;
    std::vector<PresetRecord> records(int32_t number) const;

    void store(int32_t number, std::vector<PresetRecord> records = {});      // marks the slot as stored, even when it is empty
    void add_messages(int32_t number, t_binbuf* messages, const t_jpatcher* p);
    void clear(int32_t number);      // the slot stays
    void clear_all();
    void take_from(PresetSlots& other);

    // All of them as they are, for the history of Undo.
    struct Slot {
        bool is_stored = false;
        std::vector<PresetRecord> records;
    };
    std::vector<Slot> all(const t_jpatcher* p) const;
    void set_all(const std::vector<Slot>& slots);

    // The slots as "preset_data" in a dictionary. Reading leaves slots that it lacks; with a number only that slot is written.
    void read(kiv::Atoms slots);
    void write(t_dictionary* d, const t_jpatcher* p, int32_t number = 0) const;

    // Reads the entries of an old document: each is where the box stands, three numbers, the message and a semicolon.
    void read_old(int32_t number, kiv::Atoms entries);

    void take_new_ids(const SymbolMap& ids, bool are_all);      // for those in the document; others are lost if they are all
    void find_targets(const t_jpatcher* p);
    void forget_lost_targets(const t_jpatcher* p);

private:
    const Slot* find(int32_t number) const;
    Slot& make(int32_t number);      // the number is no more than `most`

    mutable std::mutex m_lock;
    std::vector<Slot> m_slots;
};
