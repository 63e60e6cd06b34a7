// What drivers expect of a sound device: a double buffer for each channel, in the device's own sample format, and a call from
// the device's thread whenever one half is due. All else is asked on the main thread. The base class answers as no device does.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace devices {

// Results of the calls. A device may answer other negative codes of its own.
enum : int32_t { DEVICE_OK = 0, FEATURE_SUCCESS = 1, NOT_PRESENT = -1000 };

struct DriverInfo {
    int32_t interface_version, driver_version;
    char name[32];
    char error_message[124];
    void* main_window;      // may be null
};

struct BufferSizes {
    int32_t least, most, preferred;
    int32_t granularity;      // the step between sizes; 0 for the preferred size alone, -1 for doubling
};

struct ChannelInfo {
    int32_t channel, is_input, is_active, group;
    int32_t sample_type;      // see converters.h
    char name[32];
};

struct ChannelBuffer {
    int32_t is_input, channel;
    void* halves[2];      // filled in by the device
};

struct ClockSource {
    int32_t index, channel, group, is_current;
    char name[32];
};

struct InputMonitor {
    int32_t input, output, gain, is_on, pan;
};

struct TimeInfo {
    uint64_t nanoseconds, sample_position;
    bool has_time, has_position;
};

enum class Feature { CAN_MONITOR, CAN_TIME_INFO, CAN_TIME_CODE, CAN_TRANSPORT, SET_MONITOR };

enum DeviceMessage : int32_t {
    IS_SUPPORTED = 1,
    ENGINE_VERSION,
    RESET_REQUEST,
    RESYNC_REQUEST = 5,
    LATENCIES_CHANGED,
    SUPPORTS_TIME_INFO
};

// Whom a device calls, on any thread. Each function takes `host` first.
struct HostCallbacks {
    void* host;
    void (*switch_buffers)(void* host, int32_t half);
    void (*rate_changed)(void* host, double rate);
    int32_t (*message)(void* host, int32_t selector, int32_t value);
    void (*switch_buffers_at)(void* host, int32_t half, const TimeInfo& time);
};

class Device {
public:
    virtual ~Device() = default;

    virtual int32_t initialise(DriverInfo&) { return NOT_PRESENT; }
    virtual int32_t get_channels(int32_t& /*inputs*/, int32_t& /*outputs*/) { return NOT_PRESENT; }
    virtual int32_t get_channel_info(ChannelInfo&) { return NOT_PRESENT; }      // takes the channel and its direction
    virtual int32_t get_buffer_sizes(BufferSizes&) { return NOT_PRESENT; }
    virtual int32_t get_latencies(int32_t& /*input*/, int32_t& /*output*/) { return NOT_PRESENT; }      // in samples; any thread

    virtual int32_t check_rate(double) { return NOT_PRESENT; }
    virtual int32_t set_rate(double) { return NOT_PRESENT; }
    virtual int32_t get_rate(double&) { return NOT_PRESENT; }
    virtual int32_t get_clock_sources(std::span<ClockSource>, int32_t& /*count*/) { return NOT_PRESENT; }
    virtual int32_t set_clock_source(int32_t /*index*/) { return NOT_PRESENT; }

    virtual int32_t create_buffers(std::span<ChannelBuffer>, int32_t /*frames*/, const HostCallbacks&) { return NOT_PRESENT; }
    virtual int32_t dispose_buffers() { return NOT_PRESENT; }
    virtual int32_t start(bool /*uses_inputs*/) { return NOT_PRESENT; }
    virtual int32_t stop() { return NOT_PRESENT; }      // no buffer switch follows it

    // Both are called within a buffer switch.
    virtual int32_t get_sample_position(TimeInfo&) { return NOT_PRESENT; }
    virtual int32_t announce_outputs() { return NOT_PRESENT; }      // for devices that play a half as soon as it is filled

    virtual int32_t use_feature(Feature, const InputMonitor* = nullptr) { return NOT_PRESENT; }      // or FEATURE_SUCCESS
    virtual int32_t open_control_panel() { return NOT_PRESENT; }
};

// The installed devices. `load` is given only names that `names` has answered, and answers null when it fails.
struct DeviceList {
    std::vector<std::string> (*names)();
    std::unique_ptr<Device> (*load)(const std::string& name);
};

}
