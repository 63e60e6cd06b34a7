// A loaded audio plug-in as the audio thread uses it: it gets as many channels and no more frames than it was prepared for,
// whatever the caller brings. Nothing here locks; the wrapper keeps process() apart from the rest.
#pragma once

#include <juce_audio_processors/juce_audio_processors.h>
#include <kiv/pluginwrapper.h>

#include <memory>
#include <vector>

// Passes the plug-in's parameter changes to the client, and the client's musical time to the plug-in.
class WrapperInterface : public juce::AudioProcessorListener, public juce::AudioPlayHead {
public:
    explicit WrapperInterface(t_object* client)
        : m_client(client)
    {
    }

private:
    void audioProcessorParameterChanged(juce::AudioProcessor*, int index, float value) override;
    void audioProcessorChanged(juce::AudioProcessor*, const ChangeDetails&) override { }
    juce::Optional<PositionInfo> getPosition() const override;

    t_object* m_client;
};

class HostedPlugin {
public:
    HostedPlugin(std::unique_ptr<juce::AudioPluginInstance> instance, t_object* client);
    ~HostedPlugin();

    static constexpr int32_t first_rate = 44100, first_vector_size = 512;      // until prepare() is called

    juce::AudioPluginInstance& instance() { return *m_instance; }
    void prepare(int32_t rate, int32_t vector_size);
    void process(float* const* channels, int32_t count, int32_t frames, const t_midievents* in, t_midievents* out);

private:
    void take_events(t_midievents& out) const;

    WrapperInterface m_interface;
    std::unique_ptr<juce::AudioPluginInstance> m_instance;
    juce::AudioBuffer<float> m_scratch;      // stands in for the channels that the caller lacks
    std::vector<float*> m_channels;
    juce::MidiBuffer m_midi;
};
