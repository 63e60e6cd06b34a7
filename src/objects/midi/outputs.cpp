// The boxes that send to MIDI ports, at once and on the sender's thread.
#include <kiv/services.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/number.h"
#include "objects/midi/held_notes.h"
#include "objects/midi/midi_box.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

enum Layout {
    PAIR,          // the inlet on the left gives the first data byte, the next one the second
    NUMBERED,      // the inlet next to the value gives the number that it belongs to, which goes first
    FINE,          // only the coarse part has an inlet; the fine one goes first and is 0
    SINGLE,
    RAW
};

struct Kind {
    const char* name;
    uint8_t status;
    Layout layout;
    const char* inlets[3];
    int32_t lowest = 0;      // what a data byte of 0 is called
    int32_t default_number = 0;
};

constexpr Kind kinds[] = {
    { "noteout", 0x90, PAIR, { " Pitch", " Velocity (0 for Note-off)", " MIDI Channel" } },
    { "polyout", 0xA0, NUMBERED, { " Key Pressure", " Key Number", " MIDI Channel" } },
    { "ctlout", 0xB0, NUMBERED, { " Controller Value", " Controller Number", " MIDI Channel" }, 0, 1 },
    { "pgmout", 0xC0, SINGLE, { " Program Change", " MIDI Channel" }, 1 },
    { "touchout", 0xD0, SINGLE, { " After Touch", " MIDI Channel" } },
    { "bendout", 0xE0, FINE, { " Pitch Bend Amount", " MIDI Channel" } },
    { "midiout", 0, RAW, { " Raw MIDI Messages" } },
};

constexpr bool has_second_inlet(const Kind& kind) { return kind.layout == PAIR || kind.layout == NUMBERED; }

class OutputBox : public MidiBox {
public:
    OutputBox(const Kind& kind, PortMenu menu, const MidiArguments& arguments)
        : MidiBox(false, menu, arguments)
        , m_kind(kind)
    {
    }
    ~OutputBox()
    {
        m_notes.go_to(nullptr, true, end_note);
    }      // nobody else knows of them; no thread sends to the box any more

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        auto* inlet = kind == ASSIST_INLET && index >= 0 && index < 3 ? m_kind.inlets[index] : nullptr;
        write_assistance(text, "%s", inlet ? inlet : "");
    }

protected:
    void write(MidiPort* port, int32_t count, int32_t byte1, int32_t byte2, int32_t byte3);

    const Kind& m_kind;

private:
    static void end_note(MidiPort* port, const HeldNotes::Note& note);
    void follow_message(MidiPort* port, int32_t status, int32_t key, int32_t velocity);
    void follow_byte(MidiPort* port, int32_t byte);

    HeldNotes m_notes;
    std::atomic<int32_t> m_status = 0;      // of the message that is sent byte by byte
    std::atomic<int32_t> m_first = -1;      // its first data byte; -1 before that
};

void OutputBox::end_note(MidiPort* port, const HeldNotes::Note& note)
{
    constexpr int32_t note_off = 0x80, usual_velocity = 64;
    if (!is_midi_port(port))
        return;
    port->sounding.set(note.channel, note.key, false);
    write_midi(port, 3, note_off + note.channel, note.key, usual_velocity);
}

void OutputBox::write(MidiPort* port, int32_t count, int32_t byte1, int32_t byte2, int32_t byte3)
{
    m_notes.go_to(port, has_moved_by_itself(), end_note);
    if (count == 3)
        follow_message(port, byte1, byte2, byte3);
    else if (count == 1)
        follow_byte(port, byte1);
    write_midi(port, count, byte1, byte2, byte3);
}

void OutputBox::follow_message(MidiPort* port, int32_t status, int32_t key, int32_t velocity)
{
    constexpr int32_t note_off = 0x80, note_on = 0x90;
    int32_t kind = status & 0xF0, channel = status & 0x0F;
    if (kind != note_off && kind != note_on)
        return;
    bool is_on = kind == note_on && velocity > 0;
    m_notes.set({ channel, key }, is_on);
    if (port)
        port->sounding.set(channel, key, is_on && port->enabled);
}

void OutputBox::follow_byte(MidiPort* port, int32_t byte)
{
    constexpr int32_t first_status = 0x80, first_real_time = 0xF8;
    if (byte >= first_real_time)
        return;
    if (byte >= first_status) {
        m_status = byte;
        m_first = -1;
    } else if (m_first < 0) {
        m_first = byte;
    } else {
        follow_message(port, m_status, m_first, byte);
        m_first = -1;
    }
}

int32_t data_byte(int32_t value) { return std::clamp(value, 0, 127); }

