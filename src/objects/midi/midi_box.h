// What all boxes for MIDI ports have in common: how their arguments name a port, and how they come to another one. In the
// patcher of a plug-in host the host's interface chooses the port, and nothing else does.
#pragma once

#include <kiv/box.h>

#include "objects/common/assistance.h"
#include "objects/midi/midi_system.h"

struct MidiArguments {
    NamedMidiPort port {};
    int32_t numbers[2] {};
    size_t count = 0;      // of the arguments behind the port
};

// Reads a MIDI box's arguments. Posts an error and returns false when they make no box.
bool read_midi_arguments(kiv::Atoms atoms, bool is_input, const char* class_name, MidiArguments& arguments);

class MidiBox : public kiv::Object {
public:
    MidiBox(bool is_input, PortMenu menu);

    void enable(int32_t is_on) { m_is_enabled = is_on != 0; }
    void choose_port(t_symbol* name);
    void choose_port_by_message(t_symbol* name, kiv::Atoms) { choose_port(name); }
    void show_menu();
    void port_deleted(t_sysmidi_port* port);
    void enumerate(int32_t* count, t_symbol*** items);
    void choose_item(int32_t item);

    template<class T> static void add_messages(kiv::Class<T>& c, bool is_input)
    {
        c.template on<&T::enable>("enable")
            .template on<&T::choose_port>("port")
            .template on<&T::choose_port_by_message>("anything")
            .template raw<&T::show_menu>("dblclick")
            .template raw<&T::port_deleted>(is_input ? "inportdeleted" : "outportdeleted")
            .template raw<&T::enumerate>("objectspecific_enumerate")
            .template raw<&T::choose_item>("objectspecific_itemchosen")
            .template raw<&T::assist>("assist");
    }

protected:
    MidiPort* port();      // null: none, or with PortMenu::ALL that of the channel
    void set_port(MidiPort* port, int32_t abbreviation, bool is_named);
    bool has_host() const { return m_host; }
    bool has_named_port() const { return m_has_named_port; }

    bool m_is_enabled = true;

private:
    const bool m_is_input;
    const PortMenu m_menu;
    bool m_has_named_port = false;
    int32_t m_abbreviation = 0;
    std::atomic<MidiPort*> m_port = nullptr;
    t_object* m_host = nullptr;
};
