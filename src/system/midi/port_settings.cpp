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

// Whether a port is there that has this value, by the user's choice or by default.
template<auto field> static bool has_port(std::optional<int16_t> value, bool is_input, bool is_chosen)
{
    for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i)
        if (value && port->*field == *value && (port->chosen != 0) == is_chosen)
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
        if (port.abbreviation != 0 && has_port<&MidiPort::abbreviation>(port.abbreviation, port.is_input, false))
            port.abbreviation.reset();
        if (has_port<&MidiPort::offset>(port.offset, port.is_input, false))
            port.offset.reset();
    }
}

void tell_midi_ports_apart()
{
    for (bool is_input : { true, false })
        for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i) {
            if (port->chosen || !port->saved)
                continue;
            if (has_port<&MidiPort::offset>(port->offset, is_input, true))
                port->offset = free_offset(is_input);
            if (has_port<&MidiPort::abbreviation>(port->abbreviation, is_input, true))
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
