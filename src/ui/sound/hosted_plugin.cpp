// Audio, MIDI, time and parameter changes between a hosted plug-in and its client.
#include "ui/sound/hosted_plugin.h"

#include <kiv/object.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"

void WrapperInterface::audioProcessorParameterChanged(juce::AudioProcessor*, int index, float value)
{
    auto* selector = sym::parameterchanged;
    if (auto function = m_client ? object_method_direct_getmethod(m_client, selector) : nullptr)
        kiv::call(function, object_method_direct_getobject(m_client, selector), t_word(index), double(value));
}

juce::Optional<juce::AudioPlayHead::PositionInfo> WrapperInterface::getPosition() const
{
    const t_plugintime* time = nullptr;
    if (m_client)
        object_method(m_client, sym::timeupdate, &time);
    if (!time)
        return {};
    PositionInfo info;
    info.setTimeInSamples(0);
    info.setTimeInSeconds(0.0);
    info.setEditOriginTime(0.0);
    if (time->flags & PLUGINTIME_TEMPO)
        info.setBpm(time->tempo);
    if (time->flags & PLUGINTIME_SIGNATURE)
        info.setTimeSignature(TimeSignature { time->numerator, time->denominator });
    if (time->flags & PLUGINTIME_POSITION) {
        info.setPpqPosition(time->position);
        info.setPpqPositionOfLastBarStart(time->position - time->position_in_bar);
    }
    info.setIsPlaying(time->flags & PLUGINTIME_PLAYING);
    return info;
}

HostedPlugin::HostedPlugin(std::unique_ptr<juce::AudioPluginInstance> instance, t_object* client)
    : m_interface(client)
    , m_instance(std::move(instance))
{
    constexpr size_t midi_bytes = 8192;
    m_midi.ensureSize(midi_bytes);
    prepare(first_rate, first_vector_size);
    m_instance->setPlayHead(&m_interface);
    m_instance->addListener(&m_interface);
}

HostedPlugin::~HostedPlugin()
{
    m_instance->removeListener(&m_interface);
    m_instance->releaseResources();
}

void HostedPlugin::prepare(int32_t rate, int32_t vector_size)
{
    m_instance->prepareToPlay(rate, vector_size);
    m_channels.resize(size_t(std::max(m_instance->getTotalNumInputChannels(), m_instance->getTotalNumOutputChannels())));
    m_scratch.setSize(int(m_channels.size()), vector_size);
}

void HostedPlugin::process(float* const* channels, int32_t count, int32_t frames, const t_midievents* in, t_midievents* out)
{
    m_midi.clear();
    for (int32_t i = 0; in && i < in->count; ++i)
        m_midi.addEvent(in->events[i], (in->events[i][0] & 0xe0) == 0xc0 ? 2 : 3, 0);
    if (out)
        out->count = 0;
    for (int32_t done = 0; done < frames; done += m_scratch.getNumSamples()) {
        int32_t length = std::min(frames - done, m_scratch.getNumSamples());
        for (int32_t channel = 0; channel < int32_t(m_channels.size()); ++channel) {
            m_channels[channel] = channel < count ? channels[channel] + done : m_scratch.getWritePointer(channel);
            if (channel >= count)
                std::fill_n(m_channels[channel], length, 0.0f);
        }
        float* none = nullptr;
        juce::AudioBuffer<float> block(m_channels.empty() ? &none : m_channels.data(), int(m_channels.size()), length);
        m_instance->processBlock(block, m_midi);
        if (out)
            take_events(*out);
        m_midi.clear();
    }
}

// Short events are padded with zeros, and those of more than three bytes dropped.
void HostedPlugin::take_events(t_midievents& out) const
{
    for (auto event : m_midi) {
        if (event.numBytes > 3 || out.count >= out.capacity)
            continue;
        auto* bytes = out.events[out.count++];
        std::fill_n(bytes, 4, 0);
        std::copy_n(event.data, event.numBytes, bytes);
    }
}
