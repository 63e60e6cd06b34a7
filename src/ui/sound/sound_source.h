// Reading an open sound file as floats, and playing it in both directions. The file's frames are read ahead on both sides of the
// place that plays, so that a turn is heard at once. What has not been read in time is read on the spot: there are no gaps.
#pragma once

#include <juce_audio_formats/juce_audio_formats.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

// One of JUCE's readers for any thread. Its input is a SoundStream.
class SoundReader {
public:
    explicit SoundReader(juce::AudioFormatReader* reader)
        : m_reader(reader)
        , m_length(reader->lengthInSamples)
        , m_is_packed(reader->getFormatName() == "FLAC file")
    {
    }

    const juce::AudioFormatReader& file() const { return *m_reader; }

    // In frames. A damaged file may have claimed more than reading it has brought to light.
    int64_t length() const { return m_length; }

    // What lies outside the file is 0. Channels beyond the file's repeat its last one.
    bool read(juce::AudioSampleBuffer& buffer, int offset, int64_t start, int count);

private:
    bool read_words(juce::AudioSampleBuffer& buffer, int64_t first);

    std::mutex m_lock;
    std::unique_ptr<juce::AudioFormatReader> m_reader;
    std::atomic<int64_t> m_length;
    bool m_is_packed;
    int64_t m_next = 0;      // the frame behind those that were read last
    int64_t m_gap = 0;       // how many frames before it could not be decoded
};

// Keeps the blocks of a file around one place in memory, with a thread of its own. The file's two ends count as neighbours.
class ReadAhead {
public:
    ReadAhead(SoundReader& reader, int channels, int frames_ahead);
    ~ReadAhead();

    void read(juce::AudioSampleBuffer& buffer, int offset, int64_t start, int count);

private:
    static constexpr int block_size = 4096;

    struct Block {
        int64_t number = -1;
        juce::AudioSampleBuffer samples;
    };

    Block* find(int64_t number);
    int64_t distance_to(int64_t number) const;
    bool load_one(std::unique_lock<std::mutex>& lock);

    SoundReader& m_reader;
    int64_t m_block_count, m_reach;      // of the file, and on each side
    juce::AudioSampleBuffer m_spare;

    std::mutex m_lock;      // never held while the disk is read
    std::condition_variable m_has_moved;
    std::vector<Block> m_blocks;
    int64_t m_center = 0;
    bool m_is_ending = false;
    std::thread m_thread;
};

// Plays a file forward or backward. Its position lies between two frames. Any thread may steer it while another plays.
class ReversibleAudioSource : public juce::PositionableAudioSource {
public:
    ReversibleAudioSource(SoundReader& reader, int channels, int frames_ahead)
        : m_frames(reader, channels, frames_ahead)
        , m_length(reader.file().lengthInSamples)
    {
    }

    void prepareToPlay(int, double) override { }
    void releaseResources() override { }
    void getNextAudioBlock(const juce::AudioSourceChannelInfo& block) override;
    void setNextReadPosition(juce::int64 position) override { m_position = position; }
    juce::int64 getNextReadPosition() const override { return m_position; }
    juce::int64 getTotalLength() const override { return m_length; }
    bool isLooping() const override { return m_loops; }
    void setLooping(bool loops) override { m_loops = loops; }

    std::atomic<bool> isForward = true, isPlaying = false;
    std::atomic<bool> hasEnded = false;      // playing has stopped by itself, at either end

private:
    ReadAhead m_frames;
    int64_t m_length;
    std::atomic<int64_t> m_position = 0;
    std::atomic<bool> m_loops = false;
};
