// The boxes that hear what MIDI ports receive. Each class listens at its relay; only what came from there is taken.
#include <kiv/services.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "objects/midi/held_notes.h"
#include "objects/midi/midi_box.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"
#include "system/events/event_context.h"
#include "system/names/relay.h"
#include "system/scheduler/scheduler.h"

namespace {

enum Layout {
    PAIR,          // both data bytes, the first one left: pitch and velocity
    NUMBERED,      // the value left of the number that it belongs to, which an argument may fix
    SINGLE,
    RAW      // bytes as they came
};

struct Kind {
    const char* name;
    MidiInput input;
    Layout layout;
    const char* outlets[3];
    int32_t lowest = 0;      // what a data byte of 0 is called
};

constexpr Kind kinds[] = {
    { "notein", MidiInput::NOTE, PAIR, { " Pitch", " Velocity", " MIDI Channel" } },
    { "polyin", MidiInput::KEY_PRESSURE, NUMBERED, { " Key Pressure", " Key Number", " MIDI Channel" } },
    { "ctlin", MidiInput::CONTROL, NUMBERED, { " Controller Value", " Controller Number", " MIDI Channel" } },
    { "pgmin", MidiInput::PROGRAM, SINGLE, { " Program Change", " MIDI Channel" }, 1 },
    { "touchin", MidiInput::PRESSURE, SINGLE, { " After Touch", " MIDI Channel" } },
    { "bendin", MidiInput::BEND, SINGLE, { " Pitch Bend Amount", " MIDI Channel" } },
    { "midiin", MidiInput::BYTES, RAW, { " Raw MIDI Messages" } },
    { "sysexin", MidiInput::SYSEX, RAW, { " System-Exclusive Messages" } },
    { "rtin", MidiInput::REAL_TIME, RAW, { " Incoming MIDI Clock Messages" } },
};

class InputBox : public MidiBox {
public:
    InputBox(const Kind& kind, PortMenu menu, const MidiArguments& arguments)
        : MidiBox(true, menu, arguments)
        , m_kind(kind)
        , m_scheduler(scheduler_fromobject(this))
    {
    }
    void closed()
    {
        if (auto* relay = midi_relay(m_kind.input))
            through_remove(m_scheduler, relay, this);
    }

protected:
    void listen()
    {
        if (auto* relay = midi_relay(m_kind.input))
            through_add(m_scheduler, relay, this);
    }
    void assist_with(int32_t kind, const char* outlet, char* text)
    {
        write_assistance(text, "%s", kind == ASSIST_INLET ? " port Message Sets MIDI Input Port/Device" : outlet ? outlet : "");
    }

    const Kind& m_kind;

private:
    t_scheduler* const m_scheduler;
};

// ---- channel messages ------------------------------------------------------------------------------------------------------

class ChannelInput : public InputBox {
public:
    ChannelInput(const Kind& kind, const MidiArguments& arguments);

    void input(t_symbol*, kiv::Atoms atoms);
    void input1(t_sysmidi_port* port, int32_t value, int32_t channel);
    void input2(t_sysmidi_port* port, int32_t first, int32_t second, int32_t channel);
    void set_number(int32_t number) { m_number = number; }

    struct Kept {
        Choice choice;
        int32_t number;
    };
    Kept state() { return { choice(), m_number }; }
    void set_state(const Kept& kept)
    {
        choose(kept.choice);
        m_number = kept.number;
    }
    void assist(void*, int32_t kind, int32_t index, char* text);

private:
    static constexpr int32_t any = -1;

    bool begin(const t_sysmidi_port* from, int32_t& channel);
    void end_note(const HeldNotes::Note& note);

