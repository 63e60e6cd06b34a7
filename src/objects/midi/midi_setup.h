// What the MIDI Setup window shows: a row for every port, of the class "devdisplay". Its columns are "kind", "enable",
// "name", "abbrev" and "offset"; the last two are chosen from menus, and their values count the menu's items. A row whose
// port has gone is empty.
#pragma once

#include "system/midi/midi.h"

#include <string>
#include <vector>

struct MidiPortRow : kiv::Object {
    MidiPortRow(MidiPort* port, t_object* viewer, bool is_input)
        : viewer(viewer)
        , is_input(is_input)
        , m_port(port)
    {
    }
    void notify(t_symbol*, t_symbol*, void*, void*) { }

    std::string text(const t_symbol* column) const;
    std::vector<t_atom> value(const t_symbol* column) const;      // none where there is nothing to set
    std::vector<t_atom> menu(const t_symbol* column) const;
    void set(const t_symbol* column, int32_t value);
    bool forget(const t_sysmidi_port* deleted);      // whether that was the row's port

    t_object* viewer;
    bool is_input;

private:
    MidiPort* port() const { return is_midi_port(m_port) ? m_port : nullptr; }

    MidiPort* m_port;
};

std::vector<MidiPortRow*> make_midi_port_rows(t_object* viewer);      // inputs first; the caller frees them
void midisetup_initclass();
