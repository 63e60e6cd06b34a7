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

void keep_midi_port_settings(const MidiPort& port, bool is_input);      // before it leaves the others
void restore_midi_port_settings(MidiPort& port, bool is_input);         // before it joins them

// Once a driver's settings have been read, ports that have the letter or the channels of others only by default get free ones.
void tell_midi_ports_apart();
