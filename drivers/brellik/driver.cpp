#include "driver.h"

#include <kiv/deferred.h>
#include <kiv/post.h>

#include <string>

namespace brellik {

static t_symbol* active_driver;

void Driver::set_up()
{
    active_driver = gensym("__hostsync_driver__");
    Transport::set_up_clock_source();
    kiv::Class<Driver> c("brellik");
    kiv::answer_engine(c)
        .on<&Driver::set_version>("version")
        .on<&Driver::play>("transport")
        .on<&Driver::reposition>("reposition")
        .on<&Driver::set_loop>("loop")
        .on<&Driver::set_tempo>("bpm")
        .on<&Driver::set_samples_per_quarter>("tempo")
        .on<&Driver::set_signature>("signature")
        .on<&Driver::request_port_count>("nummidiports")
        .raw<&Driver::change_port<&MidiPorts::attach, true>>("attachmidiinput")
        .raw<&Driver::change_port<&MidiPorts::attach, false>>("attachmidioutput")
        .raw<&Driver::change_port<&MidiPorts::detach, true>>("detachmidiinput")
        .raw<&Driver::change_port<&MidiPorts::detach, false>>("detachmidioutput")
        .raw<&Driver::send_midi>("sendbytes");
}

// ---- opening and closing ---------------------------------------------------------------------------------------------------

Driver::Driver()
{
    placeholder = 1;
    maxvs = most_frames;
    vs = 1024;
}

Driver* Driver::create(kiv::Atoms arguments)
{
    if (arguments.empty())
        return kiv::make<Driver>();
    auto configuration = register_device(panel, class_getpath(kiv::class_of<Driver>));
    if (!configuration) {
        object_error(nullptr, "brellik:  please check ReWire installation and restart Kiv/Yrm.");
        return nullptr;
    }
    auto* x = kiv::make<Driver>();
    if (x && x->open(*configuration))
        return x;
    object_error(nullptr, "brellik: unable to open server.");
    object_free(x);
    return nullptr;
}

bool Driver::open(const Configuration& configuration)
{
    placeholder = 0;
    outputs = configuration.channels;
    m_session = std::make_unique<Session>(*this, configuration.device_name);
    if (!m_session->channel.open())
        return false;
    m_session->transport.bind();
    active_driver->thing = this;
    request_port_count(1);
    return true;
}

void Driver::closed()
{
    if (!m_session)
        return;
    m_session->channel.close();
    m_session->ports.delete_all();
    m_session->transport.unbind();
    if (active_driver->thing == this)
        active_driver->thing = nullptr;
    panel.close();
}

int32_t Driver::start()
{
    using enum Channel::Result;
    if (!m_session)
        return -1;
    m_session->transport.forget_notifications();
    auto result = m_session->channel.start_audio();
    if (result == TIMED_OUT)
        object_error(this, "brellik: timeout waiting for audio to start");
    else if (result != DONE)
        object_error(this, "brellik: error starting audio.  Is ReWire mixer running?");
    if (result == NO_LINK)
        m_session->request_engine_stop();
    return result == DONE ? 0 : -1;
}

void Driver::stop()
{
    if (m_session)
        m_session->channel.stop_audio();
}

void Driver::reset()
{
    if (auto rate = mixer_rate())
        object_method(sym::dsp->thing, gensym("prefsr"), int32_t(*rate));
}

// ---- settings --------------------------------------------------------------------------------------------------------------

void Driver::set_rate(int32_t* rate)
{
    if (double chosen = mixer_rate().value_or(*rate); chosen > 0)
        sr = chosen;
    *rate = int32_t(sr);
    if (m_session)
        m_session->transport.set_rate(sr);
}

void Driver::list_rates(int32_t* rates, int32_t* count)
{
    rates[0] = int32_t(mixer_rate().value_or(sr));
    *count = 1;
}

void Driver::list_buffer_sizes(int32_t* sizes, int32_t* count)
{
    *count = 0;
    for (int32_t size = 32; size <= most_frames; size *= 2)
        sizes[(*count)++] = size;
}

void Driver::list_devices(t_symbol** class_name, int32_t* count, t_symbol**)
{
    *class_name = gensym("brellik");
    *count = 0;
}

void Driver::describe_option(int32_t index, t_audiooption* option)
{
    constexpr int32_t choice_count = 17;
    if (index != 0)
        return;
    *option = { gensym("Midi Ports"), gensym("nummidiports"), sym::empty, 0, 0, option->choices, choice_count };
    for (int32_t count = 0; count < choice_count; ++count)
        option->choices[count] = gensym(std::to_string(count).c_str());
}

void Driver::get_option(int32_t index, int32_t* value)
{
    if (index == 0)
        *value = port_count();
}

void Driver::describe_channel(int32_t index, int32_t is_input, t_audiochannel* channel)
{
    if (!is_input)
        *channel = { gensym(("ReWire Out " + std::to_string(index + 1)).c_str()), 0, index + 1, 4 };
    channel->is_input = is_input;
    channel->reserved = 0;
}

void Driver::save_preferences(t_binbuf* lines)
{
    binbuf_vinsert(lines, "ssl", gensym("#AD"), sym::version, m_version);
    binbuf_vinsert(lines, "ssl", gensym("#AD"), gensym("nummidiports"), port_count());
}

// The stored number holds while the lines behind it are read.
void Driver::set_version(int32_t version)
{
    m_version = version;
    auto become_current = [](void* x, t_symbol*, int32_t, t_atom*) { static_cast<Driver*>(x)->m_version = 20040504; };
    defer_low(this, become_current, nullptr, 0, nullptr);
}

// ---- requests to the mixer -------------------------------------------------------------------------------------------------

void Driver::send(const Event& event)
{
    if (m_session)
        m_session->channel.send(event);
}

void Driver::set_loop(double start, double end, int32_t is_on)
{
    send({ LOOP, truncated(start * ticks_per_quarter), truncated(end * ticks_per_quarter), uint8_t(is_on) });
}

void Driver::set_tempo(double beats_per_minute)
{
    if (int32_t thousandths = truncated(beats_per_minute * 1000); thousandths > 0)
        send({ TEMPO, thousandths });
}

void Driver::set_samples_per_quarter(double samples)
{
    if (samples > 0)
        set_tempo(sr * 60 / samples);
}

// ---- MIDI ------------------------------------------------------------------------------------------------------------------

void Driver::request_port_count(int32_t count)
{
    t_atom atom;
    atom_setlong(&atom, count);
    kiv::on_main_thread<&Driver::set_port_count>(this, nullptr, 1, &atom);
}

// New ports are attached to the active driver, so no other may ask for any.
void Driver::set_port_count(t_symbol*, kiv::Atoms count)
{
    if (active_driver->thing != this)
        return;
    if (m_session->ports.set_count(count[0].l))
        object_method(sym::dsp->thing, sym::reset);
    else
        object_error(this, "brellik: can't get sysmidi object.");
}

template<auto Change, bool is_input> void Driver::change_port(t_sysmidi_port* port)
{
    if (m_session)
        (m_session->ports.*Change)(port, is_input);
}

// The slot stands for the channel, so system messages, which have none, can't travel.
void Driver::send_midi(t_sysmidi_port* port, int32_t, int32_t status, int32_t data1, int32_t data2)
{
    auto slot = m_session && status < 0xF0 ? m_session->ports.slot_of_enabled_output(port) : std::nullopt;
    if (slot)
        send({ MIDI, 0, 0, int16_t(*slot / 16), int16_t(*slot % 16), int16_t(status & ~0xF), int16_t(data1), int16_t(data2) });
}

}
