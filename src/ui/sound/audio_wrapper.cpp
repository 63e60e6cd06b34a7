// The classes "jaw_typelist" and "jaudiowrapper" (kiv/audiowrapper.h), through which drivers reach JUCE's audio devices.
#include <dlfcn.h>
#include <juce_audio_devices/juce_audio_devices.h>
#include <kiv/audiowrapper.h>
#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "ui/sound/sound.h"

namespace {

// Without a server, JACK's library prints several lines on standard error at each scan.
void silence_jack()
{
    void* library = dlopen("libjack.so.0", RTLD_LAZY);
    for (auto* name : { "jack_set_error_function", "jack_set_info_function" })
        if (auto set = library ? reinterpret_cast<void (*)(void (*)(const char*))>(dlsym(library, name)) : nullptr)
            set([](const char*) {});
}

// Made when it is first needed, and kept to the end of the program.
struct DeviceTypes {
    DeviceTypes()
    {
        manager.createAudioDeviceTypes(types);
        for (auto* type : types)
            names.push_back(gensym(type->getTypeName().toRawUTF8()));
    }

    static DeviceTypes& get()
    {
        display_init();
        static DeviceTypes& only = *new DeviceTypes;
        return only;
    }

    juce::AudioIODeviceType* find(t_symbol* name)
    {
        auto index = name == sym::empty ? 0 : std::ranges::find(names, name) - names.begin();
        auto* type = types[int(index)];
        if (type && type->getTypeName() == "JACK")
            silence_jack();
        return type;
    }

    juce::AudioDeviceManager manager;
    juce::OwnedArray<juce::AudioIODeviceType> types;
    std::vector<t_symbol*> names;
};

struct TypeList : kiv::Object {
    static TypeList* create() { return kiv::make<TypeList>(); }

    void get_types(t_symbol*** names, int32_t* count)
    {
        *names = DeviceTypes::get().names.data();
        *count = int32_t(DeviceTypes::get().names.size());
    }
};

class WrapperCallback : public juce::AudioIODeviceCallback, public juce::AudioIODeviceType::Listener {
public:
    explicit WrapperCallback(void* client)
        : m_client(client)
    {
    }

    std::atomic<t_audio_iocallback> io = nullptr;
    std::atomic<t_audio_hardwarecallback> hardware = nullptr;

private:
    void audioDeviceIOCallbackWithContext(const float* const* inputs, int input_count, float* const* outputs, int output_count,
        int frames, const juce::AudioIODeviceCallbackContext&) override
    {
        if (auto function = io.load())
            return function(m_client, inputs, input_count, outputs, output_count, frames);
        for (int channel = 0; channel < output_count; ++channel)
            std::fill_n(outputs[channel], frames, 0.0f);
    }
    void audioDeviceAboutToStart(juce::AudioIODevice*) override { }
    void audioDeviceStopped() override { }

    void audioDeviceListChanged() override
    {
        if (auto function = hardware.load())
            function(m_client);
    }

    void* m_client;
};

template<class T, class List> void hand_out(const List& list, T** values, int32_t* count)
{
    *values = static_cast<T*>(sysmem_newptr(size_t(list.size()) * sizeof(T)));
    *count = *values ? int32_t(list.size()) : 0;
    std::copy_n(list.begin(), *count, *values);
}

void hand_out_names(const juce::StringArray& names, t_symbol*** values, int32_t* count)
{
    std::vector<t_symbol*> symbols;
    for (auto& name : names)
        symbols.push_back(gensym(name.toRawUTF8()));
    hand_out(symbols, values, count);
}

// JUCE's flags mean "of inputs", the wrapper's "of outputs".
class AudioWrapper : public kiv::Object {
public:
    static AudioWrapper* create(void* client, t_symbol* type_name)
    {
        type_name = type_name ? type_name : sym::empty;
        if (auto* type = DeviceTypes::get().find(type_name))
            return kiv::make<AudioWrapper>(client, type);
        error("unknown audio device type %s", type_name->name);
        return nullptr;
    }
    static void set_up();

    AudioWrapper(void* client, juce::AudioIODeviceType* type)
        : m_type(type)
        , m_callback(std::make_unique<WrapperCallback>(client))
    {
        m_type->scanForDevices();
        auto default_name = [&](bool of_inputs) {
            return type->getDeviceNames(of_inputs)[type->getDefaultDeviceIndex(of_inputs)];
        };
        m_device.reset(m_type->createDevice(default_name(false), default_name(true)));
        m_type->addListener(m_callback.get());
    }

    void closed()
    {
        m_device.reset();
        m_type->removeListener(m_callback.get());
    }

private:
    // ---- the type's devices -----------------------------------------------------------------------------------------------

    juce::StringArray scan(bool of_outputs)
    {
        m_type->scanForDevices();
        return m_type->getDeviceNames(!of_outputs);
    }

    void get_device_names(int32_t of_outputs, t_symbol*** names, int32_t* count)
    {
        hand_out_names(scan(of_outputs), names, count);
    }
    void get_default_index(int32_t of_outputs, int32_t* index) { *index = m_type->getDefaultDeviceIndex(!of_outputs); }

    template<bool of_outputs> void get_current_index(int32_t* index)
    {
        auto* name = of_outputs ? m_output_name : m_input_name;
        *index = m_device && name ? std::max(scan(of_outputs).indexOf(text_of(name->name)), 0) : 0;
    }

