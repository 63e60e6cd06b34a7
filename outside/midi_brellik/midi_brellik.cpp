// The MIDI driver behind the ports of the audio driver brellik. It opens nothing, has no ports until brellik asks for some, and
// saves none. A port's `data1` is brellik's; `data2` holds the message that is being put together, and `data3` the audio
// driver that asked for the port.
#include <kiv/box.h>
#include <kiv/midi.h>
#include <kiv/post.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>

namespace {

class Driver : public t_sysmidi_driver {
public:
    static Driver* create() { return kiv::make<Driver>(); }
    static void set_up()
    {
        kiv::Class<Driver> c("midi_brellik");
        c.on<&Driver::create_port>("createinport")
            .on<&Driver::create_port>("createoutport")
            .raw<&Driver::delete_port>("deleteinport")
            .raw<&Driver::delete_port>("deleteoutport");
        for (auto* without_effect : { "mididriverinfo", "setup", "openports", "portenable", "setupdialog", "saveprefs", "stop" })
            c.raw<method_false>(without_effect);
    }
    Driver()
    {
        name = gensym("midi_brellik");
        available = 1;
        write = [](t_sysmidi_driver* x, t_sysmidi_port* port, int32_t count, int32_t byte1, int32_t byte2, int32_t byte3) {
            static_cast<Driver*>(x)->send(port, count, { uint8_t(byte1), uint8_t(byte2), uint8_t(byte3) });
        };
    }

private:
    struct Message {
        uint8_t status, first;
        bool has_first;
        uint8_t unused[5];
    };

    void create_port(t_symbol* message, kiv::Atoms atoms)
    {
        if (!m_audio_driver->thing || atoms.empty())
            return object_error(this, "ports need the audio driver brellik");
        bool is_input = message == gensym("createinport");
        auto* port = sysmidi_createport(
            sysmidi_uniqueid(), 0, atom_getsym(&atoms[0]), this, is_input, MIDI_PORT_ENABLED | MIDI_PORT_DYNAMIC);
        if (!port)
            return;
        object_method(m_audio_driver->thing, gensym(is_input ? "attachmidiinput" : "attachmidioutput"), port);
        port->data3 = reinterpret_cast<t_word>(m_audio_driver->thing);
    }

    static t_object* owner_of(const t_sysmidi_port* port) { return reinterpret_cast<t_object*>(port->data3); }

    void delete_port(t_sysmidi_port* port, int32_t is_input, int32_t* is_agreed)
    {
        object_method(owner_of(port), gensym(is_input ? "detachmidiinput" : "detachmidioutput"), port);
        *is_agreed = 1;
    }

    // `midiout` sends a byte at a time, and may leave out a status that stays the same.
    void send(t_sysmidi_port* port, int32_t count, std::array<uint8_t, 3> bytes)
    {
        constexpr uint8_t first_system_status = 0xF0, first_real_time_status = 0xF8;
        std::atomic_ref kept(port->data2);
        auto message = std::bit_cast<Message>(kept.load());
        for (uint8_t byte : std::span(bytes).first(size_t(std::clamp(count, 0, 3)))) {
            if (byte >= first_real_time_status)
                continue;
            if (byte & 0x80) {
                message = { byte < first_system_status ? byte : uint8_t(0) };
            } else if ((message.status & 0xE0) == 0xC0) {      // programs and channel pressure have one data byte
                object_method(owner_of(port), m_send_bytes, port, 2, message.status, byte, 0, 0.0);
            } else if (message.has_first) {
                object_method(owner_of(port), m_send_bytes, port, 3, message.status, message.first, byte, 0.0);
                message.has_first = false;
            } else if (message.status) {
                message = { message.status, byte, true };
            }
        }
        kept = std::bit_cast<t_word>(message);
    }

    t_symbol* m_audio_driver = gensym("__hostsync_driver__");
    t_symbol* m_send_bytes = gensym("sendbytes");
};

}

int kiv_main(void*)
{
    Driver::set_up();
    return 0;
}
