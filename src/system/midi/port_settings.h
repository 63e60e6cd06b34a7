// What the user has set for MIDI ports that have gone, or have not come yet: their letter, their channels, and whether they are on.
// It holds again as soon as its driver makes a port of the same name, but for a letter and channels that a new port has got
// meanwhile: two ports share them only when the user wants it so. All of this is for the main thread.
#pragma once

#include "system/midi/midi.h"

#include <optional>

struct MidiPortSettings {
    t_sysmidi_driver* driver;
    t_symbol* name;
    bool is_input;
    std::optional<int16_t> abbreviation, offset;      // without one the port gets a free one
    bool enabled = true;
};

std::span<const MidiPortSettings> settings_of_absent_midi_ports();
// Those that a user can still change. With a driver they are made if there are none.
MidiPortSettings* settings_of_absent_midi_port(t_symbol* name, bool is_input, t_sysmidi_driver* driver = nullptr);

// Sets a port's letter or channels for the user, so they are kept. Ports that are made on request go as their driver says.
template<auto field> void choose_for_midi_port(MidiPort& port, int32_t value)
{
    port.*field = int16_t(value);
    port.chosen = 1;
    port.saved |= !port.dynamic;
}

void keep_midi_port_settings(const MidiPort& port, bool is_input);      // before it leaves the others
void restore_midi_port_settings(MidiPort& port, bool is_input);         // before it joins them

// Once a driver's settings have been read, a new port may have the letter or the channels of another one. The first of the two, which
// is what a box without a port means, keeps them.
void tell_midi_ports_apart();
