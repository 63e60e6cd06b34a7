// What tovrin does on its device's thread. A buffer switch allocates nothing and posts nothing.
#include <kiv/scheduler.h>
#include <kiv/systime.h>

#include <cstring>

#include "driver.h"

namespace tovrin {

HostCallbacks Driver::host_callbacks()
{
    return {
        this,
        [](void* x, int32_t half) { static_cast<Driver*>(x)->switch_buffers(half); },
        [](void* x, double) { static_cast<Driver*>(x)->request_restart(); },
        [](void* x, int32_t selector, int32_t value) { return static_cast<Driver*>(x)->answer_device(selector, value); },
        [](void* x, int32_t half, const TimeInfo& time) { static_cast<Driver*>(x)->switch_buffers_at(half, time); },
    };
}

int32_t Driver::answer_device(int32_t selector, int32_t value)
{
    switch (selector) {
    case IS_SUPPORTED:
        return value == ENGINE_VERSION || value == RESET_REQUEST || (value >= RESYNC_REQUEST && value <= SUPPORTS_TIME_INFO);
    case ENGINE_VERSION: return 2;
    case RESET_REQUEST:
    case RESYNC_REQUEST: request_restart(); return 1;
    case LATENCIES_CHANGED: read_latencies(); return 0;
    default: return selector == SUPPORTS_TIME_INFO;
    }
}

void Driver::read_latencies()
{
    int32_t input = 0, output = 0;
    if (device().get_latencies(input, output) != DEVICE_OK)
        input = output = vs;
    auto set = [rate = sr == 0 ? 44100 : sr](Latency& latency, int32_t samples) {
        latency.samples = samples;
        latency.milliseconds = samples * 1000.0 / rate;
    };
    set(m_input_latency, input);
    set(m_output_latency, output);
}

void Driver::switch_buffers(int32_t half)
{
    ++m_plain_switches;
    TimeInfo time {};
    time.has_time = time.has_position = m_device->get_sample_position(time) == DEVICE_OK;
    switch_buffers_at(half, time);
}

void Driver::switch_buffers_at(int32_t half, const TimeInfo& time)
{
    ++m_timed_switches;
    double now = buffer_time(time);
    times = { now, now - m_input_latency.milliseconds, now + m_output_latency.milliseconds };
    if (sys_getdspstate())
        process(half & 1);
    else
        for (int32_t i = 0; i < outputs; ++i)
            std::memset(m_buffers[inputs + i].halves[half & 1], 0, size_t(vs) * m_outputs.all[i].format->width);
    if (m_announces_outputs)
        m_device->announce_outputs();
    if (m_switches_until_stop > 0)
        --m_switches_until_stop;
}

// The device's clock is laid over the system timer at the first buffer.
double Driver::buffer_time(const TimeInfo& time)
{
    if (!time.has_time || !time.has_position)
        return systimer_gettime();
    double device_time = double(time.nanoseconds) * 1e-6;
    if (time.sample_position == 0) {
        if (time.nanoseconds == 0)
            device_time = systime_ms();
        m_first_device_time = device_time;
        m_first_timer_time = systimer_gettime();
        read_latencies();
    }
    return device_time - m_first_device_time + m_first_timer_time;
}

void Driver::process(int32_t half)
{
    sys_setprocessflag(1);
    for (int32_t i = 0; i < inputs; ++i)
        m_inputs.all[i].format->input(invecs[i], m_buffers[i].halves[half], vs);
    callback(this, vs);
    bool is_limiting = m_output_limit != 0;
    for (int32_t i = 0; i < outputs; ++i) {
        if (is_limiting)
            limit_samples(outvecs[i], vs);
        m_outputs.all[i].format->output(outvecs[i], m_buffers[inputs + i].halves[half], vs);
    }
    sys_setprocessflag(0);
}

}
