// A sound device for tovrin whose every answer the test sets, and whose buffer switches the test calls.
#pragma once

#include <kiv/attribute.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "support/support.h"
#include "tovrin/driver.h"

struct DeviceScript {
    std::vector<std::string> names { "First", "Second" };
    int32_t inputs = 2, outputs = 2;
    int32_t sample_type = 19;
    tovrin::BufferSizes sizes { 64, 2048, 128, -1 };
    std::vector<double> rates { 44100, 48000 };
    double rate = 44100;
    int32_t clock_source = -1;                   // the index of the current one: 10 or 20
    std::map<std::string, int32_t> results;      // by the call's name; others succeed
    bool throws = false;

    // What the driver did.
    std::vector<std::string> loaded;
    tovrin::HostCallbacks callbacks {};
    std::vector<std::vector<uint8_t>> halves;      // two for each channel, inputs first, with no byte to spare
    tovrin::InputMonitor monitor {};
    int32_t announcements = 0, stops = 0;

    template<class T> T* output(int32_t channel, int32_t half) { return input<T>(inputs + channel, half); }
    template<class T> T* input(int32_t channel, int32_t half) { return reinterpret_cast<T*>(halves[2 * channel + half].data()); }
    void switch_buffers(int32_t half) { callbacks.switch_buffers(callbacks.host, half); }
};

class ScriptedDevice : public tovrin::Device {
public:
    static inline DeviceScript script;

    // Registers tovrin with this device, and sets the script back.
    static void install()
    {
        start_core();
        script = {};
        auto load = [](const std::string& name) -> std::unique_ptr<Device> {
            script.loaded.push_back(name);
            return std::make_unique<ScriptedDevice>();
        };
        if (!kiv::class_of<tovrin::Driver>)
            tovrin::Driver::set_up({ [] { return script.names; }, load });
    }

    int32_t initialise(tovrin::DriverInfo& info) override
    {
        if (script.throws)
            throw std::runtime_error("broken");
        std::snprintf(info.error_message, sizeof info.error_message, "no power");
        return script.results["initialise"];
    }
    int32_t get_channels(int32_t& inputs, int32_t& outputs) override
    {
        inputs = script.inputs;
        outputs = script.outputs;
        return 0;
    }
    int32_t get_channel_info(tovrin::ChannelInfo& info) override
    {
        info.sample_type = script.sample_type;
        std::snprintf(info.name, sizeof info.name, "%s %d", info.is_input ? "In" : "Out", info.channel);
        return 0;
    }
    int32_t get_buffer_sizes(tovrin::BufferSizes& sizes) override
    {
        sizes = script.sizes;
        return 0;
    }
    int32_t get_latencies(int32_t& input, int32_t& output) override
    {
        input = 441;
        output = 882;
        return 0;
    }
    int32_t check_rate(double rate) override { return std::ranges::count(script.rates, rate) ? 0 : -1; }
    int32_t set_rate(double rate) override
    {
        if (script.results["set_rate"] == 0)
            script.rate = rate;
        return script.results["set_rate"];
    }
    int32_t get_rate(double& rate) override
    {
        rate = script.rate;
        return 0;
    }
    int32_t get_clock_sources(std::span<tovrin::ClockSource> sources, int32_t& count) override
    {
        sources[0] = { 10, 0, 0, script.clock_source == 10, "Crystal" };
        sources[1] = { 20, 0, 0, script.clock_source == 20, "Word" };
        count = 2;
        return 0;
    }
    int32_t set_clock_source(int32_t index) override
    {
        script.clock_source = index;
        return 0;
    }
    int32_t create_buffers(std::span<tovrin::ChannelBuffer> buffers, int32_t frames, const tovrin::HostCallbacks& host) override
    {
        script.callbacks = host;
        script.halves.clear();
        for (auto& buffer : buffers)
            for (void*& half : buffer.halves)
                half = script.halves.emplace_back(frames * tovrin::find_sample_format(script.sample_type)->width, 0x55).data();
        return script.results["create_buffers"];
    }
    int32_t dispose_buffers() override
    {
        script.halves.clear();
        return 0;
    }
    int32_t start(bool) override { return script.results["start"]; }
    int32_t stop() override
    {
        ++script.stops;
        return 0;
    }
    int32_t announce_outputs() override
    {
        ++script.announcements;
        return 0;
    }
    int32_t use_feature(tovrin::Feature, const tovrin::InputMonitor* monitor) override
    {
        if (monitor)
            script.monitor = *monitor;
        return tovrin::FEATURE_SUCCESS;
    }
};
