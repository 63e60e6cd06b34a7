#include "alsa_device.h"

#include <kiv/thread.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstdio>

#include "pcm.h"

namespace tovrin {
namespace {

class AlsaDevice : public Device {
public:
    explicit AlsaDevice(std::string name)
        : m_name(std::move(name))
    {
    }
    ~AlsaDevice() override { AlsaDevice::stop(); }

    int32_t initialise(DriverInfo& info) override;
    int32_t get_channels(int32_t& inputs, int32_t& outputs) override;
    int32_t get_channel_info(ChannelInfo& info) override;
    int32_t get_buffer_sizes(BufferSizes& sizes) override;
    int32_t get_latencies(int32_t& input, int32_t& output) override;
    int32_t check_rate(double rate) override;
    int32_t set_rate(double rate) override;
    int32_t get_rate(double& rate) override;
    int32_t get_clock_sources(std::span<ClockSource> sources, int32_t& count) override;
    int32_t set_clock_source(int32_t index) override { return index == 0 ? DEVICE_OK : NOT_PRESENT; }
    int32_t create_buffers(std::span<ChannelBuffer> buffers, int32_t frames, const HostCallbacks& callbacks) override;
    int32_t dispose_buffers() override;
    int32_t start() override;
    int32_t stop() override;
    int32_t get_sample_position(TimeInfo& time) override;
    int32_t use_feature(Feature feature, const InputMonitor*) override
    {
        return feature == Feature::CAN_TIME_INFO ? FEATURE_SUCCESS : NOT_PRESENT;
    }

private:
    // Calls the method of each open direction until one fails.
    template<class... Args> int for_both(int (Pcm::*method)(Args...), Args... args)
    {
        for (auto* pcm : m_open)
            if (int result = (pcm->*method)(args...); result < 0)
                return result;
        return 0;
    }

    void run();
    int run_until_error();

