// The audio driver "tovrin", which runs the engine straight on a device, in that device's sample format and buffer size. Its
// messages come on the main thread; whatever a buffer switch reads changes only while the device is stopped, or is atomic.
#pragma once

#include <kiv/audiodriver.h>
#include <kiv/binbuf.h>
#include <kiv/box.h>

#include <atomic>
#include <memory>
#include <vector>

#include "channels.h"
#include "devices/device.h"

namespace tovrin {

// The thing of the symbol "__adtimeinfo__" while a device is open: milliseconds of the system timer.
struct BufferTimes {
    double buffer, input, output;
};

class Driver : public kiv::AudioDriver {
public:
    static void set_up(const DeviceList& devices);
    static Driver* create(kiv::Atoms arguments);
    explicit Driver(t_symbol* device_name);      // null for a placeholder
    void closed();

    // What the engine sends (kiv/audiodriver.h).
    int32_t reset();
    int32_t start();
    void stop();
    void get_rate(float* rate) { *rate = float(sr); }
    void get_buffer_size(int32_t* size) { *size = vs; }
    void set_rate(int32_t* rate);
    void set_buffer_size(int32_t* size);
    void list_rates(int32_t* rates, int32_t* count);
    void list_buffer_sizes(int32_t* sizes, int32_t* count);
    void list_devices(t_symbol** class_name, int32_t* count, t_symbol** names);
    void count_options(int32_t* count) { *count = 2; }
    void describe_option(int32_t index, t_audiooption* option);
    void get_option(int32_t index, int32_t* value);
    void describe_channel(int32_t index, int32_t is_input, t_audiochannel* channel);
    void save_preferences(t_binbuf* lines);

private:
    struct Latency {
        std::atomic<int32_t> samples = 0;
        std::atomic<double> milliseconds = 0;
    };

    // driver.cpp: the other messages
    void accept_version(int32_t) { request_restart(); }
    void set_clock_source(int32_t position);
    void set_output_limit(int32_t is_on) { m_output_limit = uint8_t(is_on); }
    void limit_buffer_sizes(int32_t is_on);
    void monitor(t_symbol*, kiv::Atoms arguments);
    void request_control_panel();
    void open_control_panel(t_symbol*, kiv::Atoms);
    void print();
    int32_t current_clock_source() const;
    void request_restart();      // from any thread

    // opening.cpp: from a name to a running device, and back
    void close();
    int32_t initialise();
    int32_t load_device();
    int32_t configure();
    int32_t read_buffer_sizes();
    int32_t allocate();
    int32_t fit_vectors_to(int32_t size);
    void read_rates();
    int32_t read_channels(bool is_input);
    void read_clock_sources();
    int32_t build_buffers();
    void dispose_buffers();
    Device& device() const;      // a placeholder reaches that of the active driver

    // buffer_switch.cpp: what the device calls
    HostCallbacks host_callbacks();
    void switch_buffers(int32_t half);
    void switch_buffers_at(int32_t half, const TimeInfo& time);
    int32_t answer_device(int32_t selector, int32_t value);
    double buffer_time(const TimeInfo& time);
    void process(int32_t half);
    void read_latencies();

    static inline DeviceList installed;
    static inline Driver* active;
    static inline BufferTimes times;
    static inline bool are_sizes_limited = true;

    t_symbol* m_device_name;
    std::unique_ptr<Device> m_device;
    DriverInfo m_info {};
    Channels m_inputs, m_outputs;
    std::vector<ChannelBuffer> m_buffers;      // the inputs, then the outputs; empty until all is allocated
    HostCallbacks m_callbacks = host_callbacks();
    BufferSizes m_sizes {};
    std::vector<int32_t> m_rates;
    std::vector<ClockSource> m_clock_sources;
    bool m_is_initialised = false, m_has_buffers = false, m_is_running = false, m_announces_outputs = false;

    std::atomic<uint8_t> m_output_limit = 1;
    std::atomic<int32_t> m_switches_until_stop = 0;      // 0 unless "stop" is waiting
    std::atomic<int32_t> m_plain_switches = 0, m_timed_switches = 0;
    Latency m_input_latency, m_output_latency;
    double m_first_device_time = 0, m_first_timer_time = 0;      // of the first buffer, in milliseconds
};

}