    void create_device(t_symbol* input, t_symbol* output)
    {
        m_device.reset();
        m_input_name = input ? input : sym::empty;
        m_output_name = output ? output : sym::empty;
        cpost("jaudiowrapper_createdevice %s %s\n", m_input_name->name, m_output_name->name);
        m_device.reset(m_type->createDevice(text_of(m_output_name->name), text_of(m_input_name->name)));
    }

    // ---- what the device offers -------------------------------------------------------------------------------------------

    juce::StringArray channel_names(bool of_outputs) const
    {
        return of_outputs ? m_device->getOutputChannelNames() : m_device->getInputChannelNames();
    }

    template<bool of_outputs> void get_channel_names(t_symbol*** names, int32_t* count)
    {
        if (m_device)
            hand_out_names(channel_names(of_outputs), names, count);
    }

    template<bool of_outputs> void get_channel_count(int32_t* count)
    {
        if (m_device)
            *count = channel_names(of_outputs).size();
    }

    void get_rates(double** rates, int32_t* count)
    {
        if (m_device)
            hand_out(m_device->getAvailableSampleRates(), rates, count);
    }

    void get_vector_sizes(int32_t** sizes, int32_t* count)
    {
        if (m_device)
            hand_out(m_device->getAvailableBufferSizes(), sizes, count);
    }

    void get_default_rate(double* rate)
    {
        if (auto rates = m_device ? m_device->getAvailableSampleRates() : juce::Array<double>(); !rates.isEmpty())
            *rate = rates.contains(44100) ? 44100 : rates.getFirst();
    }

    void get_default_vector_size(int32_t* size)
    {
        if (m_device)
            *size = m_device->getDefaultBufferSize();
    }

    // ---- opening and running ----------------------------------------------------------------------------------------------

    void set_io_callback(t_audio_iocallback function) { m_callback->io = function; }
    void set_hardware_callback(t_audio_hardwarecallback function) { m_callback->hardware = function; }

    void set_rate(int32_t rate) { change(m_rate, double(rate)); }
    void set_vector_size(int32_t size) { change(m_vector_size, size); }
    void set_channels(int32_t inputs, int32_t outputs) { change(m_channels, { std::max(inputs, 0), std::max(outputs, 0) }); }

    template<class T> void change(T& setting, T value)
    {
        if (std::exchange(setting, value) == value || !m_device || !m_device->isOpen())
            return;
        bool was_playing = m_device->isPlaying();
        m_device->close();
        if (open() && was_playing)
            m_device->start(m_callback.get());
    }

    bool open()
    {
        if (m_device->isOpen())
            return true;
        juce::BigInteger inputs, outputs;
        inputs.setRange(0, std::min(m_channels.first, channel_names(false).size()), true);
        outputs.setRange(0, std::min(m_channels.second, channel_names(true).size()), true);
        if (m_device->open(inputs, outputs, m_rate, m_vector_size).isEmpty())
            return true;
        m_device->close();
        return false;
    }

    int32_t start()
    {
        if (!m_device || !open())
            return -1;
        m_device->start(m_callback.get());
        return 0;
    }

    void stop()
    {
        if (m_device)
            m_device->stop();
    }

    juce::AudioIODeviceType* m_type;
    std::unique_ptr<WrapperCallback> m_callback;
    std::unique_ptr<juce::AudioIODevice> m_device;
    double m_rate = 0;
    int32_t m_vector_size = 0;
    std::pair<int32_t, int32_t> m_channels { INT32_MAX, INT32_MAX };      // the most inputs and outputs that are opened
    t_symbol* m_input_name = nullptr;
    t_symbol* m_output_name = nullptr;
};

void AudioWrapper::set_up()
{
    kiv::Class<AudioWrapper>("jaudiowrapper", sym::nobox)
        .raw<&AudioWrapper::get_rates>("getsamplerates")
        .raw<&AudioWrapper::get_vector_sizes>("getvectorsizes")
        .raw<&AudioWrapper::get_device_names>("getdevicenames")
        .raw<&AudioWrapper::get_channel_count<false>>("getnuminputchannels")
        .raw<&AudioWrapper::get_channel_count<true>>("getnumoutputchannels")
        .raw<&AudioWrapper::get_channel_names<false>>("getinputchannelnames")
        .raw<&AudioWrapper::get_channel_names<true>>("getoutputchannelnames")
        .raw<&AudioWrapper::get_default_index>("getdefaultdeviceindex")
        .raw<&AudioWrapper::get_current_index<false>>("getcurrentinputdeviceindex")
        .raw<&AudioWrapper::get_current_index<true>>("getcurrentoutputdeviceindex")
        .raw<&AudioWrapper::get_default_vector_size>("getdefaultvectorsize")
        .raw<&AudioWrapper::get_default_rate>("getdefaultsamplerate")
        .raw<&AudioWrapper::set_rate>("setsamplerate")
        .raw<&AudioWrapper::set_vector_size>("setvectorsize")
        .raw<&AudioWrapper::set_channels>("setchannels")
        .raw<&AudioWrapper::create_device>("createdevice")
        .raw<&AudioWrapper::set_io_callback>("setiocallback")
        .raw<&AudioWrapper::set_hardware_callback>("sethardwarecallback")
        .raw<&AudioWrapper::start>("start")
        .raw<&AudioWrapper::stop>("stop");
}

}

void jaudiowrapper_initclass()
{
    kiv::Class<TypeList>("jaw_typelist", sym::nobox).raw<&TypeList::get_types>("gettypes");
    AudioWrapper::set_up();
}
