#include "library_device.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "calls.h"
#include "converters.h"

namespace devices {

int32_t LibraryDevice::initialise(DriverInfo& info)
{
    struct Answer {
        Offer offer;
        int32_t result = -ENOMEM;
    };
    auto answer = std::make_shared<Answer>();
    bool has_answered =
        call(key(), [answer, ask = m_library.examine, name = m_name] { answer->result = ask(name, answer->offer); });
    std::snprintf(info.name, sizeof info.name, "%s", m_name.c_str());
    int32_t result = has_answered ? answer->result : -ETIMEDOUT;
    if (result != DEVICE_OK) {
        std::snprintf(info.error_message, sizeof info.error_message, "%s",
            has_answered ? m_library.explain(result) : "the device doesn't answer");
        return result;
    }
    m_offer = std::move(answer->offer);
    bool has_usual_rate = std::ranges::count(m_offer.rates, 44100) > 0;
    m_rate = has_usual_rate || m_offer.rates.empty() ? 44100 : m_offer.rates[0];
    return DEVICE_OK;
}

int32_t LibraryDevice::get_channels(int32_t& inputs, int32_t& outputs)
{
    inputs = int32_t(m_offer.inputs.channels.size());
    outputs = int32_t(m_offer.outputs.channels.size());
    return DEVICE_OK;
}

int32_t LibraryDevice::get_channel_info(ChannelInfo& info)
{
    auto& [sample_type, channels] = side(info.is_input);
    if (info.channel < 0 || info.channel >= std::ssize(channels))
        return -EINVAL;
    info.is_active = m_frames > 0;
    info.sample_type = sample_type;
    std::snprintf(info.name, sizeof info.name, "%s", channels[size_t(info.channel)].c_str());
    return DEVICE_OK;
}

int32_t LibraryDevice::get_buffer_sizes(BufferSizes& sizes)
{
    sizes = m_offer.sizes;
    return DEVICE_OK;
}

int32_t LibraryDevice::get_latencies(int32_t& input, int32_t& output)
{
    if (!m_session)
        return NOT_PRESENT;
    input = m_session->input_latency;
    output = m_session->output_latency;
    return DEVICE_OK;
}

int32_t LibraryDevice::check_rate(double rate) { return std::ranges::count(m_offer.rates, rate) ? DEVICE_OK : -EINVAL; }

int32_t LibraryDevice::set_rate(double rate)
{
    if (rate == m_rate)
        return DEVICE_OK;
    if (m_session)
        return -EBUSY;
    int32_t result = check_rate(rate);
    if (result == DEVICE_OK)
        m_rate = rate;
    return result;
}

int32_t LibraryDevice::get_rate(double& rate)
{
    rate = m_rate;
    return DEVICE_OK;
}

int32_t LibraryDevice::get_clock_sources(std::span<ClockSource> sources, int32_t& count)
{
    sources[0] = { 0, -1, -1, 1, "Internal" };
    count = 1;
    return DEVICE_OK;
}

int32_t LibraryDevice::create_buffers(std::span<ChannelBuffer> buffers, int32_t frames, const HostCallbacks& callbacks)
{
    for (bool is_input : { true, false }) {
        auto count = int32_t(std::ranges::count(buffers, is_input, [](auto& buffer) { return buffer.is_input != 0; }));
        auto* format = find_sample_format(side(is_input).sample_type);
        (is_input ? m_buffers.inputs : m_buffers.outputs).allocate(count, frames, format ? size_t(format->width) : 0);
    }
    for (auto& [is_input, channel, halves] : buffers)
        for (int32_t half : { 0, 1 })
            halves[half] = (is_input ? m_buffers.inputs : m_buffers.outputs).channel(channel, half);
    m_frames = frames;
    m_callbacks = callbacks;
    return DEVICE_OK;
}

int32_t LibraryDevice::dispose_buffers()
{
    stop();
    m_buffers = {};
    m_frames = 0;
    return DEVICE_OK;
}

// ---- running ---------------------------------------------------------------------------------------------------------------

int32_t LibraryDevice::start(bool uses_inputs)
{
    if (m_frames == 0 || m_session)
        return -EBADFD;
    int32_t outputs = m_buffers.outputs.channels();
    ChannelCounts counts { uses_inputs || outputs == 0 ? m_buffers.inputs.channels() : 0, outputs };
    struct Answer {
        std::shared_ptr<Line> line;
        int32_t result = -ENOMEM;
    };
    auto answer = std::make_shared<Answer>();
    auto can_be_opened = [answer, examine = m_library.examine, name = m_name, outputs] {
        answer->line->close_lost();
        Offer offer;
        return examine(name, offer) == DEVICE_OK && (outputs == 0 || !offer.outputs.channels.empty());
    };
    Session::Format format { m_frames, m_rate };
    auto session = m_session = std::make_shared<Session>(key(), m_callbacks, format, m_buffers, can_be_opened);
    bool has_answered = call(key(), [answer, session, counts, open = m_library.open, name = m_name] {
        answer->result = open(name, counts, session, answer->line);
    });
    int32_t result = has_answered ? answer->result : -ETIMEDOUT;
    if (result == DEVICE_OK) {
        m_line = answer->line;
        session->watch();
    } else {
        session->end();
        m_session = nullptr;
    }
    return result;
}

// A silent device isn't waited for, and not called before it is closed. One that was lost may be called anew all the same.
int32_t LibraryDevice::stop()
{
    using namespace std::chrono_literals;
    if (!m_session)
        return DEVICE_OK;
    auto state = std::exchange(m_session, nullptr)->end();
    auto close = [line = std::move(m_line)]() mutable { line = nullptr; };
    using enum Session::State;
    if (state == LOST)
        close_anyway(key() + " (lost)", std::move(close), 500ms);
    else
        close_anyway(key(), std::move(close), state == SILENT ? 0ms : state == IDLE ? 500ms : usual_patience);
    return DEVICE_OK;
}

}
