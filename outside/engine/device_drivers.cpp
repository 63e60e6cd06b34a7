// The drivers "ALSA" and "JACK", which reach their devices through the program's class "jaudiowrapper". A stopped driver
// lets go of its device, so that other programs can have it.
#include <kiv/memory.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <optional>
#include <utility>
#include <vector>

#include "boxes.h"
#include "builtin_driver.h"
#include "engine.h"
#include "watchdog.h"

namespace {

// A list that the wrapper allocates for its answer.
template<class T, class... Args> std::vector<T> ask_list(void* wrapper, const char* question, Args... args)
{
    T* values = nullptr;
    int32_t count = 0;
    object_method(wrapper, gensym(question), args..., &values, &count);
    std::vector<T> list(values, values + count);
    sysmem_freeptr(values);
    return list;
}

template<class... Args> int32_t ask_number(void* wrapper, const char* question, Args... args)
{
    int32_t number = 0;
    object_method(wrapper, gensym(question), args..., &number);
    return number;
}

std::vector<t_symbol*> device_names(void* wrapper, bool of_outputs)
{
    return ask_list<t_symbol*>(wrapper, "getdevicenames", of_outputs);
}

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
};

// The class's name is the wrapper's device type.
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

    explicit DeviceDriver(t_symbol* device)
        : m_device(device)
    {
        this->placeholder = device == nullptr;
        this->invecs = m_in.vectors.data();
        this->outvecs = m_out.vectors.data();
        this->inuse_in = m_in.in_use.data();
        this->inuse_out = m_out.in_use.data();
        this->maxvs = this->largest_buffer;
    }
    void closed() { stop(); }

    int32_t start()
    {
        if (!find_device())
            return -1;
        m_open_inputs = m_in.allocate(this->inputs, this->vs);
        m_open_outputs = m_out.allocate(this->outputs, this->vs);
        object_method(m_wrapper, gensym("setchannels"), m_open_inputs, m_open_outputs);
        object_method(m_wrapper, gensym("setsamplerate"), int32_t(this->sr));
        object_method(m_wrapper, gensym("setvectorsize"), this->vs);
        object_method(m_wrapper, gensym("setiocallback"), &exchange_buffer);
        if (int32_t(object_method(m_wrapper, gensym("start"))) != 0)
            return -1;
        m_watchdog.emplace([this] { return m_was_called.exchange(false) || m_is_in_call; }, request_reset);
        return 0;
    }

    void stop()
    {
        m_watchdog.reset();
        if (m_wrapper)
            object_free(std::exchange(m_wrapper, nullptr));
    }

    int32_t reset()
    {
        stop();
        if (!find_device())
            return -1;
        object_method(m_wrapper, gensym("getdefaultsamplerate"), &this->sr);
        this->vs = std::clamp(ask_number(m_wrapper, "getdefaultvectorsize"), 1, this->maxvs);
        return 0;
    }

    // Takes the lowest rate that isn't below the one asked for, else the highest.
    void set_rate(int32_t* rate)
    {
        auto offered = rates();
        if (offered.empty())
            return;
        auto found = std::ranges::lower_bound(offered, *rate);
        this->sr = found == offered.end() ? offered.back() : *found;
        *rate = int32_t(this->sr);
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

    // Devices that only record are listed behind those that play.
    void list_devices(t_symbol** name, int32_t* count, t_symbol** names)
    {
        *name = object_classname(this);
        *count = 0;
        auto* wrapper = m_wrapper ? m_wrapper : new_wrapper();
        for (bool of_outputs : { true, false })
            for (auto* device : device_names(wrapper, of_outputs))
                if (*count < AUDIODRIVER_MAX_NAMES && std::find(names, names + *count, device) == names + *count)
                    names[(*count)++] = device;
        if (wrapper != m_wrapper)
            object_free(wrapper);
    }

    void describe_channel(int32_t index, int32_t is_input, t_audiochannel* channel)
    {
        if (!find_device())
            return;
        auto names = ask_list<t_symbol*>(m_wrapper, is_input ? "getinputchannelnames" : "getoutputchannelnames");
        if (index >= 0 && index < int32_t(names.size()))
            *channel = { names[index], is_input, index + 1, sizeof(float), 0 };
    }

private:
    void* new_wrapper() { return object_new(sym::nobox, gensym("jaudiowrapper"), this, object_classname(this)); }

    // Makes the wrapper for the device, unless there is one. False when the device is missing or has no channels.
    bool find_device()
    {
        if (m_wrapper || this->placeholder)
            return m_wrapper != nullptr;
        m_wrapper = new_wrapper();
        bool is_there = m_wrapper && (!*m_device->name || choose_device());
        this->inputs = is_there ? std::min(ask_number(m_wrapper, "getnuminputchannels"), most_channels) : 0;
        this->outputs = is_there ? std::min(ask_number(m_wrapper, "getnumoutputchannels"), most_channels) : 0;
        if (this->inputs + this->outputs == 0)
            stop();
        return m_wrapper != nullptr;
    }

    // The two directions of the default device may have different names; either name chooses both.
    bool choose_device()
    {
        t_symbol* chosen[2];
        for (bool of_outputs : { false, true }) {
            auto names = device_names(m_wrapper, of_outputs);
            auto index = std::ranges::find(names, m_device) - names.begin();
            bool is_listed = index < std::ssize(names);
            if (is_listed && index == ask_number(m_wrapper, "getdefaultdeviceindex", of_outputs))
                return true;
            chosen[of_outputs] = is_listed ? m_device : gensym("");
        }
        if (chosen[0] != m_device && chosen[1] != m_device)
            return false;
        object_method(m_wrapper, gensym("createdevice"), chosen[0], chosen[1]);
        return true;
    }

    std::vector<double> rates()
    {
        auto offered = find_device() ? ask_list<double>(m_wrapper, "getsamplerates") : std::vector<double>();
        std::ranges::sort(offered);
        return offered;
    }

    // The device may bring more frames than `vs`, when its server has changed the size.
    static void exchange_buffer(
        DeviceDriver* x, const float* const* in, int32_t in_count, float* const* out, int32_t out_count, int32_t frames)
    {
        x->m_was_called = x->m_is_in_call = true;
        for (int32_t channel = 0; channel < out_count; ++channel)
            set_zero(out[channel], frames);
        for (int32_t done = 0; done < frames && sys_getdspstate(); done += x->vs) {
            int32_t count = std::min(x->vs, frames - done);
            sys_setprocessflag(1);
            for (int32_t channel = 0; channel < x->m_open_inputs; ++channel)
                if (channel < in_count)
                    std::copy_n(in[channel] + done, count, x->invecs[channel]);
                else
                    std::fill_n(x->invecs[channel], count, 0);
            std::ranges::fill(x->m_out.samples, 0);
            x->callback(x, count);
            for (int32_t channel = std::min(out_count, x->m_open_outputs); channel-- > 0;)
                std::copy_n(x->outvecs[channel], count, out[channel] + done);
            sys_setprocessflag(0);
        }
        x->m_is_in_call = false;
    }

    t_symbol* m_device;      // null in a placeholder
    void* m_wrapper = nullptr;
    Channels m_in, m_out;
    int32_t m_open_inputs = 0, m_open_outputs = 0;
    std::atomic<bool> m_was_called = false, m_is_in_call = false;
    std::optional<Watchdog> m_watchdog;
};

}

void set_up_device_drivers()
{
    DeviceDriver<false>::set_up("ALSA");
    DeviceDriver<true>::set_up("JACK");
}
