// MIDI inside the program: its ports, and what is done with the packets they receive. The list of ports changes on the main
// thread. A port that was freed stays readable as long as a send or an event context may hold it.
#pragma once

#include <kiv/box.h>
#include <kiv/linklist.h>
#include <kiv/midi.h>

#include <array>
#include <atomic>
#include <bit>
#include <span>

#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "system/midi/ring.h"

struct t_scheduler;
struct t_through;

// The notes that are on. Any thread may begin and end some.
class SoundingNotes {
public:
    void set(int32_t channel, int32_t key, bool is_on)
    {
        auto index = size_t(channel * 128 + key);
        uint64_t bit = uint64_t(1) << index % 64;
        is_on ? m_keys[index / 64].fetch_or(bit) : m_keys[index / 64].fetch_and(~bit);
    }
    // None is left. Calls `end` with the channel and the key of each that there was.
    template<class End> void take_all(End end)
    {
        for (size_t i = 0; i < m_keys.size(); ++i)
            for (uint64_t keys = m_keys[i].exchange(0); keys; keys &= keys - 1) {
                auto index = int32_t(i * 64 + size_t(std::countr_zero(keys)));
                end(index / 128, index % 128);
            }
    }

private:
    std::array<std::atomic<uint64_t>, 16 * 128 / 64> m_keys {};
};

struct MidiPort : t_sysmidi_port {
    uint8_t status;      // of the message that further data belong to; 0 before the first
    bool is_in_sysex;
    SoundingNotes sounding;      // those that came from the port, or that the program's boxes have sent there
};

struct t_sysmidi : t_object {
    t_linklist* ports(bool is_input) const { return is_input ? inputs : outputs; }

    t_linklist* drivers = linklist_new();
    t_linklist* inputs = linklist_new();
    t_linklist* outputs = linklist_new();
    bool are_ports_open = false;
    MidiRing ring;
};

inline t_sysmidi* sysmidi;      // null before it is started
inline t_class* midi_port_class;

inline bool is_midi_port(const t_object* x) { return is_object(x) && class_of(x) == midi_port_class; }

void set_up_midi(t_sysmidi* system);      // the ports' class and the relays; this becomes the thing of "#SM"

MidiPort* midi_port_with_name(t_symbol* name, bool is_input);
MidiPort* midi_port_with_id(int32_t id, bool is_input);
MidiPort* midi_port_with_abbreviation(int32_t abbreviation, bool is_input);
MidiPort* midi_port_with_offset(int32_t offset, bool is_input);
MidiPort* midi_port_at(int32_t index, bool is_input);
int32_t midi_port_index(const MidiPort* port, bool is_input);      // -1: the port isn't in the list
int32_t midi_channel_count(bool is_input);                         // never less than the 16 of one port

// The port that a box's argument names: by its name, else by its letter; else it is the first port, and `is_found` false.
struct NamedMidiPort {
    MidiPort* port;
    int32_t abbreviation;
    bool is_found;
};
NamedMidiPort find_midi_port(t_symbol* name, bool is_input);

// A port that is switched off first gets the ends of the notes that the program's boxes have begun there. One for input ends those
// that it has begun. Nothing else is sent, since other programs may play there. The driver isn't told.
void enable_midi_port(MidiPort& port, bool is_on);

void write_midi(MidiPort* port, int32_t count, int32_t byte1, int32_t byte2, int32_t byte3);      // on the caller's thread
void end_sent_midi_notes(MidiPort& port);

// ---- packets -------------------------------------------------------------------------------------------------------------

// Each kind of boxes listens at a relay of its own. They hear "input": the port, its data bytes and the channel, counted from
// 1 over all ports; or for the last three, who get bytes as they came, the port, a MidiBytes and their number.
enum class MidiInput { NOTE, KEY_PRESSURE, CONTROL, PROGRAM, PRESSURE, BEND, BYTES, SYSEX, REAL_TIME, COUNT };

t_through* midi_relay(MidiInput input);      // null when its name belongs to something else

struct MidiBytes : t_object {
    explicit MidiBytes(std::span<const uint8_t> bytes)
        : bytes(bytes.begin(), bytes.end())
    {
    }
    const std::vector<uint8_t> bytes;
};
inline bool is_midi_bytes(const t_object* x) { return is_object(x) && class_of(x) == kiv::class_of<MidiBytes>; }

// Hands one packet to the boxes on this scheduler, or on the main one, whose time becomes the stamp.
void receive_midi(MidiPort* port, std::span<const uint8_t> bytes, double stamp, t_scheduler* scheduler);

bool deliver_midi_packet(double now);      // the oldest that a port has received; false when there is none

void release_midi_notes(MidiPort* port);      // ends the notes that are on, before the port goes
void set_up_midi_packets();
