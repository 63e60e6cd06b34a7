#include "objects/midi/midi_setup.h"

#include <kiv/translation.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "files/io/obfile.h"
#include "system/midi/port_settings.h"

constexpr int32_t channels = 16;      // of one port

std::string MidiPortRow::text(const t_symbol* column) const
{
    auto* p = port();
    if (!p)
        return {};
    if (column == sym::kind)
        return str_tr(is_input ? "input" : "output");
    if (column == sym::name)
        return p->name->name;
    if (column == sym::abbrev)
        return { char(p->abbreviation ? p->abbreviation + 'a' - 1 : '-') };
    return column == sym::offset ? std::to_string(p->offset) : std::string();
}

std::vector<t_atom> MidiPortRow::value(const t_symbol* column) const
{
    auto* p = port();
    if (!p)
        return {};
    if (column == sym::enable)
        return { as_atom(p->enabled) };
    if (column == sym::abbrev)
        return { as_atom(p->abbreviation) };
    if (column == sym::offset)
        return { as_atom(p->offset / channels) };
    return {};
}

std::vector<t_atom> MidiPortRow::menu(const t_symbol* column) const
{
    constexpr int32_t offsets = 20;
    std::vector<t_atom> items;
    if (column == sym::abbrev)
        for (char letter : std::string_view("_abcdefghijklmnopqrstuvwxyz"))
            items.push_back(as_atom(obfile_symbol(uint8_t(letter))));
    for (int32_t i = 0; column == sym::offset && i < offsets; ++i)
        items.push_back(as_atom(i * channels));
    return items;
}

void MidiPortRow::set(const t_symbol* column, int32_t value)
{
    auto* p = port();
    if (!p)
        return;
    if (column == sym::enable)
        enable_midi_port(*p, value != 0);
    else if (column == sym::abbrev)
        choose_for_midi_port<&MidiPort::abbreviation>(*p, value);
    else if (column == sym::offset)
        choose_for_midi_port<&MidiPort::offset>(*p, value * channels);
}

bool MidiPortRow::forget(const t_sysmidi_port* deleted)
{
    if (m_port != deleted)
        return false;
    m_port = nullptr;
    return true;
}

std::vector<MidiPortRow*> make_midi_port_rows(t_object* viewer)
{
    std::vector<MidiPortRow*> rows;
    for (bool is_input : { true, false })
        for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i) {
            rows.push_back(kiv::make<MidiPortRow>(port, viewer, is_input));
            object_register(sym::nobox, symbol_unique(), rows.back());
        }
    return rows;
}

void midisetup_initclass()
{
    if (!kiv::class_of<MidiPortRow>)
        kiv::Class<MidiPortRow>("devdisplay", sym::nobox).raw<&MidiPortRow::notify>("notify");
}
