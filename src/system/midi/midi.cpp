#include "system/midi/midi.h"

#include <cmath>

#include "core/atoms/known_symbols.h"
#include "system/midi/port_settings.h"
#include "system/system.h"

// ---- looking ports up ----------------------------------------------------------------------------------------------------

template<class Test> static MidiPort* find_port(bool is_input, Test test)
{
    MidiPort* found = nullptr;
    if (sysmidi)
        linklist_findfirst(
            sysmidi->ports(is_input), &found,
            [](void* port, void* test) -> t_word { return (*static_cast<Test*>(test))(*static_cast<MidiPort*>(port)); }, &test);
    return found;
}

MidiPort* midi_port_with_name(t_symbol* name, bool is_input)
{
    return find_port(is_input, [=](const MidiPort& port) { return port.name == name; });
}

MidiPort* midi_port_with_id(int32_t id, bool is_input)
{
    return find_port(is_input, [=](const MidiPort& port) { return port.id == id; });
}

MidiPort* midi_port_with_abbreviation(int32_t abbreviation, bool is_input)
{
    return find_port(is_input, [=](const MidiPort& port) { return port.abbreviation == abbreviation; });
}

MidiPort* midi_port_with_offset(int32_t offset, bool is_input)
{
    return find_port(is_input, [=](const MidiPort& port) { return port.offset == offset; });
}

MidiPort* midi_port_at(int32_t index, bool is_input)
{
    return sysmidi && index >= 0 ? static_cast<MidiPort*>(linklist_getindex(sysmidi->ports(is_input), index)) : nullptr;
}

int32_t midi_port_index(const MidiPort* port, bool is_input)
{
    return sysmidi && port ? linklist_objptr2index(sysmidi->ports(is_input), const_cast<MidiPort*>(port)) : -1;
}

int32_t midi_channel_count(bool is_input) { return 16 * std::max(sysmidi ? linklist_getsize(sysmidi->ports(is_input)) : 1, 1); }

NamedMidiPort find_midi_port(t_symbol* name, bool is_input)
{
    if (auto* port = midi_port_with_name(name, is_input))
        return { port, port->abbreviation, true };
    int32_t letter = name->name[0] && !name->name[1] ? name->name[0] - 'a' + 1 : 0;
    if (auto* port = letter > 0 ? midi_port_with_abbreviation(letter, is_input) : nullptr)
        return { port, letter, true };
    return { midi_port_at(0, is_input), 0, false };
}

int32_t sysmidi_numinports() noexcept { return sysmidi ? linklist_getsize(sysmidi->inputs) : 1; }
int32_t sysmidi_numoutports() noexcept { return sysmidi ? linklist_getsize(sysmidi->outputs) : 1; }

t_symbol* sysmidi_indextoname(int32_t index, int32_t is_input) noexcept
{
    auto* port = midi_port_at(index, is_input);
    return port ? port->name : nullptr;
}

t_sysmidi_port* sysmidi_idtoport(int32_t id, int32_t is_input) noexcept { return midi_port_with_id(id, is_input); }

t_sysmidi_port* sysmidi_nametoport(t_symbol* name, int32_t is_input) noexcept { return midi_port_with_name(name, is_input); }

t_sysmidi_port* sysmidi_data1toport(t_word data1, int32_t is_input) noexcept
{
    return find_port(is_input, [=](const MidiPort& port) { return port.data1 == data1; });
}

t_word sysmidi_iterate(t_linklist_function function, void* argument, int32_t is_input) noexcept
{
    return sysmidi ? linklist_funall(sysmidi->ports(is_input), function, argument) : 0;
}

// ---- ports come and go ---------------------------------------------------------------------------------------------------

t_sysmidi_port* sysmidi_createport(
    int32_t id, int32_t reference, t_symbol* name, void* driver, int32_t is_input, int32_t flags) noexcept
{
    auto* port = sysmidi ? kiv::make<MidiPort>() : nullptr;
    if (!port)
        return nullptr;
    port->id = id;
    port->reference = reference;
    port->name = name ? name : sym::empty;
    port->driver = static_cast<t_sysmidi_driver*>(driver);
    port->enabled = (flags & MIDI_PORT_ENABLED) != 0;
    port->dynamic = (flags & MIDI_PORT_DYNAMIC) != 0;
    port->saved = (flags & MIDI_PORT_SAVED) != 0;
    restore_midi_port_settings(*port, is_input);
    linklist_append(sysmidi->ports(is_input), port);
    return port;
}

// No packet is delivered while the run lock is held, so nothing from the port follows the ends of its notes.
static void delete_port(MidiPort* port, bool is_input)
{
    Locked no_ticks(nullptr);
    if (is_input)
        release_midi_notes(port);
    keep_midi_port_settings(*port, is_input);
    linklist_chuckobject(sysmidi->ports(is_input), port);
    system_hooks.send_to_boxes(is_input ? to_midi_box::inportdeleted : to_midi_box::outportdeleted, port);
    object_free(port);
    sysmidi->ring.forget(port);
}

void enable_midi_port(MidiPort& port, bool is_on)
{
    if (!port.enabled || is_on) {
        port.enabled = is_on;
        return;
    }
    Locked no_ticks(nullptr);
    if (midi_port_index(&port, true) < 0)
        end_sent_midi_notes(port);      // the driver takes them only while the port is on
    port.enabled = 0;
    release_midi_notes(&port);
}

// ---- what goes out -------------------------------------------------------------------------------------------------------

void write_midi(MidiPort* port, int32_t count, int32_t byte1, int32_t byte2, int32_t byte3)
{
    if (auto* driver = port ? port->driver : nullptr; is_object(driver) && driver->write)
        driver->write(driver, port, count, byte1, byte2, byte3);
}

void end_sent_midi_notes(MidiPort& port)
{
    constexpr int32_t note_off = 0x80, usual_velocity = 64;
    port.sounding.take_all([&](int32_t channel, int32_t key) { write_midi(&port, 3, note_off + channel, key, usual_velocity); });
}

// ---- for drivers ---------------------------------------------------------------------------------------------------------

void sysmidi_deletemarked(int32_t is_input) noexcept
{
    while (auto* port = find_port(is_input, [](const MidiPort& port) { return port.deleted; }))
        delete_port(port, is_input);
}

int32_t sysmidi_uniqueid() noexcept
{
    static std::atomic<int32_t> last = 0;
    return ++last;
}

void sysmidi_enqbigpacket(t_sysmidi_port* port, const uint8_t* bytes, double stamp, int32_t length, int32_t no_stamp) noexcept
{
    bool has_stamp = !no_stamp && std::isfinite(stamp);
    if (sysmidi && bytes && length > 0)
        sysmidi->ring.write(static_cast<MidiPort*>(port), bytes, size_t(length), has_stamp ? &stamp : nullptr);
}

// ---- start ---------------------------------------------------------------------------------------------------------------

void set_up_midi(t_sysmidi* system)
{
    midi_port_class = kiv::Class<MidiPort>("midiport", sym::nobox).get();
    real(midi_port_class)->is_kept_for_senders = true;
    set_up_midi_packets();
    sysmidi = system;
    for (auto* list : { sysmidi->drivers, sysmidi->inputs, sysmidi->outputs })
        linklist_flags(list, OBJPTR_KEEP);
    sym::hash_SM->thing = sysmidi;
}
