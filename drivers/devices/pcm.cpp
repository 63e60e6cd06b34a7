#include "pcm.h"

#include <algorithm>
#include <cstring>

#include "converters.h"

namespace devices {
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

template<size_t width> void copy_samples(uint8_t* to, size_t to_step, const uint8_t* from, size_t from_step, size_t count)
{
    for (size_t i = 0; i < count; ++i)
        std::memcpy(to + i * to_step, from + i * from_step, width);
}

auto* copy_function(size_t width) { return width == 2 ? copy_samples<2> : width == 3 ? copy_samples<3> : copy_samples<4>; }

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
        result = choose_access();
    if (result >= 0)
        result = choose_format();
    if (result < 0) {
        close();
        snd_config_update_free_global();      // read anew the next time: a server that comes later may change what names stand for
    }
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
}

int Pcm::choose_access()
{
    m_is_planar = snd_pcm_hw_params_set_access(m_pcm, m_offer, SND_PCM_ACCESS_RW_INTERLEAVED) < 0;
    return m_is_planar ? snd_pcm_hw_params_set_access(m_pcm, m_offer, SND_PCM_ACCESS_RW_NONINTERLEAVED) : 0;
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

bool Pcm::is_on_card() const
{
    snd_pcm_info_t* info;
    snd_pcm_info_alloca(&info);
    return snd_pcm_info(m_pcm, info) == 0 && snd_pcm_info_get_card(info) >= 0;
}

unsigned Pcm::most_channels() const
{
    unsigned channels = 0;
    snd_pcm_hw_params_get_channels_max(m_offer, &channels);
    return channels;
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

int Pcm::set_up(unsigned channels, unsigned rate, int32_t frames, int32_t least_room)
{
    snd_pcm_hw_params_t* wish;
    snd_pcm_hw_params_alloca(&wish);
    snd_pcm_hw_params_copy(wish, m_offer);
    m_channels = channels;
    m_frames = size_t(frames);
    snd_pcm_uframes_t period = m_frames;
    int result = snd_pcm_hw_params_set_channels_near(m_pcm, wish, &m_channels);
    if (result >= 0)
        result = snd_pcm_hw_params_set_rate(m_pcm, wish, rate, 0);
    if (result >= 0)
        result = snd_pcm_hw_params_set_period_size_near(m_pcm, wish, &period, nullptr);
    period = std::max<snd_pcm_uframes_t>(period, m_frames);
    auto whole = std::max<snd_pcm_uframes_t>(periods_in_buffer * period, snd_pcm_uframes_t(least_room));
    if (result >= 0)
        result = snd_pcm_hw_params_set_buffer_size_near(m_pcm, wish, &whole);
    if (result >= 0)
        result = snd_pcm_hw_params(m_pcm, wish);
    m_latency = int32_t(m_is_input ? period : whole);
    m_patience = std::chrono::duration<double>(0.5 + double(whole) / rate);
    m_samples.assign(m_frames * m_channels * m_width, 0);
    m_blocks.resize(m_channels);
    return std::min(result, 0);
}

// ---- running ---------------------------------------------------------------------------------------------------------------

int Pcm::prepare()
{
    m_is_idle = false;
    snd_pcm_drop(m_pcm);
    return snd_pcm_prepare(m_pcm);
}

int Pcm::begin()
{
    if (m_is_input)
        return snd_pcm_start(m_pcm);
    clear();
    for (size_t done = 0, whole = size_t(m_latency); done < whole;) {
        auto moved = move(0, std::min(m_frames, whole - done));
        if (moved <= 0)
            return moved == -EAGAIN ? 0 : int(moved);
        done += size_t(moved);
    }
    return 0;
}

// A device may move fewer frames than it was asked to.
int Pcm::transfer(const std::atomic<bool>& is_wanted)
{
    constexpr int wait_milliseconds = 100;
    using Clock = std::chrono::steady_clock;
    auto begin = Clock::now();
    for (size_t done = 0; done < m_frames;) {
        auto moved = move(done, m_frames - done);
        if (moved > 0) {
            done += size_t(moved);
            begin = Clock::now();
            m_is_idle = false;
        } else if (moved != 0 && moved != -EAGAIN && moved != -EINTR) {
            return int(moved);
        } else if (!is_wanted || m_is_idle || Clock::now() - begin > m_patience) {
            m_is_idle = true;
            break;
        } else {
            snd_pcm_wait(m_pcm, wait_milliseconds);
        }
    }
    return 0;
}

snd_pcm_sframes_t Pcm::move(size_t first, size_t count)
{
    if (!m_is_planar)
        return m_is_input ? snd_pcm_readi(m_pcm, &m_samples[place(0, first)], count)
                          : snd_pcm_writei(m_pcm, &m_samples[place(0, first)], count);
    for (size_t channel = 0; channel < m_channels; ++channel)
        m_blocks[channel] = &m_samples[place(channel, first)];
    return m_is_input ? snd_pcm_readn(m_pcm, m_blocks.data(), count) : snd_pcm_writen(m_pcm, m_blocks.data(), count);
}

void Pcm::copy_to(Halves& halves, int32_t half)
{
    if (m_is_idle)
        clear();
    else
        extend_signs();
    for (int32_t channel = 0; channel < std::min(halves.channels(), int32_t(m_channels)); ++channel)
        copy_function(m_width)(halves.channel(channel, half), m_width, &m_samples[place(size_t(channel), 0)], step(), m_frames);
}

void Pcm::copy_from(Halves& halves, int32_t half)
{
    for (int32_t channel = 0; channel < std::min(halves.channels(), int32_t(m_channels)); ++channel)
        copy_function(m_width)(&m_samples[place(size_t(channel), 0)], step(), halves.channel(channel, half), m_width, m_frames);
}

// ALSA leaves the spare byte of 24 bits in 32 undefined.
void Pcm::extend_signs()
{
    bool is_big_endian = m_sample_type == INT24_IN_32;
    if (!is_big_endian && m_sample_type != little_endian(INT24_IN_32))
        return;
    for (size_t i = 0; i < m_samples.size(); i += 4)
        m_samples[i + (is_big_endian ? 0 : 3)] = m_samples[i + (is_big_endian ? 1 : 2)] & 0x80 ? 0xFF : 0;
}

}
