// The MIDI drivers, which are plug-ins in the folder "mididrivers", and what the user does with their ports. All of this
// is for the main thread.
#pragma once

#include "system/midi/midi.h"

struct MidiHooks {
    void (*open_setup_window)() = [] {};
    void (*ports_changed)() = [] {};      // what that window shows of them, while it may be open
};

inline MidiHooks midi_hooks;

void sysmidi_init();                                // the start-up step: finds the drivers
bool sysmidi_loaddrivers(int16_t folder);           // all that are in it; false while there is no driver at all
void sysmidi_openports();                           // has the drivers open their ports, once
void sysmidi_listports();                           // posts the ports' names
void sysmidi_copysupport(int16_t destination);      // the drivers' files, for a standalone

// Ports in a menu: with `ALL` above them, for boxes that can also stand for all devices.
enum class PortMenu { ALL, ONLY_PORTS };

// The items of a port menu, which the caller frees with sysmem_freeptr. Without ports there are none, and the count is 0.
void sysmidi_portmenuitems(PortMenu menu, const MidiPort* current, bool is_input, int32_t* count, t_symbol*** items);
MidiPort* midi_port_of_item(PortMenu menu, int32_t item, bool is_input);       // null for all devices
bool sysmidi_portpopup(PortMenu menu, MidiPort*& current, bool is_input);      // false: the user chose nothing
