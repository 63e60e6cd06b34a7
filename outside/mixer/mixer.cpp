// The box `mixer~ [device name]`, into which another KivRT plays with the driver brellik. Its signal outlets are that program's
// first two channels. MIDI goes in at the inlet and out of the third outlet, as lists: slot, status, data, data.
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/deferred.h>
#include <kiv/dsp.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <cstdio>
#include <memory>

#include "mixer_transport.h"
#include "server.h"

namespace {

using brellik::Event;

class Mixer : public kiv::SignalObject {
public:
    static void set_up()
    {
        kiv::Class<Mixer> c("mixer~");
        c.on<&Mixer::send_midi>("list").raw<&Mixer::dsp>("dsp").raw<&Mixer::assist>("assist");
        class_dspinit(c.get());
    }

    static Mixer* create(kiv::Optional<t_symbol*> argument)
    {
        const char* name = *argument.value->name ? argument.value->name : "Kiv 6";
        auto* x = kiv::make<Mixer>(name);
        if (!x || x->m_server->open())
            return x;
        error("mixer~: can't serve the device \"%s\"; has another mixer that name?", name);
        object_free(x);
        return nullptr;
    }

    explicit Mixer(const char* device_name)
        : m_server(std::make_unique<Server>(
            device_name, [this](double rate) { return m_transport.describe(rate); },
            [this](const Event& event) { receive(event); }))
    {
        z_dsp_setup(this, 0);
        m_midi_out = outlet_new(this, "list");
        outlet_new(this, "signal");
        outlet_new(this, "signal");
    }

    void closed()
    {
        z_dsp_free(this);
        m_server->close();
    }

private:
    // A render may wait for its client as for the disk; a device that plays may not.
    void dsp(t_signal** signals, int16_t*)
    {
        bool is_rendering = object_attr_getsym(sym::dsp->thing, gensym("drivername")) == gensym("NonRealTime");
        dsp_add(perform, m_server.get(), signals[0]->vector, signals[1]->vector, signals[0]->n, is_rendering ? 5000 : 50);
    }

    static t_word* perform(t_word* w)
    {
        reinterpret_cast<Server*>(w[1])->read(
            reinterpret_cast<float*>(w[2]), reinterpret_cast<float*>(w[3]), int32_t(w[4]), int32_t(w[5]));
        return w + 6;
    }

    void send_midi(t_symbol*, kiv::Atoms atoms)
    {
        auto number = [&](size_t index) { return index < atoms.size() ? atom_getlong(&atoms[index]) : 0; };
        auto data = [&](size_t index) { return int16_t(std::clamp(number(index), 0, 127)); };
        int32_t slot = number(0), status = number(1);
        if (atoms.size() < 3 || slot < 0 || slot >= brellik::most_ports || status < 0x80 || status >= 0xF0)
            return object_error(this, "needs a slot from 0 to 255, a status from 128 to 239, and its data");
        m_server->send({ brellik::MIDI, 0, 0, int16_t(slot / 16), int16_t(slot % 16), int16_t(status & 0xF0), data(2), data(3) });
    }

    // On the server's thread, which hands the event to the scheduler.
    void receive(const Event& event)
    {
        bool is_midi = event.type == brellik::MIDI;
        auto numbers = is_midi ? std::array<int32_t, 4> { event.bus * 16 + event.channel, event.status, event.data1, event.data2 }
                               : std::array<int32_t, 4> { event.type, event.a, event.b, event.bus };
        t_atom atoms[4];
        for (size_t i = 0; i < numbers.size(); ++i)
            atom_setlong(&atoms[i], numbers[i]);
        schedule_delay(
            this, is_midi ? kiv::gimme_method<&Mixer::output_midi> : kiv::gimme_method<&Mixer::obey>, 0, nullptr, 4, atoms);
    }

    void output_midi(t_symbol*, kiv::Atoms atoms) { outlet_list(m_midi_out, sym::list, int32_t(atoms.size()), atoms.data()); }
    void obey(t_symbol*, kiv::Atoms atoms) { m_transport.obey({ atoms[0].l, atoms[1].l, atoms[2].l, int16_t(atoms[3].l) }); }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        constexpr int32_t inlet = 1, capacity = 256;
        constexpr const char* outlets[] { "(signal) Client's Channel 1", "(signal) Client's Channel 2",
            "MIDI from the Client: Slot, Status, Data, Data" };
        std::snprintf(text, capacity, "%s",
            str_tr(kind == inlet ? "MIDI to the Client: Slot, Status, Data, Data" : outlets[std::clamp(index, 0, 2)]));
    }

    MixerTransport m_transport;
    std::unique_ptr<Server> m_server;
    t_outlet* m_midi_out;
};

}

int kiv_main(void*)
{
    Mixer::set_up();
    return 0;
}
