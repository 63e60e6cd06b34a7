#include <kiv/classic.h>
#include <kiv/post.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/debug.h"
#include "system/midi/midi.h"
#include "system/names/relay.h"
#include "system/scheduler/scheduler.h"

static constexpr const char* relay_names[] = {
    "##stdin_notein##",
    "##stdin_polyin##",
    "##stdin_ctlin##",
    "##stdin_pgmin##",
    "##stdin_touchin##",
    "##stdin_bendin##",
    "##midiin_midiin##",
    "##midiin_sysexin##",
    "##midiin_rtin##",
};
static t_through* relays[std::size(relay_names)];
static_assert(std::size(relay_names) == size_t(MidiInput::COUNT));

t_through* midi_relay(MidiInput input) { return relays[size_t(input)]; }

// ---- to the boxes --------------------------------------------------------------------------------------------------------

static void send_bytes(MidiInput input, MidiPort* port, std::span<const uint8_t> bytes, t_scheduler* x)
{
    auto* relay = midi_relay(input);
    auto* copy = relay && has_listeners(relay) ? kiv::make<MidiBytes>(bytes) : nullptr;
    if (!copy)
        return;
    auto atoms = atoms_of(static_cast<t_object*>(port), static_cast<t_object*>(copy), int32_t(bytes.size()));
    auto free_copy = [](void* copy) { object_free(copy); };
    through_sendit(relay, { sym::input, int32_t(atoms.size()), atoms.data(), false, free_copy, copy }, x, nullptr);
}

template<class... Bytes> static void send_message(MidiInput input, MidiPort* port, t_scheduler* x, Bytes... bytes)
{
    auto* relay = midi_relay(input);
    if (!relay)
        return;
    auto atoms = atoms_of(static_cast<t_object*>(port), int32_t(bytes)..., port->offset + (port->status & 0x0F) + 1);
    through_sendit(relay, { sym::input, int32_t(atoms.size()), atoms.data() }, x, nullptr);
}

static void send_note(MidiPort* port, t_scheduler* x, uint8_t key, uint8_t velocity)
{
    port->sounding.set(port->status & 0x0F, key, velocity > 0);
    send_message(MidiInput::NOTE, port, x, key, velocity);
}

// `data` is what follows the status, which may have come with an earlier packet. A message that lacks some of it is ignored.
static void send_channel_message(MidiPort* port, std::span<const uint8_t> data, t_scheduler* x)
{
    auto is_data = [&](size_t index) { return index < data.size() && data[index] < 0x80; };
    if (port->status < 0x80 || !is_data(0))
        return;
    switch (port->status >> 4) {
    case 0xC: return send_message(MidiInput::PROGRAM, port, x, data[0]);
    case 0xD: return send_message(MidiInput::PRESSURE, port, x, data[0]);
    }
    if (!is_data(1))
        return;
    switch (port->status >> 4) {
    case 0x8: return send_note(port, x, data[0], 0);
    case 0x9: return send_note(port, x, data[0], data[1]);
    case 0xA: return send_message(MidiInput::KEY_PRESSURE, port, x, data[0], data[1]);
    case 0xB: return send_message(MidiInput::CONTROL, port, x, data[0], data[1]);
    case 0xE: return send_message(MidiInput::BEND, port, x, data[1]);
    }
}

void receive_midi(MidiPort* port, std::span<const uint8_t> bytes, double stamp, t_scheduler* x)
{
    constexpr uint8_t sysex = 0xF0, end_of_sysex = 0xF7, first_real_time = 0xF8;
    if (bytes.empty())
        return;
    evnum_incr();
    if (std::isfinite(stamp))
        x->time = stamp;
    if (bytes[0] >= first_real_time)
        return send_bytes(MidiInput::REAL_TIME, port, bytes.first(1), x);
    send_bytes(MidiInput::BYTES, port, bytes, x);

    bool has_status = bytes[0] >= 0x80;
    if (has_status) {
        port->status = bytes[0];
        port->is_in_sysex = bytes[0] == sysex || bytes[0] == end_of_sysex;      // any other message has cut it off
    }
    send_channel_message(port, bytes.subspan(has_status), x);
    if (port->is_in_sysex) {
        send_bytes(MidiInput::SYSEX, port, bytes, x);
        port->is_in_sysex = std::ranges::find(bytes, end_of_sysex) == bytes.end();
    }
}

void release_midi_notes(MidiPort* port)
{
    port->sounding.take_all([=](int32_t channel, int32_t key) {
        const uint8_t note_off[] { uint8_t(0x80 + channel), uint8_t(key), 64 };
        receive_midi(port, note_off, main_scheduler->time, main_scheduler);
    });
}

// ---- from the ring -------------------------------------------------------------------------------------------------------

// The bytes' memory is used again for the next packet; a tick inside this one, below a menu that waits, has its own.
static std::vector<uint8_t> spare_bytes;

bool deliver_midi_packet(double now)
{
    constexpr double longest_past = 1000;
    if (!sysmidi || sysmidi->ring.is_empty())
        return false;
    MidiPacket packet { .bytes = std::move(spare_bytes) };
    bool is_there = sysmidi->ring.read(packet);
    if (is_there) {
        auto* port = packet.port;
        if (is_debugging)
            post("got data %d bytes port %d", int(packet.bytes.size()), port->id);
        if (auto* driver = port->driver; is_object(driver) && driver->taken)
            driver->taken(driver, port);
        bool is_timely = packet.has_stamp && packet.stamp >= now - longest_past;
        if (port->enabled)      // else it has been switched off since
            receive_midi(port, packet.bytes, is_timely ? packet.stamp : now, main_scheduler);
    }
    spare_bytes = std::move(packet.bytes);
    return is_there;
}

// ---- start ---------------------------------------------------------------------------------------------------------------

// For hosts that bring MIDI of their own.
static void receive_from_host(t_sysmidi_port* port, const uint8_t* bytes, double stamp, int32_t length, t_scheduler* scheduler)
{
    auto* x = is_scheduler(scheduler) ? scheduler : main_scheduler;
    if (is_midi_port(port) && bytes && length > 0)
        receive_midi(static_cast<MidiPort*>(port), { bytes, size_t(length) }, stamp, x);
}

void set_up_midi_packets()
{
    auto* c = kiv::Class<MidiBytes>("midibytes", sym::nobox).get();
    real(c)->is_kept_for_senders = true;
    for (size_t i = 0; i < std::size(relays); ++i)
        relays[i] = through_new(gensym(relay_names[i]));
    gensym("sched_midipacket_scheduler")->thing = reinterpret_cast<t_object*>(receive_from_host);
}
