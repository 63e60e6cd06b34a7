// A device that is reached through a sound library. All calls into the library are made on threads that may be left behind, so the
// host never hangs with them; the device answers all else from what the library once said. It is open only while it runs.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "device.h"
#include "session.h"

namespace devices {

struct Offer {
    struct Side {
        int32_t sample_type = -1;
        std::vector<std::string> channels;
    };
    Side inputs, outputs;
    BufferSizes sizes;
    std::vector<double> rates;
};

// An open device, which brings its buffers to the session. Its destructor closes it.
class Line {
public:
    virtual ~Line() = default;
    virtual void close_lost() { }      // what must be closed before the device can be opened again
};

struct ChannelCounts {
    int32_t inputs, outputs;
};

struct Library {
    std::string name;
    bool is_one_server;      // then its devices hang together
    int32_t (*examine)(const std::string& device, Offer& offer);
    int32_t (*open)(
        const std::string& device, ChannelCounts counts, std::shared_ptr<Session> session, std::shared_ptr<Line>& line);
    const char* (*explain)(int32_t result);
};

class LibraryDevice : public Device {
public:
    LibraryDevice(const Library& library, std::string name)
        : m_library(library)
        , m_name(std::move(name))
    {
    }
    ~LibraryDevice() override { LibraryDevice::stop(); }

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
    int32_t start(bool uses_inputs) override;
    int32_t stop() override;
    int32_t use_feature(Feature feature, const InputMonitor*) override
    {
        return feature == Feature::CAN_TIME_INFO ? FEATURE_SUCCESS : NOT_PRESENT;
    }

private:
    const Offer::Side& side(bool is_input) const { return is_input ? m_offer.inputs : m_offer.outputs; }
    std::string key() const { return m_library.is_one_server ? m_library.name : m_library.name + ' ' + m_name; }

    const Library& m_library;
    const std::string m_name;
    Offer m_offer;
    double m_rate = 0;
    int32_t m_frames = 0;      // 0 without buffers
    Buffers m_buffers;
    HostCallbacks m_callbacks {};
    std::shared_ptr<Session> m_session;      // null unless it runs
    std::shared_ptr<Line> m_line;
};

}
