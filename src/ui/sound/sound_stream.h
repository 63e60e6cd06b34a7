// A sound file's bytes as JUCE's readers get them. They believe what a file says about itself, so a damaged or hostile one could keep
// them busy for ever, whatever its format. Two things prevent that: of WAVE and AIFF files they see only the chunks that tell what the
// sound is, and the frames that are really there; and a file that has been read several times over looks as if it had ended.
#pragma once

#include <juce_core/juce_core.h>

#include <cstdint>
#include <memory>
#include <string>

// What a reader sees: a beginning of our own, then a part of the file.
struct SoundBytes {
    std::string beginning;
    int64_t start = 0, size = 0;
    bool holdsVorbis = false;      // as the frames of a WAVE file
};

SoundBytes whole_sound(juce::InputStream& file);
SoundBytes plain_sound(juce::InputStream& file);      // the whole file, unless it is made of chunks

class SoundStream : public juce::InputStream {
public:
    SoundStream(std::shared_ptr<juce::InputStream> file, const SoundBytes& bytes)
        : m_file(std::move(file))
        , m_bytes(bytes)
    {
    }

    // A good file is read once from its beginning to its end. Whoever jumps to another place begins anew.
    void beginReading() { m_work_left = 2 * m_bytes.size + most_extra_work; }
    bool isOverworked() const { return m_work_left <= 0; }

    juce::int64 getTotalLength() override { return int64_t(m_bytes.beginning.size()) + m_bytes.size; }
    juce::int64 getPosition() override { return m_position; }
    bool setPosition(juce::int64 position) override;
    bool isExhausted() override { return isOverworked() || m_position >= getTotalLength(); }
    int read(void* bytes, int count) override;
    int readInt() override { return std::max(InputStream::readInt(), -INT32_MAX); }      // JUCE may divide it by -1

private:
    // In bytes. A place that can't be decoded makes a reader look for the next one that can.
    static constexpr int64_t most_extra_work = 8 << 20;

    std::shared_ptr<juce::InputStream> m_file;
    SoundBytes m_bytes;
    int64_t m_position = 0;
    int64_t m_work_left = 2 * m_bytes.size + most_extra_work;
};
