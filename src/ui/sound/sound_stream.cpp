#include "ui/sound/sound_stream.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <string_view>

namespace {

// The numbers of WAVE files have their lowest byte first, those of AIFF files their highest.
class Chunks {
public:
    explicit Chunks(juce::InputStream& file)
        : m_file(file)
        , m_size(file.getTotalLength())
    {
        m_file.setPosition(0);
        m_kind = word();
        m_file.skipNextBytes(4);
        m_form = word();
    }

    bool are_wave() const { return (m_kind == "RIFF" || m_kind == "RF64") && m_form == "WAVE"; }
    bool are_aiff() const { return m_kind == "FORM" && (m_form == "AIFF" || m_form == "AIFC"); }

    // Keeps the beginnings of those with these names, and the place of the one with the frames.
    void find(std::initializer_list<std::string_view> names, std::string_view frames)
    {
        constexpr int most_chunks = 10000;      // good files have a few dozen
        constexpr int64_t longest = 64;
        int64_t place = 12;
        for (int i = 0; i < most_chunks && place + 8 <= m_size; ++i) {
            m_file.setPosition(place);
            auto name = word();
            int64_t length = uint32_t(are_wave() ? m_file.readInt() : m_file.readIntBigEndian());
            place += 8;
            if (name == frames) {
                if (length == UINT32_MAX && m_long_size > 0)
                    length = m_long_size;
                m_frames = place;
                m_frames_size = std::min(length, m_size - place);
            } else if (std::ranges::find(names, name) != names.end()) {
                auto& bytes = m_found[name];
                bytes.resize(size_t(std::min({ length, longest, m_size - place })));
                m_file.read(bytes.data(), int(bytes.size()));
                if (name == "ds64" && bytes.size() >= 16)
                    m_long_size = int64_t(juce::ByteOrder::littleEndianInt64(bytes.data() + 8));
            }
            place += length + (length & 1);
        }
    }

    // The file as it would be without the others.
    SoundBytes as_wave() const;
    SoundBytes as_aiff() const;

private:
    std::string word()
    {
        std::string bytes(4, 0);
        m_file.read(bytes.data(), 4);
        return bytes;
    }

    juce::InputStream& m_file;
    int64_t m_size;
    std::string m_kind, m_form;
    std::map<std::string, std::string, std::less<>> m_found;
    int64_t m_long_size = 0;      // of the frames, where 32 bits don't suffice
    int64_t m_frames = 0, m_frames_size = 0;
};

void append(juce::MemoryOutputStream& out, std::string_view bytes) { out.write(bytes.data(), bytes.size()); }

void append_padded(juce::MemoryOutputStream& out, const std::string& bytes)
{
    append(out, bytes);
    out.writeRepeatedByte(0, bytes.size() & 1);
}

std::string text_of(const juce::MemoryOutputStream& out)
{
    return { static_cast<const char*>(out.getData()), out.getDataSize() };
}

// In the form for files of any size.
SoundBytes Chunks::as_wave() const
{
    constexpr int long_size = -1, sizes_length = 28;
    juce::MemoryOutputStream out;
    append(out, "RF64");
    out.writeInt(long_size);
    append(out, "WAVEds64");
    out.writeInt(sizes_length);
    out.writeInt64(INT64_MAX / 2);
    out.writeInt64(m_frames_size);
    out.writeRepeatedByte(0, sizes_length - 16);
    for (auto& [name, bytes] : m_found) {
        if (name == "ds64")
            continue;
        append(out, name);
        out.writeInt(int(bytes.size()));
        append_padded(out, bytes);
    }
    append(out, "data");
    out.writeInt(long_size);
    auto format = m_found.find("fmt ");
    bool holds_vorbis = format != m_found.end() && format->second.size() > 1 && format->second[1] == 'g';      // 0x674f to 0x6771
    return { text_of(out), m_frames, m_frames_size, holds_vorbis };
}

SoundBytes Chunks::as_aiff() const
{
    juce::MemoryOutputStream out;
    for (auto& [name, bytes] : m_found) {
        append(out, name);
        out.writeIntBigEndian(int(bytes.size()));
        append_padded(out, bytes);
    }
    append(out, "SSND");
    out.writeIntBigEndian(int(std::min<int64_t>(m_frames_size, UINT32_MAX)));
    juce::MemoryOutputStream whole;
    append(whole, "FORM");
    whole.writeIntBigEndian(int(out.getDataSize()) + 4);
    append(whole, m_form);
    append(whole, text_of(out));
    return { text_of(whole), m_frames, m_frames_size };
}

}

SoundBytes whole_sound(juce::InputStream& file) { return { {}, 0, std::max<int64_t>(file.getTotalLength(), 0) }; }

SoundBytes plain_sound(juce::InputStream& file)
{
    Chunks chunks(file);
    if (chunks.are_wave()) {
        chunks.find({ "ds64", "fmt " }, "data");
        return chunks.as_wave();
    }
    if (chunks.are_aiff()) {
        chunks.find({ "COMM", "INST" }, "SSND");
        return chunks.as_aiff();
    }
    return whole_sound(file);
}

bool SoundStream::setPosition(juce::int64 position)
{
    m_position = std::clamp<int64_t>(position, 0, getTotalLength());
    return true;
}

int SoundStream::read(void* bytes, int count)
{
    constexpr int cost_of_nothing = 4096;
    auto* out = static_cast<char*>(bytes);
    auto own = int64_t(m_bytes.beginning.size());
    if (isOverworked()) {
        errno = EIO;      // or the decoder of Ogg Vorbis would look for ever for what it has seen before
        return 0;
    }
    count = int(std::clamp<int64_t>(getTotalLength() - m_position, 0, std::max(count, 0)));
    auto done = int(std::clamp<int64_t>(own - m_position, 0, count));
    if (done > 0)
        m_bytes.beginning.copy(out, size_t(done), size_t(m_position));
    if (done < count && m_file->setPosition(m_bytes.start + m_position + done - own))
        done += std::max(m_file->read(out + done, count - done), 0);
    m_position += done;
    m_work_left -= done > 0 ? done : cost_of_nothing;
    return done;
}
