#include <algorithm>
#include <cstring>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/messages/delivery.h"
#include "core/messages/dispatch.h"

// Open addressing in a power of two that is at most half full. Readers take no lock: a slot is written last.
struct MessageList::Slots {
    size_t mask;
    std::unique_ptr<std::atomic<t_messlist*>[]> at;

    static size_t first_place(const t_symbol* selector)
    {
        return reinterpret_cast<uintptr_t>(selector) * 0x9e3779b97f4a7c15 >> 40;
    }

    std::atomic<t_messlist*>& slot_of(const t_symbol* selector) const
    {
        size_t i = first_place(selector) & mask;
        for (t_messlist* entry; (entry = at[i].load(std::memory_order_acquire)) && entry->selector != selector;)
            i = (i + 1) & mask;
        return at[i];
    }
};

MessageList::MessageList(Class* owner, uint32_t kind)
    : m_place {}
{
    m_place.header.selector = reinterpret_cast<t_symbol*>(owner);
    std::memcpy(m_place.header.types, &kind, sizeof kind);
    m_place.entries[0] = { sym::classname, reinterpret_cast<t_method>(object_classname), { ATOM_CANT } };
    add(m_place.entries[0]);
    refresh_direct_methods();
}

MessageList::~MessageList() = default;

t_messlist* MessageList::find(t_symbol* selector) const
{
    return selector ? m_slots.load(std::memory_order_acquire)->slot_of(selector).load(std::memory_order_acquire) : nullptr;
}

void MessageList::add(const t_messlist& given)
{
    auto* entry = m_storage.emplace_back(std::make_unique<t_messlist>(given)).get();
    auto old = std::find_if(m_entries.begin(), m_entries.end(), [&](auto* e) { return e->selector == given.selector; });
    if (old != m_entries.end()) {
        *old = entry;
        m_slots.load()->slot_of(given.selector).store(entry, std::memory_order_release);
    } else {
        m_entries.push_back(entry);
        enter(entry);
    }
    if (auto* method = direct_method(m_outlet_methods, given.selector))
        *method = nullptr;
    refresh_direct_methods();
}

void MessageList::enter(t_messlist* entry)
{
    auto* slots = m_slots.load();
    if (!slots || m_entries.size() * 2 > slots->mask) {
        size_t count = slots ? (slots->mask + 1) * 2 : 16;
        slots =
            m_all_slots
                .emplace_back(std::make_unique<Slots>(Slots { count - 1, std::make_unique<std::atomic<t_messlist*>[]>(count) }))
                .get();
        for (auto* known : m_entries)
            slots->slot_of(known->selector) = known;
        m_slots.store(slots, std::memory_order_release);
    } else {
        slots->slot_of(entry->selector).store(entry, std::memory_order_release);
    }
}

t_method* MessageList::direct_method(DirectMethods& methods, t_symbol* selector)
{
    if (selector == sym::bang)
        return &methods.bang;
    if (selector == sym::int_)
        return &methods.int_;
    if (selector == sym::float_)
        return &methods.float_;
    return selector == sym::list ? &methods.list : nullptr;
}

void MessageList::set_outlet_method(t_symbol* selector, t_method function)
{
    if (auto* method = direct_method(m_outlet_methods, selector)) {
        *method = function;
        refresh_direct_methods();
    }
}

void MessageList::refresh_direct_methods()
{
    auto choose = [&](t_symbol* selector, int8_t type, t_method converting, t_method missing) {
        auto* entry = find(selector);
        auto function = entry && takes_directly(*entry, type) ? *direct_method(m_outlet_methods, selector) : nullptr;
        if (!function)
            function = !entry ? missing : takes_directly(*entry, type) ? entry->function : converting;
        *direct_method(m_place.direct, selector) = function;
    };
    choose(sym::bang, ATOM_NONE, converting_methods.bang, missing_methods.bang);
    choose(sym::int_, ATOM_LONG, converting_methods.int_, missing_methods.int_);
    choose(sym::float_, ATOM_FLOAT, converting_methods.float_, missing_methods.float_);
    choose(sym::list, ATOM_GIMME, converting_methods.list, missing_methods.list);
}
