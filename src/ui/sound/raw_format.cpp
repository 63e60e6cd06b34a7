#include "ui/sound/raw_format.h"

namespace {

class VandrelRawAudioFormatReader : public juce::AudioFormatReader {
public:
    explicit VandrelRawAudioFormatReader(juce::InputStream* stream)
        : AudioFormatReader(stream, VandrelRawAudioFormat::name)
    {
        sampleRate = 44100;
        bitsPerSample = 32;
        numChannels = 1;
        usesFloatingPointData = false;
        lengthInSamples = stream->getTotalLength() / sample_size;
    }

    bool readSamples(int* const* channels, int channel_count, int offset, juce::int64 start, int count) override
    {
        clearSamplesBeyondAvailableLength(channels, channel_count, offset, start, count, lengthInSamples);
        if (count <= 0 || !channels[0])
            return true;
        if (count > INT32_MAX / sample_size || !input->setPosition(start * sample_size))
            return false;
        return input->read(channels[0] + offset, count * sample_size) == count * sample_size;      // the machine's byte order
    }

private:
    static constexpr int sample_size = 4;
};

}

juce::AudioFormatReader* VandrelRawAudioFormat::createReaderFor(juce::InputStream* stream, bool)
{
    return new VandrelRawAudioFormatReader(stream);
}
