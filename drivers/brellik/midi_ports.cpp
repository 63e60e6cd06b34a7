#include "midi_ports.h"

#include <kiv/util.h>

#include <string>
#include <utility>

namespace brellik {

bool MidiPorts::set_count(int32_t wanted)
{
    auto* system = gensym("#SM")->thing;
    if (!object_class(system))
        return false;
    auto request = [=](const char* message, t_symbol* name) {
        t_atom atoms[2];
        atom_setsym(&atoms[0], name);
        atom_setsym(&atoms[1], gensym("midi_brellik"));
        typedmess(system, gensym(message), 2, atoms);
    };
    wanted = std::clamp(wanted, 0, most_ports);
    int32_t before = count();
    for (int32_t number = before + 1; number <= wanted; ++number)
        for (auto* message : { "createinport", "createoutport" })
            request(message, gensym(("ReWire " + std::to_string(number)).c_str()));
    for (int32_t slot = before - 1; slot >= wanted; --slot)
        for (bool is_input : { true, false })
            if (auto* port = slots(is_input)[slot])
                request(is_input ? "deleteinport" : "deleteoutport", port->name);
    return true;
}

void MidiPorts::delete_all()
{
    for (bool is_input : { true, false }) {
        std::unique_lock lock(m_mutex);
        for (auto* port : std::exchange(slots(is_input), {}))
            if (port)
                port->deleted = 1;
        lock.unlock();
        sysmidi_deletemarked(is_input);
    }
}

void MidiPorts::attach(t_sysmidi_port* port, bool is_input)
{
    std::lock_guard lock(m_mutex);
    auto& all = slots(is_input);
    auto free = std::ranges::find(all, nullptr);
    if (!port || free == all.end())
        return;
    *free = port;
    port->data1 = free - all.begin();
    m_has_changed = true;
}

void MidiPorts::detach(t_sysmidi_port* port, bool is_input)
{
    std::lock_guard lock(m_mutex);
    auto found = std::ranges::find(slots(is_input), port);
    if (!port || found == slots(is_input).end())
        return;
    *found = nullptr;
    m_has_changed = true;
}

int32_t MidiPorts::count() const
{
    std::lock_guard lock(m_mutex);
    int32_t count = 0;
    for (size_t slot = 0; slot < most_ports; ++slot)
        count += either_at(slot) != nullptr;
    return count;
}

t_sysmidi_port* MidiPorts::receiver_at(int32_t slot) const
{
    std::lock_guard lock(m_mutex);
    return slot >= 0 && slot < most_ports ? either_at(size_t(slot)) : nullptr;
}

std::optional<int32_t> MidiPorts::slot_of_enabled_output(const t_sysmidi_port* port) const
{
    std::lock_guard lock(m_mutex);
    auto found = std::ranges::find(m_outputs, port);
    if (!port || found == m_outputs.end() || !port->enabled)
        return std::nullopt;
    return int32_t(found - m_outputs.begin());
}

bool MidiPorts::write_records(std::span<PortRecord> records, bool even_if_unchanged)
{
    if (!m_has_changed && !even_if_unchanged)
        return false;
    std::lock_guard lock(m_mutex);
    m_has_changed = false;
    for (size_t slot = 0; auto& record : records) {
        auto* port = either_at(slot++);
        record.is_present = port != nullptr;
        record.name[0] = 0;
        record.name[sizeof record.name - 1] = 0;
        if (port)
            strncpy_zero(record.name, port->name->name, sizeof record.name);
    }
    return true;
}

}
