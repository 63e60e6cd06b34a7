#include "system/midi/port_settings.h"

#include <algorithm>
#include <vector>

static std::vector<MidiPortSettings> absent;      // the one that went last is the last

MidiPortSettings* settings_of_absent_midi_port(t_symbol* name, bool is_input, t_sysmidi_driver* driver)
{
    auto found = std::ranges::find_if(absent, [=](const MidiPortSettings& each) {
        return each.name == name && each.is_input == is_input && (!driver || each.driver == driver);
    });
    if (found != absent.end())
        return &*found;
    constexpr size_t most = 200;      // programs may call their ports by a new name each time
    if (!driver)
        return nullptr;
    if (absent.size() >= most)
        absent.erase(absent.begin());
    return &absent.emplace_back(MidiPortSettings { driver, name, is_input });
}

// ---- one port for each letter --------------------------------------------------------------------------------------------

template<auto field> static bool is_default_of_a_port(std::optional<int16_t> value, bool is_input)
{
    for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i)
        if (value && port->*field == *value && !port->chosen && port->saved)
            return true;
    return false;
}

static int16_t free_letter(bool is_input)
{
    int16_t letter = 1;
    while (midi_port_with_abbreviation(letter, is_input))
        ++letter;
    return letter <= 26 ? letter : 0;
}

static int16_t free_offset(bool is_input)
{
    int16_t offset = 0;
    while (midi_port_with_offset(offset, is_input))
        offset += 16;
    return offset;
}

static void give_way_to_defaults()
{
    for (auto& port : absent) {
        if (port.abbreviation != 0 && is_default_of_a_port<&MidiPort::abbreviation>(port.abbreviation, port.is_input))
            port.abbreviation.reset();
        if (is_default_of_a_port<&MidiPort::offset>(port.offset, port.is_input))
            port.offset.reset();
    }
}

// Whether an earlier port has the same value, and only one of the two by the user's choice.
template<auto field> static bool shares_by_chance(const MidiPort& port, bool is_input)
{
    for (int32_t i = 0; auto* other = midi_port_at(i, is_input); ++i) {
        if (other == &port)
            return false;
        if (other->*field == port.*field && other->chosen != port.chosen)
            return true;
    }
    return false;
}

void tell_midi_ports_apart()
{
    for (bool is_input : { true, false })
        for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i) {
            if (shares_by_chance<&MidiPort::offset>(*port, is_input))
                port->offset = free_offset(is_input);
            if (port->abbreviation != 0 && shares_by_chance<&MidiPort::abbreviation>(*port, is_input))
                port->abbreviation = free_letter(is_input);
        }
}

// ---- ports go and come ---------------------------------------------------------------------------------------------------

std::span<const MidiPortSettings> settings_of_absent_midi_ports()
{
    give_way_to_defaults();
    return absent;
}

void keep_midi_port_settings(const MidiPort& port, bool is_input)
{
    give_way_to_defaults();
    if (!port.saved || port.dynamic)
        return;
    if (auto* kept = settings_of_absent_midi_port(port.name, is_input, port.driver))
        *kept = { port.driver, port.name, is_input, port.abbreviation, port.offset, port.enabled != 0 };
}

void restore_midi_port_settings(MidiPort& port, bool is_input)
{
    give_way_to_defaults();
    auto is_its_own = [&](const MidiPortSettings& each) {
        return each.name == port.name && each.is_input == is_input && each.driver == port.driver;
    };
    auto found = std::ranges::find_if(absent, is_its_own);
    if (found == absent.end())
        return;
    port.enabled = found->enabled;
    port.abbreviation = found->abbreviation.value_or(free_letter(is_input));
    port.offset = found->offset.value_or(free_offset(is_input));
    port.chosen = 1;
    absent.erase(found);
}
