// The boxes that take a stream of MIDI bytes apart into messages, and put messages together from numbers.
#include <kiv/contents.h>

#include <iterator>
#include <utility>

#include "core/atoms/atom.h"
#include "core/classes/class.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

void assist_from(const char* const* texts, int32_t count, int32_t index, char* text)
{
    write_assistance(text, "%s", index >= 0 && index < count ? texts[index] : "");
}

class MidiParse : public kiv::Object {
public:
    static MidiParse* create() { return kiv::make<MidiParse>(); }
    static void set_up()
    {
        kiv::Class<MidiParse>("midiparse")
            .on<&MidiParse::take_byte>("int")
            .on<intmethod_fromfloat>("float")
            .on<&MidiParse::reset>("bang")
            .raw<&MidiParse::assist>("assist");
    }

private:
    static constexpr int32_t none = -1;

    void take_byte(int32_t byte);
    void reset() { m_status = m_pending = none; }
    void assist(void*, int32_t kind, int32_t index, char* text);

    void send(t_outlet* o, int32_t value)
    {
        outlet_int(m_channel_out, (m_status & 0x0F) + 1);
        outlet_int(o, value);
    }
    void send(t_outlet* o, int32_t first, int32_t second)
    {
        auto atoms = atoms_of(first, second);
        outlet_int(m_channel_out, (m_status & 0x0F) + 1);
        send_list(o, atoms);
    }

    // made from right to left
    t_outlet* m_channel_out = outlet_new(this, "int");
    t_outlet* m_bend_out = outlet_new(this, "int");
    t_outlet* m_touch_out = outlet_new(this, "int");
    t_outlet* m_program_out = outlet_new(this, "int");
    t_outlet* m_control_out = outlet_new(this, "list");
    t_outlet* m_pressure_out = outlet_new(this, "list");
    t_outlet* m_note_out = outlet_new(this, "list");
    int32_t m_status = none;
    int32_t m_pending = none;      // the first data byte of two
};

void MidiParse::take_byte(int32_t byte)
{
    if (byte > 127) {
        m_status = byte & 0xFF;
        m_pending = none;
        return;
    }
    int32_t data = byte & 0x7F, kind = m_status & 0xF0;
    if (m_status < 0x80 || kind == 0xF0)
        return;
    if (kind == 0xC0)
        return send(m_program_out, data);
    if (kind == 0xD0)
        return send(m_touch_out, data);
    if (m_pending == none) {
        m_pending = data;
        return;
    }
    int32_t first = std::exchange(m_pending, none);
    switch (kind) {
    case 0x80: return send(m_note_out, first, 0);
    case 0x90: return send(m_note_out, first, data);
    case 0xA0: return send(m_pressure_out, first, data);
    case 0xB0: return send(m_control_out, first, data);
    case 0xE0: return send(m_bend_out, data);
    }
}

void MidiParse::assist(void*, int32_t kind, int32_t index, char* text)
{
    static constexpr const char* outlets[] = { "Note-on and Note-off (list: Pitch, Velocity)",
        "Poly Key Pressure (list: Key, Value)", "Control Change (list: Controller Number, Value)", "Program Change", "Aftertouch",
        "Pitch Bend", "MIDI Channel" };
    if (kind == ASSIST_INLET)
        write_assistance(text, " MIDI Message Input");
    else
        assist_from(outlets, std::size(outlets), index, text);
}

class MidiFormat : public kiv::Object {
public:
    static MidiFormat* create(kiv::Optional<int32_t> channel) { return kiv::make<MidiFormat>(channel); }
    static void set_up()
    {
        kiv::Class<MidiFormat> c("midiformat");
        c.on<&MidiFormat::format_pair<0x90>>("in1")
            .on<&MidiFormat::format_pair<0xA0>>("in2")
            .on<&MidiFormat::format_pair<0xB0>>("in3")
            .on<&MidiFormat::format<0xC0>>("in4")
            .on<&MidiFormat::format<0xD0>>("in5")
            .on<&MidiFormat::format_bend>("in6")
            .on<&MidiFormat::set_channel>("in7")
            .raw<&MidiFormat::assist>("assist")
            .on<&MidiFormat::get_inlet_info>(to_box::inletinfo);
        kiv::keep_contents<&MidiFormat::m_channel>(c);
        static_cast<Class*>(c.get())->has_no_first_inlet = true;
    }
    explicit MidiFormat(int32_t channel)
    {
        set_channel(channel ? channel : 1);
        for (int32_t inlet = 7; inlet > 3; --inlet)
            intin(this, inlet);
        for (auto* message : { "in3", "in2", "in1" })
            inlet4(this, this, "list", message);
    }

private:
    template<int32_t status> void format_pair(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.size() >= 2)
            send(status, { int_from(atoms[0]), int_from(atoms[1]) });
    }
    template<int32_t status> void format(int32_t value) { send(status, { value }); }
    void format_bend(int32_t value) { send(0xE0, { value > 65 ? int32_t(2u * uint32_t(value) - 128) : 0, value }); }
    void set_channel(int32_t channel) { m_channel = int32_t(uint32_t(channel) - 1) & 0x0F; }
    void assist(void*, int32_t kind, int32_t index, char* text);
    void get_inlet_info(void*, int32_t index, char* is_cold)
    {
        if (index == 6)
            *is_cold = 1;
    }

    void send(int32_t status, std::initializer_list<int32_t> data)
    {
        outlet_int(m_out, status | m_channel);
        for (int32_t value : data)
            outlet_int(m_out, value);
    }

    t_outlet* m_out = outlet_new(this, "int");
    kiv::Whole<int32_t> m_channel;      // from 0
};

void MidiFormat::assist(void*, int32_t kind, int32_t index, char* text)
{
    static constexpr const char* inlets[] = { " Note-on or Note-off (list: Pitch, Velocity)",
        " Poly Key Pressure (list: Key, Value)", " Control Change (list: Controller Number, Value)", " Program Change",
        " After Touch", " Pitch Bend", " Set MIDI Channel" };
    if (kind == ASSIST_OUTLET)
        write_assistance(text, " MIDI Message Output");
    else
        assist_from(inlets, std::size(inlets), index, text);
}

}

void midibytes_initclass()
{
    MidiParse::set_up();
    MidiFormat::set_up();
}
