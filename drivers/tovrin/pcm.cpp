#include "pcm.h"

#include <algorithm>
#include <cstring>

#include "converters.h"

namespace tovrin {
namespace {

struct Format {
    snd_pcm_format_t format;
    int32_t sample_type;
};

// The first that a device takes is chosen.
constexpr Format formats[] = {
    { SND_PCM_FORMAT_FLOAT_LE, little_endian(FLOAT32) },
    { SND_PCM_FORMAT_S32_LE, little_endian(INT32) },
    { SND_PCM_FORMAT_S24_3LE, little_endian(INT24) },
    { SND_PCM_FORMAT_S24_LE, little_endian(INT24_IN_32) },
    { SND_PCM_FORMAT_S16_LE, little_endian(INT16) },
    { SND_PCM_FORMAT_FLOAT_BE, FLOAT32 },
    { SND_PCM_FORMAT_S32_BE, INT32 },
    { SND_PCM_FORMAT_S24_3BE, INT24 },
    { SND_PCM_FORMAT_S24_BE, INT24_IN_32 },
    { SND_PCM_FORMAT_S16_BE, INT16 },
};

constexpr int periods_in_buffer = 3;
constexpr int wait_milliseconds = 100, most_idle_waits = 20;      // a device that moves nothing for that long is gone

template<size_t width> void copy_samples(uint8_t* to, size_t to_step, const uint8_t* from, size_t from_step, size_t count)
{
    for (size_t i = 0; i < count; ++i)
        std::memcpy(to + i * to_step, from + i * from_step, width);
}

}

QuietAlsa::QuietAlsa()
    : m_before(snd_lib_error_set_local([](const char*, int, const char*, int, const char*, va_list) {}))
{
}

// ---- opening ---------------------------------------------------------------------------------------------------------------

int Pcm::open(const std::string& name)
{
    int result =
        snd_pcm_open(&m_pcm, name.c_str(), m_is_input ? SND_PCM_STREAM_CAPTURE : SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
    if (result >= 0)
        result = snd_pcm_hw_params_malloc(&m_offer);
    if (result >= 0)
        result = snd_pcm_hw_params_any(m_pcm, m_offer);
    if (result >= 0)
        result = snd_pcm_hw_params_set_access(m_pcm, m_offer, SND_PCM_ACCESS_RW_INTERLEAVED);
    if (result >= 0)
        result = choose_format();
    if (result >= 0)
        result = choose_channels();
    if (result < 0)
        close();
    return std::min(result, 0);
}

void Pcm::close()
{
    if (m_offer)
        snd_pcm_hw_params_free(m_offer);
    if (m_pcm)
        snd_pcm_close(m_pcm);
    m_offer = nullptr;
    m_pcm = nullptr;
    m_channels = 0;
}

int Pcm::choose_format()
{
    for (auto [format, sample_type] : formats)
        if (snd_pcm_hw_params_test_format(m_pcm, m_offer, format) == 0) {
            m_sample_type = sample_type;
            m_width = size_t(find_sample_format(sample_type)->width);
            return snd_pcm_hw_params_set_format(m_pcm, m_offer, format);
        }
    return -EINVAL;
}

// A card gets all of its channels. What stands in front of one takes any number and mixes them down, so it gets two.
int Pcm::choose_channels()
{
    m_channels = 2;
    if (snd_pcm_type(m_pcm) == SND_PCM_TYPE_HW)
        snd_pcm_hw_params_get_channels_max(m_offer, &m_channels);
    return snd_pcm_hw_params_set_channels_near(m_pcm, m_offer, &m_channels);
}

snd_pcm_uframes_t Pcm::least_period() const
{
    snd_pcm_uframes_t frames = 0;
    snd_pcm_hw_params_get_period_size_min(m_offer, &frames, nullptr);
    return frames;
}

snd_pcm_uframes_t Pcm::largest_period() const
{
    snd_pcm_uframes_t frames = 0;
    snd_pcm_hw_params_get_period_size_max(m_offer, &frames, nullptr);
    return frames;
}

unsigned Pcm::nearest_rate(unsigned rate) const
{
    snd_pcm_hw_params_t* wish;
    snd_pcm_hw_params_alloca(&wish);
    snd_pcm_hw_params_copy(wish, m_offer);
    snd_pcm_hw_params_set_rate_near(m_pcm, wish, &rate, nullptr);
    return rate;
}

void Pcm::allocate(int32_t frames)
{
    m_frames = size_t(frames);
    m_interleaved.assign(m_frames * m_channels * m_width, 0);
    m_halves.assign(2 * m_interleaved.size(), 0);
}

int Pcm::apply(unsigned rate)
{
    snd_pcm_hw_params_t* wish;
    snd_pcm_hw_params_alloca(&wish);
    snd_pcm_hw_params_copy(wish, m_offer);
    snd_pcm_uframes_t period = m_frames;
    int result = snd_pcm_hw_params_set_rate(m_pcm, wish, rate, 0);
    if (result >= 0)
        result = snd_pcm_hw_params_set_period_size_near(m_pcm, wish, &period, nullptr);
    period = std::max<snd_pcm_uframes_t>(period, m_frames);
    snd_pcm_uframes_t whole = periods_in_buffer * period;
    if (result >= 0)
        result = snd_pcm_hw_params_set_buffer_size_near(m_pcm, wish, &whole);
    if (result >= 0)
        result = snd_pcm_hw_params(m_pcm, wish);
    if (result >= 0)
        m_latency = int32_t(m_is_input ? period : whole);
    return std::min(result, 0);
}

// ---- running ---------------------------------------------------------------------------------------------------------------

int Pcm::prepare()
{
    drop();
    return snd_pcm_prepare(m_pcm);
}

int Pcm::begin()
{
    if (m_is_input)
        return snd_pcm_start(m_pcm);
    std::ranges::fill(m_interleaved, 0);
    for (size_t done = 0, whole = size_t(m_latency); done < whole; done += m_frames)
        if (int result = transfer_frames(std::min(m_frames, whole - done)))
            return result;
    return 0;
}

int Pcm::transfer(int32_t half)
{
    if (!m_is_input)
        copy_half(half);
    int result = transfer_frames(m_frames);
    if (m_is_input) {
        extend_signs();
        copy_half(half);
    }
    return result;
}

// A device may move fewer frames than it was asked to.
int Pcm::transfer_frames(size_t count)
{
    for (size_t done = 0, idle_waits = 0; done < count;) {
        uint8_t* place = &m_interleaved[done * m_channels * m_width];
        auto moved = m_is_input ? snd_pcm_readi(m_pcm, place, count - done) : snd_pcm_writei(m_pcm, place, count - done);
        if (moved > 0) {
            done += size_t(moved);
            idle_waits = 0;
        } else if (moved != 0 && moved != -EAGAIN && moved != -EINTR) {
            return int(moved);
        } else if (!m_is_wanted || idle_waits == most_idle_waits) {
            return -ETIMEDOUT;
        } else if (snd_pcm_wait(m_pcm, wait_milliseconds) == 0) {
            ++idle_waits;
        }
    }
    return 0;
}

void Pcm::copy_half(int32_t half)
{
    auto* copy = m_width == 2 ? copy_samples<2> : m_width == 3 ? copy_samples<3> : copy_samples<4>;
    for (int32_t channel = 0; channel < channels(); ++channel) {
        auto* own = static_cast<uint8_t*>(buffer(channel, half));
        auto* interleaved = &m_interleaved[channel * m_width];
        if (m_is_input)
            copy(own, m_width, interleaved, m_channels * m_width, m_frames);
        else
            copy(interleaved, m_channels * m_width, own, m_width, m_frames);
    }
}

// ALSA leaves the spare byte of 24 bits in 32 undefined.
void Pcm::extend_signs()
{
    bool is_big_endian = m_sample_type == INT24_IN_32;
    if (!is_big_endian && m_sample_type != little_endian(INT24_IN_32))
        return;
    for (size_t i = 0; i < m_interleaved.size(); i += 4)
        m_interleaved[i + (is_big_endian ? 0 : 3)] = m_interleaved[i + (is_big_endian ? 1 : 2)] & 0x80 ? 0xFF : 0;
}

}
