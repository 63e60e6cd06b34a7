// What all boxes for MIDI ports have in common: how their arguments name a port, and how they come to another one. A box keeps in
// mind which port it was given. While that is away it has another or none, and takes the right one as soon as it is there.
// In the patcher of a plug-in host the host's interface chooses the port, and nothing else does.
#pragma once

#include <kiv/contents.h>

#include "core/base/critical.h"
#include "objects/common/assistance.h"
#include "objects/midi/midi_system.h"
#include "system/midi/to_midi_box.h"

struct MidiArguments {
    t_symbol* name = nullptr;      // of a port, or its letter
    NamedMidiPort port {};
    int32_t numbers[2] {};
    size_t count = 0;      // of the arguments behind the port
};

// Reads a MIDI box's arguments. Posts an error and returns false when they make no box.
bool read_midi_arguments(kiv::Atoms atoms, bool is_input, const char* class_name, MidiArguments& arguments);

class MidiBox : public kiv::Object {
public:
    MidiBox(bool is_input, PortMenu menu, const MidiArguments& arguments);

    void enable(int32_t is_on) { m_is_enabled = is_on != 0; }
    void choose_port(t_symbol* name);
    void choose_port_by_message(t_symbol* name, kiv::Atoms);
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
            .template on<&T::port_deleted>(is_input ? to_midi_box::inportdeleted : to_midi_box::outportdeleted)
            .template raw<&T::enumerate>("objectspecific_enumerate")
            .template raw<&T::choose_item>("objectspecific_itemchosen")
            .template raw<&T::assist>("assist");
    }

protected:
    MidiPort* port();      // null: none, or with PortMenu::ALL that of the channel
    void give_offset(int32_t offset, MidiPort* meanwhile = nullptr);
    bool has_host() const { return m_host; }
    bool has_moved_by_itself() const { return m_has_moved_by_itself.load(std::memory_order_relaxed); }

    static constexpr int32_t none = -1;
    struct Given {
        t_symbol* name = nullptr;        // of a port, or its letter; this comes first
        int32_t offset = none;           // of a port's channels
        t_symbol* before = nullptr;      // the name that holds while no port has the other
        bool operator==(const Given&) const = default;
    };

    // What was chosen since the box was made.
    struct Choice {
        bool is_enabled;
        int32_t abbreviation;
        Given port;
    };
    Choice choice() { return { m_is_enabled, m_abbreviation, given() }; }
    void choose(const Choice& choice);

    kiv::Whole<bool> m_is_enabled = true;

private:
    struct Found {
        MidiPort* port;
        bool is_given;                 // or only what there is until then
        bool is_final = is_given;      // and nothing better may come
    };

    Given given();
    Found find(const Given& given) const;
    void give(const Given& given, MidiPort* meanwhile);
    void take(const Found& found, MidiPort* meanwhile);
    void look_again();

    const bool m_is_input;
    const PortMenu m_menu;
    std::atomic<int32_t> m_abbreviation;
    std::atomic<MidiPort*> m_port = nullptr;
    std::atomic<bool> m_is_away = false;      // the port that was given
    std::atomic<bool> m_has_moved_by_itself = false;
    std::atomic<int32_t> m_offset = none;      // that was given without a name
    t_object* m_host = nullptr;
    CriticalRegion m_region;      // for what was given, together with the port taken for it
    Given m_given;
};