    int32_t m_channel;                       // over all ports; 0: any
    kiv::Whole<int32_t> m_number = any;      // key or controller
    t_outlet* m_channel_out = nullptr;
    t_outlet* m_second_out = nullptr;
    t_outlet* m_out;
    HeldNotes m_notes;      // with the channel as it was sent
};

ChannelInput::ChannelInput(const Kind& kind, const MidiArguments& arguments)
    : InputBox(kind, PortMenu::ALL, arguments)
    , m_channel(arguments.numbers[kind.layout == NUMBERED])
{
    if (int32_t number = arguments.numbers[0]; kind.layout == NUMBERED && arguments.count > 0 && number >= 0 && number <= 128)
        m_number = number % 128;      // 128 stands for 0, which older patchers could not say
    bool is_one_channel = m_channel >= 1 && m_channel <= midi_channel_count(true);
    if (arguments.port.is_found && !has_host())
        m_channel = is_one_channel ? arguments.port.port->offset + (m_channel - 1) % 16 + 1 : 0;
    if (!is_one_channel)
        m_channel_out = outlet_new(this, "int");
    if (kind.layout == PAIR || (kind.layout == NUMBERED && m_number == any))
        m_second_out = outlet_new(this, "int");
    m_out = outlet_new(this, "int");
    listen();
}

void ChannelInput::input(t_symbol*, kiv::Atoms atoms)
{
    bool has_pair = m_kind.layout != SINGLE;
    auto is_int = [](const t_atom& a) { return a.type == ATOM_LONG; };
    if (atoms.size() != 3u + has_pair || atoms[0].type != ATOM_OBJECT || !is_midi_port(atoms[0].o)
        || !std::ranges::all_of(atoms.subspan(1), is_int))
        return;
    auto* port = static_cast<MidiPort*>(atoms[0].o);
    EventContext context(EVENTCONTEXT_MIDI, this);
    if (has_pair)
        input2(port, atoms[1].l, atoms[2].l, atoms[3].l);
    else
        input1(port, atoms[1].l, atoms[2].l);
}

// Whether the box listens to this port and channel. If so, it has sent the channel number, which then counts from the port's.
bool ChannelInput::begin(const t_sysmidi_port* from, int32_t& channel)
{
    if (!m_is_enabled)
        return false;
    auto* own = port();
    if (own && own != from)
        return false;
    if (own)
        channel -= own->offset;
    if (m_channel_out)
        outlet_int(m_channel_out, channel);
    else
        return channel == (own ? (m_channel - 1) % 16 + 1 : m_channel);
    return true;
}

void ChannelInput::input1(t_sysmidi_port* port, int32_t value, int32_t channel)
{
    if (begin(port, channel))
        outlet_int(m_out, value + m_kind.lowest);
}

void ChannelInput::end_note(const HeldNotes::Note& note)
{
    if (m_channel_out)
        outlet_int(m_channel_out, note.channel);
    outlet_int(m_second_out, 0);
    outlet_int(m_out, note.key);
}

void ChannelInput::input2(t_sysmidi_port* from, int32_t first, int32_t second, int32_t channel)
{
    bool is_note = m_kind.layout == PAIR;
    if (auto* own = port(); is_note)
        m_notes.go_to(own, has_moved_by_itself(), [this](MidiPort*, const HeldNotes::Note& note) { end_note(note); });
    else
        std::swap(first, second);
    if ((m_number != any && second != m_number) || !begin(from, channel))
        return;
    if (is_note)
        m_notes.set({ channel, first }, second > 0);
    if (m_second_out && m_number == any)
        outlet_int(m_second_out, second);
    outlet_int(m_out, first);
}

void ChannelInput::assist(void*, int32_t kind, int32_t index, char* text)
{
    if (index == 1 && m_kind.layout == NUMBERED && !m_second_out)
        index = 2;
    assist_with(kind, index >= 0 && index < 3 ? m_kind.outlets[index] : nullptr, text);
}

// ---- bytes -----------------------------------------------------------------------------------------------------------------

class RawInput : public InputBox {
public:
    RawInput(const Kind& kind, const MidiArguments& arguments);

    void input(t_symbol*, kiv::Atoms atoms);
    void input1(t_sysmidi_port* port, const uint8_t* bytes, int32_t length);
    void assist(void*, int32_t kind, int32_t, char* text) { assist_with(kind, m_kind.outlets[0], text); }

    Choice state() { return choice(); }
    void set_state(const Choice& choice) { choose(choice); }

private:
    t_outlet* m_out = outlet_new(this, "int");
};

RawInput::RawInput(const Kind& kind, const MidiArguments& arguments)
    : InputBox(kind, PortMenu::ONLY_PORTS, arguments)
{
    if (int32_t number = arguments.numbers[0]; number >= 0 && number < 4096)
        give_offset(16 * number);
    listen();
}

void RawInput::input(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 3 || atoms[0].type != ATOM_OBJECT || atoms[1].type != ATOM_OBJECT || !is_midi_port(atoms[0].o)
        || !is_midi_bytes(atoms[1].o))
        return;
    EventContext context(EVENTCONTEXT_MIDI, this);
    auto& bytes = static_cast<MidiBytes*>(atoms[1].o)->bytes;
    input1(static_cast<MidiPort*>(atoms[0].o), bytes.data(), int32_t(bytes.size()));
}

void RawInput::input1(t_sysmidi_port* from, const uint8_t* bytes, int32_t length)
{
    if (m_is_enabled && port() == from)
        for (int32_t i = 0; i < length; ++i)
            outlet_int(m_out, bytes[i]);
}

// ---- the classes -----------------------------------------------------------------------------------------------------------

template<size_t row> struct Input : std::conditional_t<kinds[row].layout == RAW, RawInput, ChannelInput> {
    using Base = std::conditional_t<kinds[row].layout == RAW, RawInput, ChannelInput>;

    static Input* create(kiv::Atoms atoms)
    {
        MidiArguments arguments;
        return read_midi_arguments(atoms, true, kinds[row].name, arguments) ? kiv::make<Input>(arguments) : nullptr;
    }
    explicit Input(const MidiArguments& arguments)
        : Base(kinds[row], arguments)
    {
    }

    static void set_up()
    {
        kiv::Class<Input> c(kinds[row].name);
        MidiBox::add_messages(c, true);
        kiv::keep_contents<&Input::state, &Input::set_state>(c);
        c.template on<&Input::input>("input").template raw<&Input::input1>("input1");
        if constexpr (kinds[row].layout == PAIR || kinds[row].layout == NUMBERED)
            c.template raw<&Input::input2>("input2");
        if constexpr (kinds[row].input == MidiInput::CONTROL)
            c.template on<&Input::set_number>("set");
        if constexpr (kinds[row].layout != RAW)
            c.template on<stdinletinfo>(to_box::inletinfo);
    }
};

template<size_t... rows> void set_up_all(std::index_sequence<rows...>) { (Input<rows>::set_up(), ...); }

}

void midiin_initclass() { set_up_all(std::make_index_sequence<std::size(kinds)>()); }
