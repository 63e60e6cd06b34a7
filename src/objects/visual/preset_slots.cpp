#include "objects/visual/preset_slots.h"

#include <kiv/atomarray.h>
#include <kiv/attrargs.h>
#include <kiv/binbuf.h>
#include <kiv/jpatcher.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "objects/common/conversions.h"
#include "patcher/box/box.h"

// ---- objects -----------------------------------------------------------------------------------------------------
WeakPointer::WeakPointer(t_object* x)
    : m_object(x)
{
    static std::atomic<int32_t> last_number = 0;
    if (x && object_obex_lookuplong(x, sym::preset_number, &m_number) != 0)
        object_obex_storelong(x, sym::preset_number, m_number = ++last_number);
}

t_object* WeakPointer::get() const
{
    int32_t number = 0;
    bool is_same =
        is_object(m_object) && object_obex_lookuplong(m_object, sym::preset_number, &number) == 0 && number == m_number;
    return is_same ? m_object : nullptr;
}

static const char* const lost_target = "<invalid>";

// Names an object by the box that it is or that holds it. Ids mean nothing outside their patcher.
static t_atom place_of(t_object* x, const t_jpatcher* p)
{
    auto* b = box_of(x);
    return as_atom(b && b->patcher == p ? b->id : gensym(lost_target));
}

t_object* PresetRecord::find(const t_jpatcher* p) const
{
    auto* x = target.get();
    if (!x && place.type == ATOM_SYMBOL)
        if (auto* box = p->box_by_id(place.s))
            x = isnewex(box) ? object_of(box) : box;
    return x && object_classname(x) == class_name ? x : nullptr;
}

// ---- slots -------------------------------------------------------------------------------------------------------
const PresetSlots::Slot* PresetSlots::find(int32_t number) const
{
    return number > 0 && size_t(number) <= m_slots.size() ? &m_slots[size_t(number) - 1] : nullptr;
}

PresetSlots::Slot& PresetSlots::make(int32_t number)
{
    if (size_t(number) > m_slots.size())
        m_slots.resize(size_t(number));
    return m_slots[size_t(number) - 1];
}

bool PresetSlots::has(int32_t number) const
{
    std::lock_guard guard(m_lock);
    return find(number);
}

bool PresetSlots::is_stored(int32_t number) const
{
    std::lock_guard guard(m_lock);
    auto* slot = find(number);
    return slot && slot->is_stored;
}

std::vector<PresetRecord> PresetSlots::records(int32_t number) const
{
    std::lock_guard guard(m_lock);
    auto* slot = find(number);
    return slot ? slot->records : std::vector<PresetRecord>();
}

void PresetSlots::store(int32_t number, std::vector<PresetRecord> records)
{
    std::lock_guard guard(m_lock);
    make(number) = { true, std::move(records) };
}

void PresetSlots::clear(int32_t number)
{
    std::lock_guard guard(m_lock);
    make(number) = {};
}

void PresetSlots::clear_all()
{
    std::lock_guard guard(m_lock);
    std::ranges::fill(m_slots, Slot {});
}

void PresetSlots::take_from(PresetSlots& other)
{
    std::scoped_lock guard(m_lock, other.m_lock);
    m_slots = std::exchange(other.m_slots, {});
}

void PresetSlots::add_messages(int32_t number, t_binbuf* messages, const t_jpatcher* p)
{
    std::lock_guard guard(m_lock);
    auto& records = make(number).records;
    std::vector<t_atom> message;
    int32_t type = 0, value = 0;
    for (t_atom atom; binbuf_getatom(messages, &type, &value, &atom) == 0;) {
        if (atom.type != ATOM_SEMICOLON) {
            message.push_back(atom);
            continue;
        }
        if (message.size() >= 3 && message[0].type == ATOM_OBJECT)
            records.push_back({ WeakPointer(message[0].o), place_of(message[0].o, p), symbol_from(message[1]),
                symbol_from(message[2]), { message.begin() + 3, message.end() } });
        message.clear();
    }
}

// ---- documents ---------------------------------------------------------------------------------------------------
// A record is: how many atoms it has, its target, the target's class, and the message.
static std::vector<PresetRecord> read_records(kiv::Atoms atoms)
{
    std::vector<PresetRecord> records;
    while (!atoms.empty()) {
        int32_t count = int_from(atoms[0]);
        if (count < 1 || size_t(count) > atoms.size())
            break;
        if (count >= 4)
            records.push_back({ {}, as_atom(symbol_from(atoms[1])), symbol_from(atoms[2]), symbol_from(atoms[3]),
                { atoms.begin() + 4, atoms.begin() + count } });
        atoms = atoms.subspan(size_t(count));
    }
    return records;
}

