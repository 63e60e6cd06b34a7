// The drivers "ALSA" and "JACK". A device is open only while its driver runs, so that other programs can have it.
#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "boxes.h"
#include "builtin_driver.h"
#include "devices/alsa.h"
#include "devices/converters.h"
#include "devices/jack.h"
#include "engine.h"

namespace {

using namespace devices;

constexpr int32_t usual_rates[] = { 8000, 11025, 16000, 22050, 32000, 44100, 48000, 88200, 96000, 176400, 192000 };

// The channels of one direction. Only those in use have vectors.
struct Channels {
    // Answers how many channels the device must open.
    int32_t allocate(int32_t count, int32_t frames)
    {
        while (count > 0 && !in_use[count - 1])
            --count;
        samples.assign(size_t(count) * frames, 0);
        vectors.fill(nullptr);
        for (int32_t channel = 0; channel < count; ++channel)
            vectors[channel] = &samples[size_t(channel) * frames];
        return count;
    }

    std::array<int32_t, most_channels> in_use {};
    std::array<double*, most_channels> vectors {};
    std::vector<double> samples;
    const SampleFormat* format = nullptr;
};

template<bool is_jack> class DeviceDriver : public BuiltInDriver<DeviceDriver<is_jack>> {
public:
    static DeviceDriver* create(kiv::Atoms arguments)
    {
        auto* x = kiv::make<DeviceDriver>(arguments.empty() ? nullptr : atom_getsym(&arguments[0]));
        if (!x || x->placeholder || x->reset() == 0)
            return x;
        object_free(x);
        return nullptr;
    }
    static void set_up(const char* name) { DeviceDriver::set_up_driver(name); }

    explicit DeviceDriver(t_symbol* device_name)
        : m_device_name(device_name)
    {
        this->placeholder = device_name == nullptr;
        this->invecs = m_in.vectors.data();
        this->outvecs = m_out.vectors.data();
        this->inuse_in = m_in.in_use.data();
        this->inuse_out = m_out.in_use.data();
    }
    void closed() { m_device = nullptr; }

    int32_t start()
    {
        if (!m_device)
            return -1;
        m_buffers.clear();
        for (int32_t is_input : { 1, 0 }) {
            int32_t count = side(is_input).allocate(is_input ? this->inputs : this->outputs, this->vs);
            for (int32_t channel = 0; channel < count; ++channel)
                m_buffers.push_back({ is_input, channel });
        }
        m_device->set_rate(this->sr);
        m_device->create_buffers(m_buffers, this->vs, host_callbacks());
        return m_device->start(true);
    }

    void stop()
    {
        if (m_device)
            m_device->stop();
    }

    int32_t reset()
    {
        m_device = nullptr;
        DriverInfo info {};
        auto device = this->placeholder ? nullptr : load_device();
        if (!device || device->initialise(info) != DEVICE_OK)
            return -1;
        device->get_channels(this->inputs, this->outputs);
        this->inputs = std::min(this->inputs, most_channels);
        this->outputs = std::min(this->outputs, most_channels);
        if (this->inputs + this->outputs == 0)
            return -1;
        for (int32_t is_input : { 1, 0 }) {
            ChannelInfo channel { .is_input = is_input };
            device->get_channel_info(channel);
            side(is_input).format = find_sample_format(channel.sample_type);
        }
        BufferSizes sizes {};
        device->get_buffer_sizes(sizes);
        this->vs = std::max(sizes.preferred, 1);
        this->maxvs = std::max(this->vs, this->largest_buffer);
        device->get_rate(this->sr);
        m_device = std::move(device);
        return 0;
    }

    // Takes the lowest rate that isn't below the one asked for, else the highest.
    void set_rate(int32_t* rate)
    {
        auto offered = rates();
        if (offered.empty())
            return;
        auto found = std::ranges::lower_bound(offered, *rate);
        this->sr = *rate = found == offered.end() ? offered.back() : *found;
    }
    void list_rates(int32_t* values, int32_t* count)
    {
        auto offered = rates();
        *count = std::min<int32_t>(int32_t(offered.size()), AUDIODRIVER_MAX_CHOICES);
        std::copy_n(offered.begin(), *count, values);
    }

    // A JACK server has one buffer size for all its clients.
    void set_buffer_size(int32_t* size)
    {
        if (is_jack)
            *size = this->vs;
        else
            BuiltInDriver<DeviceDriver>::set_buffer_size(size);
    }
    void list_buffer_sizes(int32_t* sizes, int32_t* count)
    {
        BuiltInDriver<DeviceDriver>::list_buffer_sizes(sizes, count);
        if (is_jack) {
            sizes[0] = this->vs;
            *count = this->vs > 0;
        }
    }

    void list_devices(t_symbol** name, int32_t* count, t_symbol** names)
    {
        *name = object_classname(this);
        *count = 0;
        for (auto& device : installed().names())
            if (*count < AUDIODRIVER_MAX_NAMES)
                names[(*count)++] = gensym(device.c_str());
    }

    void describe_channel(int32_t index, int32_t is_input, t_audiochannel* channel)
    {
        ChannelInfo info { .channel = index, .is_input = is_input };
        if (m_device && m_device->get_channel_info(info) == DEVICE_OK)
            *channel = { gensym(info.name), is_input, index + 1, sizeof(float), 0 };
    }

private:
    static const DeviceList& installed() { return is_jack ? jack_devices : described_alsa_devices; }

    // Any patcher can set the name, and to ALSA a name may be a shell command: so only those of the list are loaded.
    std::unique_ptr<Device> load_device() const
    {
        std::string name = m_device_name->name;
        auto names = name.empty() ? std::vector<std::string>() : installed().names();
        bool is_known = name.empty() || std::ranges::find(names, name) != names.end();
        return is_known ? installed().load(name) : nullptr;
    }

    std::vector<int32_t> rates() const
    {
        std::vector<int32_t> offered;
        double own = 0;
        if (m_device && m_device->get_rate(own) == DEVICE_OK)
            offered.push_back(int32_t(own));
        for (int32_t rate : usual_rates)
            if (m_device && rate != offered[0] && m_device->check_rate(rate) == DEVICE_OK)
                offered.push_back(rate);
        std::ranges::sort(offered);
        return offered;
    }

    // ---- on the device's thread -----------------------------------------------------------------------------------------------

    HostCallbacks host_callbacks()
    {
        return {
            .host = this,
            .message =
                [](void*, int32_t selector, int32_t) {
                    if (selector == RESET_REQUEST)
                        request_reset();
                    return int32_t(selector == RESET_REQUEST);
                },
            .switch_buffers_at = [](void* x, int32_t half,
                                     const TimeInfo&) { static_cast<DeviceDriver*>(x)->switch_buffers(half); },
        };
    }

    void switch_buffers(int32_t half)
    {
        std::ranges::fill(m_out.samples, 0);
        bool is_on = sys_getdspstate();
        if (is_on) {
            sys_setprocessflag(1);
            for (auto& [is_input, channel, halves] : m_buffers)
                if (is_input)
                    m_in.format->input(m_in.vectors[channel], halves[half], this->vs);
            this->callback(this, this->vs);
        }
        for (auto& [is_input, channel, halves] : m_buffers)
            if (!is_input)
                m_out.format->output(m_out.vectors[channel], halves[half], this->vs);
        if (is_on)
            sys_setprocessflag(0);
    }

    Channels& side(int32_t is_input) { return is_input ? m_in : m_out; }

    t_symbol* m_device_name;      // null in a placeholder
    std::unique_ptr<Device> m_device;
    Channels m_in, m_out;
    std::vector<ChannelBuffer> m_buffers;
};

}

void set_up_device_drivers()
{
    DeviceDriver<false>::set_up("ALSA");
    DeviceDriver<true>::set_up("JACK");
}