    std::string m_name;
    std::atomic<bool> m_is_running = false;
    Pcm m_input { true, m_is_running }, m_output { false, m_is_running };
    std::vector<Pcm*> m_open;      // the output first
    unsigned m_rate = 0;
    int32_t m_frames = 0;      // 0 without buffers
    HostCallbacks m_callbacks {};
    t_systhread m_thread = 0;
    uint64_t m_position = 0;
    int32_t m_half = 0;
};

int32_t AlsaDevice::initialise(DriverInfo& info)
{
    QuietAlsa quiet;
    int result = m_output.open(m_name);
    if (result == 0)
        m_open.push_back(&m_output);
    if (m_input.open(m_name) == 0)
        m_open.push_back(&m_input);
    std::snprintf(info.name, sizeof info.name, "%s", m_name.c_str());
    if (m_open.empty()) {
        std::snprintf(info.error_message, sizeof info.error_message, "%s", snd_strerror(result));
        return result;
    }
    m_rate = m_open[0]->nearest_rate(44100);
    return DEVICE_OK;
}

int32_t AlsaDevice::get_channels(int32_t& inputs, int32_t& outputs)
{
    inputs = m_input.channels();
    outputs = m_output.channels();
    return DEVICE_OK;
}

int32_t AlsaDevice::get_channel_info(ChannelInfo& info)
{
    auto& pcm = info.is_input ? m_input : m_output;
    if (info.channel < 0 || info.channel >= pcm.channels())
        return -EINVAL;
    info.is_active = m_frames > 0;
    info.sample_type = pcm.sample_type();
    std::snprintf(info.name, sizeof info.name, "%s %d", info.is_input ? "Input" : "Output", info.channel + 1);
    return DEVICE_OK;
}

// Where no power of two is a period of both directions, the next larger one is offered.
int32_t AlsaDevice::get_buffer_sizes(BufferSizes& sizes)
{
    constexpr snd_pcm_uframes_t smallest = 16, largest = 8192;
    snd_pcm_uframes_t least = smallest, most = largest;
    for (auto* pcm : m_open) {
        least = std::clamp(pcm->least_period(), least, largest);
        most = std::min(pcm->largest_period(), most);
    }
    sizes.least = int32_t(std::bit_ceil(least));
    sizes.most = std::max(int32_t(std::bit_floor(most)), sizes.least);
    sizes.preferred = std::clamp(512, sizes.least, sizes.most);
    sizes.granularity = -1;
    return DEVICE_OK;
}

int32_t AlsaDevice::get_latencies(int32_t& input, int32_t& output)
{
    input = m_input.latency();
    output = m_output.latency();
    return m_frames > 0 ? DEVICE_OK : NOT_PRESENT;
}

int32_t AlsaDevice::check_rate(double rate)
{
    QuietAlsa quiet;
    return std::ranges::all_of(m_open, [=](Pcm* pcm) { return pcm->takes_rate(unsigned(rate)); }) ? DEVICE_OK : -EINVAL;
}

int32_t AlsaDevice::set_rate(double rate)
{
    if (unsigned(rate) == m_rate)
        return DEVICE_OK;
    if (m_thread)
        return -EBUSY;
    QuietAlsa quiet;
    int result = m_frames > 0 ? for_both(&Pcm::apply, unsigned(rate)) : check_rate(rate);
    if (result == 0)
        m_rate = unsigned(rate);
    else if (m_frames > 0)
        for_both(&Pcm::apply, m_rate);
    return result;
}

int32_t AlsaDevice::get_rate(double& rate)
{
    rate = m_rate;
    return DEVICE_OK;
}

int32_t AlsaDevice::get_clock_sources(std::span<ClockSource> sources, int32_t& count)
{
    sources[0] = { 0, -1, -1, 1, "Internal" };
    count = 1;
    return DEVICE_OK;
}

int32_t AlsaDevice::create_buffers(std::span<ChannelBuffer> buffers, int32_t frames, const HostCallbacks& callbacks)
{
    QuietAlsa quiet;
    for (auto* pcm : m_open)
        pcm->allocate(frames);
    if (int result = for_both(&Pcm::apply, m_rate))
        return result;
    for (auto& buffer : buffers)
        for (int32_t half : { 0, 1 })
            buffer.halves[half] = (buffer.is_input ? m_input : m_output).buffer(buffer.channel, half);
    m_frames = frames;
    m_callbacks = callbacks;
    return DEVICE_OK;
}

int32_t AlsaDevice::dispose_buffers()
{
    stop();
    for (auto* pcm : m_open)
        pcm->allocate(0);
    m_frames = 0;
    return DEVICE_OK;
}

// ---- running ---------------------------------------------------------------------------------------------------------------

int32_t AlsaDevice::start()
{
    constexpr int32_t real_time = 30;      // where the user may not have it, the thread runs without
    if (m_frames == 0 || m_thread)
        return -EBADFD;
    QuietAlsa quiet;
    if (int result = for_both(&Pcm::prepare))
        return result;
    m_position = 0;
    m_is_running = true;
    auto run = [](void* device) -> void* {
        static_cast<AlsaDevice*>(device)->run();
        return nullptr;
    };
    return systhread_create(run, this, 0, real_time, 0, &m_thread) == 0 ? DEVICE_OK : -EAGAIN;
}

int32_t AlsaDevice::stop()
{
    m_is_running = false;
    if (!m_thread)
        return DEVICE_OK;
    systhread_join(m_thread, nullptr);
    m_thread = 0;
    QuietAlsa quiet;
    for (auto* pcm : m_open)
        pcm->drop();
    return DEVICE_OK;
}

int32_t AlsaDevice::get_sample_position(TimeInfo& time)
{
    auto now = std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch());
    time = { uint64_t(now.count()), m_position, true, true };
    return DEVICE_OK;
}

// After an underrun, or when the machine has slept, both directions begin anew, so that they stay in step.
void AlsaDevice::run()
{
    QuietAlsa quiet;
    int result;
    do
        result = run_until_error();
    while (m_is_running && (result == -EPIPE || result == -ESTRPIPE) && for_both(&Pcm::prepare) == 0);
    if (m_is_running)
        m_callbacks.message(m_callbacks.host, RESET_REQUEST, 0);
}

int AlsaDevice::run_until_error()
{
    int result = for_both(&Pcm::begin);
    while (result == 0 && m_is_running) {
        if (int failure = m_input.channels() > 0 ? m_input.transfer(m_half) : 0)
            return failure;
        TimeInfo time;
        get_sample_position(time);
        m_callbacks.switch_buffers_at(m_callbacks.host, m_half, time);
        result = m_output.channels() > 0 ? m_output.transfer(m_half) : 0;
        m_position += uint64_t(m_frames);
        m_half = 1 - m_half;
    }
    return result;
}

std::vector<std::string> list_names()
{
    QuietAlsa quiet;
    std::vector<std::string> names { "default" };
    void** hints = nullptr;
    if (snd_device_name_hint(-1, "pcm", &hints) < 0)
        return names;
    for (void** hint = hints; *hint; ++hint) {
        char* name = snd_device_name_get_hint(*hint, "NAME");
        if (name && std::ranges::find(names, name) == names.end())
            names.push_back(name);
        std::free(name);
    }
    snd_device_name_free_hint(hints);
    return names;
}

std::unique_ptr<Device> load(const std::string& name) { return std::make_unique<AlsaDevice>(name); }

}

const DeviceList alsa_devices { list_names, load };

}