void PresetSlots::read(kiv::Atoms slots)
{
    std::lock_guard guard(m_lock);
    for (auto& atom : slots) {
        auto* d = object_dictionaryarg(1, &atom);
        int32_t number = 0;
        auto data = entry_atoms(d, sym::data);
        if (data.empty() || dictionary_getlong(d, sym::number, &number) != 0 || number < 1 || number > most)
            continue;
        make(number) = { true, read_records(data) };
    }
}

// An object that has gone may come back by Undo, after the preset itself: its id is written all the same.
static t_symbol* written_place(const PresetRecord& record, const t_jpatcher* p)
{
    auto* x = record.target.get();
    auto place = x ? place_of(x, p) : record.place;
    return place.type == ATOM_SYMBOL ? place.s : gensym(lost_target);
}

std::vector<PresetSlots::Slot> PresetSlots::all(const t_jpatcher* p) const
{
    std::lock_guard guard(m_lock);
    auto slots = m_slots;
    for (auto& slot : slots)
        for (auto& record : slot.records)
            record.place = as_atom(written_place(record, p));
    return slots;
}

void PresetSlots::set_all(const std::vector<Slot>& slots)
{
    std::lock_guard guard(m_lock);
    m_slots = slots;
}

void PresetSlots::write(t_dictionary* d, const t_jpatcher* p, int32_t only) const
{
    std::lock_guard guard(m_lock);
    auto* written = atomarray_new(0, nullptr);
    atomarray_flags(written, ATOMARRAY_FLAG_OWNER);
    for (size_t i = 0; i < m_slots.size(); ++i) {
        auto& [is_stored, records] = m_slots[i];
        int32_t number = int32_t(i) + 1;
        if (!is_stored || records.empty() || (only != 0 && only != number))
            continue;
        AtomList data;
        for (auto& record : records) {
            data.append(as_atom(int32_t(record.arguments.size()) + 4));
            for (auto* word : { written_place(record, p), record.class_name, record.selector })
                data.append(as_atom(word));
            data.append(int32_t(record.arguments.size()), record.arguments.data());
        }
        auto* slot = dictionary_new();
        dictionary_appendlong(slot, sym::number, number);
        dictionary_appendatoms(slot, sym::data, data.size(), data.data());
        t_atom atom = as_atom(static_cast<t_object*>(slot));
        atomarray_appendatom(written, &atom);
    }
    if (atomarray_getsize(written) > 0)
        dictionary_appendatomarray(d, sym::preset_data, written);
    else
        object_free(written);
}

void PresetSlots::read_old(int32_t number, kiv::Atoms entries)
{
    std::lock_guard guard(m_lock);
    auto& slot = make(number);
    slot.is_stored = true;
    auto end = entries.begin();
    for (auto first = entries.begin(); end != entries.end(); first = ++end) {
        end = std::find_if(first, entries.end(), [](auto& a) { return is_symbol(a, sym::semicolon); });
        if (end == entries.end())
            return;
        if (end - first >= 5)
            slot.records.push_back({ {}, as_atom(int_from(*first)), nullptr, symbol_from(first[4]), { first + 5, end } });
    }
}

static void find_target(PresetRecord& record, const t_jpatcher* p, const std::vector<t_jbox*>& boxes)
{
    if (record.place.type == ATOM_LONG) {
        size_t index = size_t(record.place.l);      // a negative one is beyond them all
        auto* box = index < boxes.size() ? boxes[index] : nullptr;
        record.target = WeakPointer(box);
        record.class_name = box ? object_classname(box) : sym::empty;
        record.place = place_of(box, p);
    } else if (!record.target.get()) {
        record.target = WeakPointer(record.find(p));
    }
}

void PresetSlots::take_new_ids(const SymbolMap& ids, bool are_all)
{
    std::lock_guard guard(m_lock);
    for (auto& slot : m_slots)
        for (auto& record : slot.records) {
            if (record.place.type != ATOM_SYMBOL)
                continue;
            if (auto id = ids.find(record.place.s); id != ids.end())
                record.place = as_atom(id->second);
            else if (are_all)
                record.place = as_atom(gensym(lost_target));
        }
}

void PresetSlots::find_targets(const t_jpatcher* p)
{
    std::lock_guard guard(m_lock);
    auto boxes = p->boxes();
    for (auto& slot : m_slots)
        for (auto& record : slot.records)
            find_target(record, p, boxes);
}

void PresetSlots::forget_lost_targets(const t_jpatcher* p)
{
    std::lock_guard guard(m_lock);
    for (auto& slot : m_slots)
        for (auto& record : slot.records)
            if (!record.find(p))
                record.place = as_atom(gensym(lost_target));
}
