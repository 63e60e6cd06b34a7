// One direction of an ALSA device, with a double buffer for each channel. Results are 0 or ALSA's negative error numbers.
#pragma once

extern "C" {      // ALSA declares snd_lib_error_set_local without C linkage
#include <alsa/asoundlib.h>
}

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

namespace tovrin {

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
    Pcm(bool is_input, const std::atomic<bool>& is_wanted)      // a transfer ends early once it is no longer wanted
        : m_is_input(is_input)
        , m_is_wanted(is_wanted)
    {
    }
    ~Pcm() { close(); }
    Pcm(const Pcm&) = delete;
    Pcm& operator=(const Pcm&) = delete;

    int open(const std::string& name);      // chooses the sample type and the number of channels

    int32_t channels() const { return int32_t(m_channels); }      // 0 unless it is open
    int32_t sample_type() const { return m_sample_type; }
    snd_pcm_uframes_t least_period() const;
    snd_pcm_uframes_t largest_period() const;
    bool takes_rate(unsigned rate) const { return snd_pcm_hw_params_test_rate(m_pcm, m_offer, rate, 0) == 0; }
    unsigned nearest_rate(unsigned rate) const;

    void allocate(int32_t frames);
    void* buffer(int32_t channel, int32_t half) { return &m_halves[(size_t(half) * m_channels + channel) * m_frames * m_width]; }
    int apply(unsigned rate);
    int32_t latency() const { return m_latency; }

    int prepare();                   // drops what the device holds
    int begin();                     // an output is filled with silence first
    int transfer(int32_t half);      // reads or writes one period
    void drop() { snd_pcm_drop(m_pcm); }

private:
    void close();
    int choose_format();
    int choose_channels();
    int transfer_frames(size_t count);
    void copy_half(int32_t half);
    void extend_signs();

    const bool m_is_input;
    const std::atomic<bool>& m_is_wanted;
    snd_pcm_t* m_pcm = nullptr;
    snd_pcm_hw_params_t* m_offer = nullptr;      // the rates and sizes that are left with the chosen format
    unsigned m_channels = 0;
    int32_t m_sample_type = -1;
    size_t m_width = 0, m_frames = 0;
    std::atomic<int32_t> m_latency = 0;
    std::vector<uint8_t> m_halves, m_interleaved;
};

}
