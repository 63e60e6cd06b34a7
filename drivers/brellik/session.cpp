#include "session.h"

#include <kiv/attribute.h>
#include <kiv/clock.h>
#include <kiv/queue.h>

namespace brellik {

Session::Session(t_audiodriver& driver, const std::string& device_name)
    : channel(driver, *this, device_name)
    , m_driver(driver)
{
}

void Session::restart_needed()
{
    auto restart = [](void*, t_symbol*, int32_t, t_atom*) { object_method(sym::dsp->thing, sym::reset); };
    defer_low(&m_driver, restart, nullptr, 0, nullptr);
}

// A render needs no mixer, and "stop" would cancel it.
void Session::request_engine_stop()
{
    auto stop = [](void*, t_symbol*, int32_t, t_atom*) {
        auto* engine = sym::dsp->thing;
        if (engine && object_attr_getsym(engine, gensym("drivername")) != gensym("NonRealTime"))
            object_method(engine, sym::stop);
    };
    defer_low(&m_driver, stop, nullptr, 0, nullptr);
}

bool Session::process_buffer(int32_t frames)
{
    if (!m_driver.callback)
        return false;
    m_milliseconds_per_sample = m_driver.sr > 0 ? 1000 / m_driver.sr : 0;
    clock_getftime(&m_buffer_end);
    m_buffer_end += frames * m_milliseconds_per_sample;
    if (!sys_getdspstate())
        return false;
    sys_setprocessflag(1);
    transport.notify_changes();
    m_driver.callback(&m_driver, frames);
    sys_setprocessflag(0);
    transport.advance(frames);
    return true;
}

// The atoms are a port, which may have been deleted since, and the length and the three bytes in one word.
static void enter_midi(void*, t_symbol*, int32_t argc, t_atom* argv)
{
    if (argc != 2 || argv[0].type != ATOM_OBJECT || argv[1].type != ATOM_LONG
        || object_classname(argv[0].o) != gensym("midiport"))
        return;
    int32_t packed = argv[1].l;
    const uint8_t bytes[] { uint8_t(packed >> 16), uint8_t(packed >> 8), uint8_t(packed) };
    double now = 0;
    clock_getftime(&now);
    sysmidi_enqbigpacket(static_cast<t_sysmidi_port*>(argv[0].o), bytes, now, packed >> 24, 0);
}

void Session::deliver_midi(const Event& event)
{
    auto* port = event.bus >= 0 && event.channel >= 0 ? ports.receiver_at(event.bus * 16 + event.channel) : nullptr;
    if (!port)
        return;
    int32_t length = event.status == 0xC0 || event.status == 0xD0 ? 2 : 3;
    t_atom atoms[2];
    atom_setobj(&atoms[0], port);
    atom_setlong(&atoms[1], length << 24 | uint8_t(event.status) << 16 | uint8_t(event.data1) << 8 | uint8_t(event.data2));
    schedule(&m_driver, enter_midi, truncated(event.a * m_milliseconds_per_sample + m_buffer_end), nullptr, 2, atoms);
}

}
