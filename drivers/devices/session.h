// The time during which a host runs on a device. The device's thread brings its buffers to `exchange`, and the session watches it:
// once the device has been silent for two seconds or is reported lost, the session calls the host itself, in time and in silence,
// so that all that the host plays goes on. It asks the host for a reset when the device can be opened again, or after some seconds.
//
// The device's thread may hang in a library and come back late. It then finds the host gone, so it must own all else that it uses.
#pragma once

#include <kiv/thread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "device.h"

namespace devices {

// A double buffer for each channel of one direction.
class Halves {
public:
    void allocate(int32_t channels, int32_t frames, size_t width)
    {
        m_channels = channels;
        m_size = size_t(frames) * width;
        m_bytes.assign(2 * size_t(channels) * m_size, 0);
    }
    void clear() { std::ranges::fill(m_bytes, 0); }

    int32_t channels() const { return m_channels; }
    uint8_t* channel(int32_t index, int32_t half) { return &m_bytes[(size_t(half) * m_channels + index) * m_size]; }

private:
    int32_t m_channels = 0;
    size_t m_size = 0;
    std::vector<uint8_t> m_bytes;
};

struct Buffers {
    Halves inputs, outputs;
};

class Session {
public:
    struct Format {
        int32_t frames;
        double rate;
    };
    enum class State { PLAYING, IDLE, SILENT, LOST };

    // `can_be_opened` is called on a thread that may be left behind, under the device's name.
    Session(std::string device, const HostCallbacks& host, Format format, Buffers& buffers, std::function<bool()> can_be_opened);
    ~Session() { end(); }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    void watch();      // once the device is open

    const Format format;
    std::atomic<int32_t> input_latency, output_latency;      // in frames

    // For the device's threads. Without a host, `exchange` does nothing and answers false.
    template<class Fill, class Take> bool exchange(Fill fill_inputs, Take take_outputs)
    {
        if (!m_is_idle)
            m_was_called = true;
        std::unique_lock lock(m_host_lock, std::try_to_lock);
        if (!lock || !m_is_linked)
            return false;
        m_is_in_call = true;
        int32_t half = m_half;
        fill_inputs(m_buffers.inputs, half);
        switch_buffers();
        take_outputs(m_buffers.outputs, half);
        m_is_in_call = false;
        return true;
    }
    // A device that moves nothing may have lost its links in a sound server. Its thread then calls by the clock, and the session asks
    // now and then whether the server still answers.
    void set_idle(bool is_idle) { m_is_idle = is_idle; }
    void report_loss();
    void request_reset() { m_wants_reset = true; }      // where the device has changed its rate or its buffers

    State end();      // for the host's thread: no buffer switch follows it. Answers how the device was until then

private:
    void run();
    bool waits_for_loss();
    void stand_in();
    bool is_back();
    enum Answer : int { NONE, CANT_BE_OPENED, CAN_BE_OPENED };
    Answer ask();
    void switch_buffers();

    const std::string m_device;
    const HostCallbacks m_host;
    Buffers& m_buffers;
    std::function<bool()> m_can_be_opened;

    std::mutex m_host_lock;      // held while the host is called; the device's thread only tries it
    bool m_is_linked = true;
    int32_t m_half = 0;
    uint64_t m_position = 0;
    std::atomic<bool> m_was_called = false, m_is_in_call = false, m_is_idle = false, m_is_standing_in = false;
    std::atomic<bool> m_wants_reset = false;

    std::shared_ptr<std::atomic<Answer>> m_answer = std::make_shared<std::atomic<Answer>>(NONE);

    std::mutex m_wake_lock;
    std::condition_variable m_wake;
    bool m_is_lost = false, m_is_over = false;
    t_systhread m_watcher = 0;
};

}
