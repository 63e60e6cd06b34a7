// A MIDI driver without a device: what goes out of a port comes in again at the input port of the same name. It makes ports
// on request, and gives up all but the one called "kept".
#include <kiv/box.h>
#include <kiv/midi.h>

class Loop : public t_sysmidi_driver {
public:
    static Loop* create() { return kiv::make<Loop>(); }
    static void set_up()
    {
        kiv::Class<Loop>("midi_loop")
            .raw<&Loop::fill_in_info>("mididriverinfo")
            .raw<&Loop::set_up_ports>("setup")
            .raw<method_false>("openports")
            .raw<method_false>("portenable")
            .raw<method_false>("saveprefs")
            .raw<method_false>("stop")
            .on<&Loop::create_port>("createinport")
            .on<&Loop::create_port>("createoutport")
            .raw<&Loop::delete_port>("deleteinport")
            .raw<&Loop::delete_port>("deleteoutport");
    }
    Loop()
    {
        name = gensym("midi_loop");
        write = [](t_sysmidi_driver* x, t_sysmidi_port* port, int32_t count, int32_t byte1, int32_t byte2, int32_t byte3) {
            const int32_t bytes[] { byte1, byte2, byte3 };
            for (int32_t i = 0; i < count; ++i)
                static_cast<Loop*>(x)->take(port, uint8_t(bytes[i]));
        };
    }

private:
    void fill_in_info() { available = 1; }
    void set_up_ports(t_object*) { }
    void create_port(t_symbol* message, kiv::Atoms atoms)
    {
        sysmidi_createport(sysmidi_uniqueid(), 0, atoms[0].s, this, message == gensym("createinport"),
            MIDI_PORT_ENABLED | MIDI_PORT_DYNAMIC | MIDI_PORT_SAVED);
    }
    void delete_port(t_sysmidi_port* port, int32_t, int32_t* is_agreed) { *is_agreed = port->name != gensym("kept"); }

    // Whole messages of two or three bytes go on.
    void take(t_sysmidi_port* port, uint8_t byte)
    {
        if (byte >= 0x80)
            m_count = 0;
        m_bytes[m_count++] = byte;
        int32_t kind = m_bytes[0] & 0xF0;
        if (m_count < (kind == 0xC0 || kind == 0xD0 ? 2 : 3))
            return;
        sysmidi_enqbigpacket(sysmidi_nametoport(port->name, 1), m_bytes, 0, m_count, 1);
        m_count = 0;
    }

    uint8_t m_bytes[3];
    int32_t m_count = 0;
};

int kiv_main(void*)
{
    Loop::set_up();
    return 0;
}