// ---- channel messages ------------------------------------------------------------------------------------------------------

class ChannelOutput : public OutputBox {
public:
    ChannelOutput(const Kind& kind, const MidiArguments& arguments);

    void send(int32_t value);
    void set_second(int32_t value) { m_second = data_byte(value); }
    void set_channel(int32_t channel);

    struct Kept {
        Choice choice;
        int32_t second, channel;
    };
    Kept state() { return { choice(), m_second, m_channel }; }
    void set_state(const Kept& kept)
    {
        m_second = kept.second;
        set_channel(kept.channel);
        choose(kept.choice);
    }

private:
    kiv::Whole<int32_t> m_second = 0;
    kiv::Whole<int32_t> m_channel = 1;      // over all ports
    std::atomic<int32_t> m_port_offset = -1;
};

ChannelOutput::ChannelOutput(const Kind& kind, const MidiArguments& arguments)
    : OutputBox(kind, PortMenu::ALL, arguments)
{
    for (int32_t inlet = 1 + has_second_inlet(kind); inlet > 0; --inlet)
        intin(this, inlet);
    if (kind.layout == NUMBERED)
        set_second(arguments.count > 0 ? arguments.numbers[0] : kind.default_number);
    set_channel(arguments.numbers[kind.layout == NUMBERED]);
}

void ChannelOutput::set_channel(int32_t channel)
{
    m_channel = std::clamp(channel, 1, midi_channel_count(false));
    int32_t offset = (m_channel - 1) / 16 * 16;
    if (m_port_offset.exchange(offset) != offset)
        give_offset(offset);
}

void ChannelOutput::send(int32_t value)
{
    if (!m_is_enabled)
        return;
    auto* port = this->port();
    int32_t status = m_kind.status + (m_channel - 1) % 16;
    int32_t first = data_byte(value == INT32_MIN ? value : value - m_kind.lowest);
    if (m_kind.layout == SINGLE)
        write(port, 2, status, first, 0);
    else if (m_kind.layout == PAIR)
        write(port, 3, status, first, m_second);
    else
        write(port, 3, status, m_second, first);
}

// ---- bytes -----------------------------------------------------------------------------------------------------------------

class RawOutput : public OutputBox {
public:
    RawOutput(const Kind& kind, const MidiArguments& arguments);

    void send(int32_t byte)
    {
        if (m_is_enabled)
            write(port(), 1, byte, 0, 0);
    }
    void send_list(t_symbol*, kiv::Atoms atoms)
    {
        for (auto& a : atoms)
            if (a.type == ATOM_LONG)
                send(a.l);
    }
    Choice state() { return choice(); }
    void set_state(const Choice& choice) { choose(choice); }
    void list_ports()
    {
        if (sysmidi && linklist_getsize(sysmidi->drivers) > 0)
            sysmidi_listports();
    }
};

RawOutput::RawOutput(const Kind& kind, const MidiArguments& arguments)
    : OutputBox(kind, PortMenu::ONLY_PORTS, arguments)
{
    give_offset(0, arguments.port.port);
}

// ---- the classes -----------------------------------------------------------------------------------------------------------

template<size_t row> struct Output : std::conditional_t<kinds[row].layout == RAW, RawOutput, ChannelOutput> {
    using Base = std::conditional_t<kinds[row].layout == RAW, RawOutput, ChannelOutput>;

    static Output* create(kiv::Atoms atoms)
    {
        MidiArguments arguments;
        return read_midi_arguments(atoms, false, kinds[row].name, arguments) ? kiv::make<Output>(arguments) : nullptr;
    }
    explicit Output(const MidiArguments& arguments)
        : Base(kinds[row], arguments)
    {
    }

    static void set_up()
    {
        kiv::Class<Output> c(kinds[row].name);
        MidiBox::add_messages(c, false);
        kiv::keep_contents<&Output::state, &Output::set_state>(c);
        c.template on<&Output::send>("int").template on<intmethod_fromfloat>("float");
        if constexpr (kinds[row].layout == RAW)
            c.template on<&Output::send_list>("list").template on<&Output::list_ports>("info");
        else if constexpr (has_second_inlet(kinds[row]))
            c.template on<&Output::set_second>("in1").template on<&Output::set_channel>("in2").template on<stdinletinfo>(
                to_box::inletinfo);
        else
            c.template on<&Output::set_channel>("in1").template on<stdinletinfo>(to_box::inletinfo);
    }
};

template<size_t... rows> void set_up_all(std::index_sequence<rows...>) { (Output<rows>::set_up(), ...); }

}

void midiout_initclass() { set_up_all(std::make_index_sequence<std::size(kinds)>()); }
