// One direction of an open ALSA device. Results are 0 or ALSA's negative error numbers.
#pragma once

extern "C" {      // ALSA declares snd_lib_error_set_local without C linkage
#include <alsa/asoundlib.h>
}

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "session.h"

namespace devices {

// While one of these lives, ALSA writes none of this thread's complaints to the terminal.
class QuietAlsa {
public:
    QuietAlsa();
    ~QuietAlsa() { snd_lib_error_set_local(m_before); }

private:
    snd_local_error_handler_t m_before;
};

class Pcm {
public:
    explicit Pcm(bool is_input)
        : m_is_input(is_input)
    {
    }
    ~Pcm() { close(); }
    Pcm(const Pcm&) = delete;
    Pcm& operator=(const Pcm&) = delete;

    int open(const std::string& name);      // chooses the sample type
    void close();
    bool is_open() const { return m_pcm != nullptr; }
    bool is_card() const { return snd_pcm_type(m_pcm) == SND_PCM_TYPE_HW; }
    bool is_on_card() const;      // perhaps through conversions

    // What it offers.
    int32_t sample_type() const { return m_sample_type; }
    unsigned most_channels() const;
    snd_pcm_uframes_t least_period() const;
    snd_pcm_uframes_t largest_period() const;
    bool takes_rate(unsigned rate) const { return snd_pcm_hw_params_test_rate(m_pcm, m_offer, rate, 0) == 0; }

    int set_up(unsigned channels, unsigned rate, int32_t frames, int32_t least_room = 0);      // of several periods; in frames
    int32_t latency() const { return m_latency; }

    int prepare();      // drops what the device holds
    int begin();        // an output is filled with silence first

    // Reads or writes one period. A device that moves nothing, such as one that has lost its links in a sound server, answers
    // `is_idle`, and the period is lost. From then on it is only tried, until it moves something again.
    int transfer(const std::atomic<bool>& is_wanted);
    bool is_idle() const { return m_is_idle; }

    void clear() { std::ranges::fill(m_samples, 0); }
    void copy_to(Halves& halves, int32_t half);
    void copy_from(Halves& halves, int32_t half);

private:
    int choose_access();
    int choose_format();
    snd_pcm_sframes_t move(size_t first, size_t count);
    size_t place(size_t channel, size_t frame) const
    {
        return (m_is_planar ? channel * m_frames + frame : frame * m_channels + channel) * m_width;
    }
    size_t step() const { return m_is_planar ? m_width : m_channels * m_width; }
    void extend_signs();

    const bool m_is_input;
    snd_pcm_t* m_pcm = nullptr;
    snd_pcm_hw_params_t* m_offer = nullptr;      // the rates and sizes that are left with the chosen format
    bool m_is_planar = false;                    // some cards want each channel in a block of its own
    unsigned m_channels = 0;
    int32_t m_sample_type = -1, m_latency = 0;
    size_t m_width = 0, m_frames = 0;
    std::chrono::duration<double> m_patience {};
    bool m_is_idle = false;
    std::vector<uint8_t> m_samples;      // one period
    std::vector<void*> m_blocks;         // where each channel of a planar device goes on
};

}
