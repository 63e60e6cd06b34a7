// brellik's MIDI ports, by slot. The MIDI driver "midi_brellik" makes them and attaches them on the main thread; any thread may
// look them up.
#pragma once

#include <kiv/midi.h>

#include <array>
#include <mutex>
#include <optional>
#include <span>

#include "wire.h"

namespace brellik {

class MidiPorts {
public:
    // On the main thread.
    bool set_count(int32_t count);      // of pairs; false without the MIDI system
    void delete_all();
    void attach(t_sysmidi_port* port, bool is_input);      // the port's `data1` becomes its slot
    void detach(t_sysmidi_port* port, bool is_input);

    int32_t count() const;
    t_sysmidi_port* receiver_at(int32_t slot) const;      // the input, else the output, else null
    std::optional<int32_t> slot_of_enabled_output(const t_sysmidi_port* port) const;
    bool write_records(std::span<PortRecord> records, bool even_if_unchanged);

private:
    using Slots = std::array<t_sysmidi_port*, most_ports>;

    Slots& slots(bool is_input) { return is_input ? m_inputs : m_outputs; }
    t_sysmidi_port* either_at(size_t slot) const { return m_inputs[slot] ? m_inputs[slot] : m_outputs[slot]; }

    mutable std::mutex m_mutex;
    Slots m_inputs {}, m_outputs {};
    std::atomic<bool> m_has_changed = false;
};

}
