// Sound files without a header: one channel of signed 32-bit samples at 44100 Hz, the lowest byte first. Any bytes are such a
// file, so this format is asked last.
#pragma once

#include <juce_audio_formats/juce_audio_formats.h>

class VandrelRawAudioFormat : public juce::AudioFormat {
public:
    static constexpr const char* name = "Vandrel Raw file";

    VandrelRawAudioFormat()
        : AudioFormat(name, ".data .raw")
    {
    }

    juce::Array<int> getPossibleSampleRates() override { return { 22050, 32000, 44100, 48000, 88200, 96000, 176400, 192000 }; }
    juce::Array<int> getPossibleBitDepths() override { return { 32 }; }
    bool canDoStereo() override { return false; }
    bool canDoMono() override { return true; }

    juce::AudioFormatReader* createReaderFor(juce::InputStream* stream, bool) override;

    using AudioFormat::createWriterFor;
    juce::AudioFormatWriter* createWriterFor(
        juce::OutputStream*, double, unsigned, int, const juce::StringPairArray&, int) override
    {
        return nullptr;
    }
};
