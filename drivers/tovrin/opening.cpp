// The life of tovrin's device: loaded, configured, given buffers, started, and all of that undone.
#include <kiv/application.h>
#include <kiv/post.h>
#include <kiv/thread.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

#include "driver.h"

namespace tovrin {

static constexpr int32_t candidate_rates[] = { 22050, 32000, 44100, 48000, 64000, 88200, 96000, 128000, 176400, 192000 };

Device& Driver::device() const
{
    static Device absent;
    auto* owner = placeholder && active ? active : this;
    return owner->m_device ? *owner->m_device : absent;
}

int32_t Driver::initialise()
{
    try {
        if (load_device() != 0)
            return -1;
        if (int32_t result = configure()) {
            object_error(this, "tovrin: error %d from tovrin_configure", result);
            return result;
        }
    } catch (...) {
        object_error(this, "Yrm/ASIO: Unexpected error loading driver %s", m_device_name->name);
        return -1;
    }
    m_is_initialised = true;
    return 0;
}

// Any patcher can set the name, and to ALSA a name may be a shell command: so only those of the list are loaded.
int32_t Driver::load_device()
{
    auto names = installed.names();
    if (!*m_device_name->name && !names.empty())
        m_device_name = gensym(names[0].c_str());
    const char* name = m_device_name->name;
    if (std::ranges::find(names, name) != names.end())
        m_device = installed.load(name);
    if (!m_device) {
        object_error(this, "Yrm/ASIO: error loading ASIO driver for %s", name);
        object_error(this, "Yrm ASIO: Error %d loading driver %s.", -1, name);
        return -1;
    }
    m_info = { .main_window = main_get_frame() };
    int32_t result = m_device->initialise(m_info);
    if (result != DEVICE_OK) {
        object_error(this, "Yrm ASIO: %s: initialization error %d", name, result);
        object_error(this, " %.*s", int(sizeof m_info.error_message), m_info.error_message);
        m_device.reset();
    }
    return result;
}

// ---- configuring -----------------------------------------------------------------------------------------------------------

int32_t Driver::configure()
{
    if (read_buffer_sizes() != 0)
        return -1;
    if (int32_t result = allocate()) {
        object_error(this, "tovrin: error %d from tovrin_allocate", result);
        return result;
    }
    read_rates();
    m_announces_outputs = device().announce_outputs() == DEVICE_OK;
    if (read_channels(true) != 0 || read_channels(false) != 0)
        return -1;
    read_clock_sources();
    for (auto feature : { Feature::CAN_MONITOR, Feature::CAN_TIME_INFO, Feature::CAN_TIME_CODE, Feature::CAN_TRANSPORT })
        device().use_feature(feature);      // a device may offer a feature only once it was asked for it
    return 0;
}

int32_t Driver::read_buffer_sizes()
{
    BufferSizes sizes {};
    device().get_buffer_sizes(sizes);
    if ((sizes.least % 4 != 0 && sizes.most % 4 != 0) || sizes.preferred < 1) {
        object_error(this, "Yrm/ASIO: %s: can't deal with %d bufsize", m_device_name->name, sizes.least);
        return -1;
    }
    if (sizes.least % 4 != 0)
        sizes.least = sizes.most;
    m_sizes = sizes;
    return 0;
}

// The channels are counted once for each opening. Later calls keep the chosen size.
int32_t Driver::allocate()
{
    if (!m_buffers.empty())
        return fit_vectors_to(vs);
    int32_t input_count = 0, output_count = 0;
    device().get_channels(input_count, output_count);
    m_inputs.create(size_t(std::max(input_count, 0)));
    m_outputs.create(size_t(std::max(output_count, 0)));
    if (m_inputs.all.empty() && m_outputs.all.empty()) {
        object_error(this, "tovrin: device has no inputs or outputs?");
        return -1;
    }
    if (fit_vectors_to(m_sizes.preferred) != 0)
        return -1;
    inputs = int32_t(m_inputs.all.size());
    outputs = int32_t(m_outputs.all.size());
    invecs = m_inputs.vectors.data();
    outvecs = m_outputs.vectors.data();
    inuse_in = m_inputs.in_use.data();
    inuse_out = m_outputs.in_use.data();
    m_buffers.resize(size_t(inputs) + size_t(outputs));
    return 0;
}

// Sets `vs` and `maxvs`, unless there is no memory for the vectors.
int32_t Driver::fit_vectors_to(int32_t size)
{
    int32_t most = std::max(size, are_sizes_limited ? m_sizes.preferred : m_sizes.most);
    if (!m_inputs.reserve(most) || !m_outputs.reserve(most))
        return -1;
    vs = size;
    maxvs = most;
    return 0;
}

void Driver::read_rates()
{
    m_rates.clear();
    for (int32_t rate : candidate_rates)
        if (device().check_rate(rate) == DEVICE_OK)
            m_rates.push_back(rate);
    if (m_rates.empty())
        object_error(this, "tovrin: no samplerates work for us!");
}

int32_t Driver::read_channels(bool is_input)
{
    for (int32_t index = 0; auto& [info, format] : (is_input ? m_inputs : m_outputs).all) {
        info = { .channel = index, .is_input = is_input, .sample_type = -1 };
        if (int32_t result = device().get_channel_info(info))
            object_error(
                this, "ASIOGetChannelInfo: returned error %d for %schannel %d", result, is_input ? "" : "output ", index);
        format = find_sample_format(info.sample_type);
        if (!format) {
            object_error(this, "Yrm/ASIO: %s: data format (%d) not supported", m_device_name->name, info.sample_type);
            return -1;
        }
        if (m_has_buffers)
            for (void* half : m_buffers[is_input ? index : inputs + index].halves)
                std::memset(half, 0, size_t(vs) * format->width);
        ++index;
    }
    return 0;
}

void Driver::read_clock_sources()
{
    m_clock_sources.assign(AUDIODRIVER_MAX_NAMES, {});
    int32_t count = 0;
    int32_t result = device().get_clock_sources(m_clock_sources, count);
    if (result != DEVICE_OK)
        object_error(this, "tovrin: ASIOGetClockSources() returned %d.", result);
    m_clock_sources.resize(result == DEVICE_OK ? std::clamp<int32_t>(count, 0, AUDIODRIVER_MAX_NAMES) : 0);
}

// ---- buffers ---------------------------------------------------------------------------------------------------------------

int32_t Driver::build_buffers()
{
    if (m_has_buffers)
        return configure();
    for (int32_t i = 0; i < std::ssize(m_buffers); ++i)
        m_buffers[i] = { .is_input = i < inputs, .channel = i < inputs ? i : i - inputs };
    if (int32_t result = device().create_buffers(m_buffers, vs, m_callbacks)) {
        object_error(this, "ASIOCreateBuffers error %d", result);
        print();
        return -1;
    }
    read_latencies();
    m_has_buffers = true;
    return configure();
}

void Driver::dispose_buffers()
{
    if (!std::exchange(m_has_buffers, false))
        return;
    if (int32_t result = device().dispose_buffers())
        object_error(this, "tovrin: ASIODisposeBuffers() returned %d.", result);
}

// ---- running ---------------------------------------------------------------------------------------------------------------

int32_t Driver::start()
{
    if (!m_is_initialised) {
        object_error(this, "tovrin_start: driver has not been initialized!");
        return -1;
    }
    if (m_is_running)
        return 0;
    if (int32_t result = build_buffers()) {
        object_error(this, "tovrin: error %d from tovrin_makebuffers", result);
        return result;
    }
    m_plain_switches = 0;
    m_timed_switches = 0;
    bool uses_inputs = std::ranges::count(m_inputs.in_use, 0) < std::ssize(m_inputs.in_use);
    int32_t result = device().start(uses_inputs);
    if (result != DEVICE_OK)
        object_error(this, "Yrm/ASIO: %s: driver start error %d", m_device_name->name, result);
    m_is_running = result == DEVICE_OK;
    return result;
}

// The device plays on for three buffers, so that both halves are silent when it stops.
void Driver::stop()
{
    using namespace std::chrono;
    if (!std::exchange(m_is_running, false))
        return;
    m_switches_until_stop = 3;
    for (auto end = steady_clock::now() + 300ms; m_switches_until_stop > 0 && steady_clock::now() < end;)
        systhread_sleep(10);
    if (int32_t result = device().stop())
        object_error(this, "tovrin: ASIOStop() returned %d.", result);
    m_switches_until_stop = 0;
}

void Driver::close()
{
    stop();
    dispose_buffers();
    m_device.reset();
    m_is_initialised = false;
    inputs = outputs = 0;
    invecs = outvecs = nullptr;
    inuse_in = inuse_out = nullptr;
    m_inputs.clear();
    m_outputs.clear();
    m_buffers.clear();
}

int32_t Driver::reset()
{
    close();
    return placeholder ? -1 : initialise();
}

}
