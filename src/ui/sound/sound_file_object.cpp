#include "ui/sound/sound_file_object.h"

#include <fcntl.h>
#include <kiv/box.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include "files/paths/path_table.h"
#include "graphics/drawing/convert.h"
#include "system/os/sysfile.h"
#include "ui/sound/raw_format.h"
#include "ui/sound/sound_source.h"
#include "ui/sound/sound_stream.h"
#include "ui/sound/vorbis_headers.h"

namespace {

using kiv::file_type;

constexpr int32_t most_channels = 1024;

// What an AIFF file's instrument chunk says: the message that asks for it, and JUCE's name for it. Loops are given as marker ids.
constexpr struct {
    const char* message;
    const char* key;
    bool is_byte;      // unsigned; the others are signed and have 16 bits
} instrument_fields[] = {
    { "getsustainloopstart", "Loop0StartIdentifier", false },
    { "getsustainloopend", "Loop0EndIdentifier", false },
    { "getreleaseloopstart", "Loop1StartIdentifier", false },
    { "getreleaseloopend", "Loop1EndIdentifier", false },
    { "getbasepitch", "MidiUnityNote", true },
    { "getdetune", "Detune", true },
    { "getlowpitch", "LowNote", true },
    { "gethighpitch", "HighNote", true },
    { "getlowvelocity", "LowVelocity", true },
    { "gethighvelocity", "HighVelocity", true },
    { "getgain", "Gain", false },
};

uint32_t format_named(const juce::String& name)
{
    constexpr std::pair<const char*, uint32_t> formats[] = { { "FLAC file", file_type("FLAC") },
        { "WAV file", file_type("WAVE") }, { "AIFF file", file_type("AIFF") },
        { VandrelRawAudioFormat::name, file_type("DATA") } };
    for (auto [known, code] : formats)
        if (name == known)
            return code;
    return file_type("?\?\?\?");
}

std::unique_ptr<juce::AudioFormat> format_for_writing(uint32_t code)
{
    switch (code) {
    case file_type("FLAC"): return std::make_unique<juce::FlacAudioFormat>();
    case file_type("AIFF"): return std::make_unique<juce::AiffAudioFormat>();
    case file_type("WAVE"): return std::make_unique<juce::WavAudioFormat>();
    case file_type("OggS"): return std::make_unique<juce::OggVorbisAudioFormat>();
    }
    return nullptr;
}

// The first that takes the file among the formats that its name's ending stands for, or among all when the name is not to count.
std::unique_ptr<juce::AudioFormatReader> open_reader(std::shared_ptr<juce::InputStream> file, const juce::File* named)
{
    juce::AudioFormatManager formats;
    formats.registerBasicFormats();
    formats.registerFormat(new VandrelRawAudioFormat, false);
    auto whole = file ? whole_sound(*file) : SoundBytes(), plain = file ? plain_sound(*file) : SoundBytes();
    for (auto* format : formats) {
        if (!file || (named && !format->canHandleFile(*named)))
            continue;
        auto name = format->getFormatName();
        bool is_raw = name == VandrelRawAudioFormat::name;
        if ((plain.holdsVorbis || name == "Ogg-Vorbis file") && asks_too_much_of_decoder(*file))
            continue;
        auto stream = std::make_unique<SoundStream>(file, is_raw ? whole : plain);
        std::unique_ptr<juce::AudioFormatReader> reader(format->createReaderFor(stream.get(), false));
        if (!reader)
            continue;
        return stream.release()->isOverworked() ? nullptr : std::move(reader);      // the stream is the reader's now
    }
    return nullptr;
}

// A damaged header may describe frames that JUCE's readers can't go through: they would divide by zero, or never end.
bool has_sound_frames(const juce::AudioFormatReader& reader)
{
    return reader.numChannels >= 1 && reader.numChannels <= unsigned(most_channels) && reader.lengthInSamples >= 0
        && reader.bitsPerSample >= 8 && reader.bitsPerSample <= 32;
}

// A file on the disk. Its name may be any bytes, which a juce::File can't hold.
class FileStream : public juce::InputStream {
public:
    FileStream(int file, int64_t size)
        : m_file(file)
        , m_size(size)
    {
    }
    ~FileStream() override { close(m_file); }

    juce::int64 getTotalLength() override { return m_size; }
    juce::int64 getPosition() override { return m_position; }
    bool setPosition(juce::int64 position) override
    {
        return (m_position = std::clamp<int64_t>(position, 0, m_size)) == position;
    }
    bool isExhausted() override { return m_position >= m_size; }
    int read(void* bytes, int count) override
    {
        auto length = count > 0 ? std::max<ssize_t>(pread(m_file, bytes, size_t(count), m_position), 0) : 0;
        m_position += length;
        return int(length);
    }

private:
    int m_file;
    int64_t m_size, m_position = 0;
};

// Null for what is no plain file: a pipe would wait for whoever writes to it, and a device may never end.
std::unique_ptr<juce::InputStream> stream_of_file(const std::string& full_name)
{
    int file = open(full_name.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file < 0)
        return nullptr;
    struct stat about;
    if (fstat(file, &about) == 0 && S_ISREG(about.st_mode))
        return std::make_unique<FileStream>(file, about.st_size);
    close(file);
    return nullptr;
}

// A file on the disk is read where it lies, one in a collective from a copy in memory.
int32_t open_stream(t_pathid path, const char* name, std::unique_ptr<juce::InputStream>& stream)
{
    if (auto full_name = path == 0 ? existing_name_in(path, name) : std::string(); !full_name.empty()) {
        stream = stream_of_file(full_name);
        return stream ? 0 : -1;
    }
    std::string bytes;
    if (int32_t result = read_file(name, path, bytes); result != 0)
        return result;
    stream = std::make_unique<juce::MemoryInputStream>(bytes.data(), bytes.size(), true);
    return 0;
}

// JUCE's writers take channels of 32-bit words: integers, or floats for a file of floats.
bool write_frames(juce::AudioFormatWriter& writer, const float* samples, int32_t frames)
{
    constexpr int32_t block_size = 4096;
    auto channels = size_t(writer.getNumChannels());
    std::vector<int> words(channels * block_size);
    std::vector<const int*> rows(channels + 1);
    for (size_t channel = 0; channel < channels; ++channel)
        rows[channel] = &words[channel * block_size];
    auto as_integer = [](float sample) { return std::isnan(sample) ? 0 : int(std::clamp(sample, -1.0f, 1.0f) * 2147483647.0); };
    for (int32_t left = frames; left > 0; left -= block_size) {
        int32_t count = std::min(left, block_size);
        for (size_t i = 0; i < size_t(count); ++i)
            for (size_t channel = 0; channel < channels; ++channel, ++samples)
                words[channel * block_size + i] = writer.isFloatingPoint() ? std::bit_cast<int>(*samples) : as_integer(*samples);
        if (!writer.write(rows.data(), count))
            return false;
    }
    return true;
}

struct PlaybackChain {
    PlaybackChain(SoundReader& reader, int channels, int size)
        : source(reader, channels, size)
        , resampler(&source, false, channels)
        , buffer(channels, std::min(size, 1 << 16))
    {
    }

    ReversibleAudioSource source;
    juce::ResamplingAudioSource resampler;
    juce::AudioSampleBuffer buffer;
};

struct t_jsoundfile : kiv::Object {
    static t_jsoundfile* create() { return kiv::make<t_jsoundfile>(); }

    int32_t open(int32_t path, const char* name, int32_t channels, int32_t buffer_size);
    void close();
    void read_floats(float* samples, int32_t start, int32_t count, int32_t channels);
    int32_t write_floats(const float* samples, int32_t frames, int32_t channels, int32_t bits);

    static int32_t whole(double number) { return number > 0 ? int32_t(std::min<double>(number, INT32_MAX)) : 0; }
    void set_rate(double rate) { m_rate = whole(rate); }
    int32_t file_rate() const { return m_reader ? whole(m_reader->file().sampleRate) : 0; }
    void set_format(uint32_t code) { m_format = code; }
    uint32_t format() const { return m_format; }
    int32_t channel_count() const { return m_reader ? int32_t(m_reader->file().numChannels) : 0; }
    int64_t length() const { return m_reader ? m_reader->length() : 0; }
    template<size_t index> int32_t instrument_field() const { return m_instrument[index]; }

    void start();
    template<bool is_playing> void set_playing()
    {
        if (m_chain)
            m_chain->source.isPlaying = is_playing;
    }
    void set_looping(int32_t loops);
    void set_speed(const double* speed);
    void prepare(int32_t block_size, const double* rate);
    void play(int32_t channels, int32_t count, double* const* outputs);
    void set_callback(void* argument, void (*function)(void*))
    {
        m_callback_argument = argument;
        m_callback = function;
    }

private:
    void read_instrument(const juce::StringPairArray& values);

    std::string m_target;      // the full name that "writefloats" writes to
    std::unique_ptr<SoundReader> m_reader;
    std::unique_ptr<PlaybackChain> m_chain;
    int32_t m_rate = 0;
    uint32_t m_format = file_type("FLAC");
    int32_t m_instrument[std::size(instrument_fields)] {};
    std::atomic<bool> m_awaits_end = false;
    void (*m_callback)(void*) = nullptr;
    void* m_callback_argument = nullptr;
};

// ---- the file ----------------------------------------------------------------------------------------------------------

// In a folder, the name's ending chooses the format, and the file need not be there yet to become the one that is written.
int32_t t_jsoundfile::open(int32_t path_word, const char* name, int32_t channels, int32_t buffer_size)
{
    close();
    auto path = t_pathid(path_word);
    std::unique_ptr<juce::AudioFormatReader> reader;
    if (name && path < 0) {
        if (m_target = existing_name_in(path, name); m_target.empty())
            m_target = full_name_in(path, name);
        juce::File file(text_of(m_target));      // for its ending
        reader = open_reader(stream_of_file(m_target), &file);
    } else if (name) {
        std::unique_ptr<juce::InputStream> stream;
        if (int32_t result = open_stream(path, name, stream); result != 0)
            return result;
        reader = open_reader(std::move(stream), nullptr);
    }
    if (!reader || !has_sound_frames(*reader))
        return -1;
    m_format = format_named(reader->getFormatName());
    if (m_format == file_type("AIFF") && reader->metadataValues.containsKey("MidiUnityNote"))
        read_instrument(reader->metadataValues);
    m_reader = std::make_unique<SoundReader>(reader.release());
    if (buffer_size > 0) {
        m_chain = std::make_unique<PlaybackChain>(*m_reader, std::clamp(channels, 1, most_channels), buffer_size);
        prepare(0, nullptr);
    }
    return 0;
}

void t_jsoundfile::read_instrument(const juce::StringPairArray& values)
{
    for (size_t i = 0; i < std::size(instrument_fields); ++i) {
        int value = values[instrument_fields[i].key].getIntValue();
        m_instrument[i] = instrument_fields[i].is_byte ? int32_t(uint8_t(value)) : int32_t(int16_t(value));
    }
}

void t_jsoundfile::close()
{
    m_chain.reset();
    m_reader.reset();
    m_target.clear();
    m_awaits_end = false;
}

// One channel that is asked of several is their mean.
void t_jsoundfile::read_floats(float* samples, int32_t start, int32_t count, int32_t channels)
{
    if (!m_reader || !samples || count <= 0 || channels <= 0)
        return;
    bool mixes = channels == 1 && channel_count() > 1;
    juce::AudioSampleBuffer rows(mixes ? channel_count() : channels, count);
    if (!m_reader->read(rows, 0, start, count))
        return cpost("jsoundfile fail\n");
    for (int row = 1; mixes && row < rows.getNumChannels(); ++row)
        rows.addFrom(0, 0, rows, row, 0, count);
    float divisor = mixes ? float(rows.getNumChannels()) : 1;
    for (int32_t i = 0; i < count; ++i)
        for (int32_t channel = 0; channel < channels; ++channel)
            *samples++ = rows.getSample(channel, i) / divisor;
}

// The file is made in memory, so the old one stays until the new one is whole.
int32_t t_jsoundfile::write_floats(const float* samples, int32_t frames, int32_t channels, int32_t bits)
{
    auto format = format_for_writing(m_format);
    if (!format) {
        error("jsoundfile_writefloats: bogus format specified");
        return -1;
    }
    if (m_target.empty() || m_rate <= 0 || frames < 0 || (frames > 0 && !samples) || channels < 1 || channels > most_channels)
        return -1;
    juce::MemoryBlock bytes;
    auto stream = std::make_unique<juce::MemoryOutputStream>(bytes, false);
    int quality = m_format == file_type("OggS") ? format->getQualityOptions().size() - 3 : 0;
    std::unique_ptr<juce::AudioFormatWriter> writer(
        format->createWriterFor(stream.get(), m_rate, unsigned(channels), bits ? bits : 24, {}, quality));
    if (!writer)
        return -1;
    stream.release();      // the writer's now
    bool is_written = write_frames(*writer, samples, frames);
    writer.reset();
    return is_written && write_file(m_target, { bytes.begin(), bytes.getSize() }) == 0 ? 0 : -1;
}

// ---- playing -----------------------------------------------------------------------------------------------------------

void t_jsoundfile::start()
{
    if (!m_chain)
        return;
    m_chain->source.setNextReadPosition(0);
    m_chain->resampler.flushBuffers();
    m_chain->source.hasEnded = false;
    m_chain->source.isPlaying = true;
    m_awaits_end = true;
}

void t_jsoundfile::set_looping(int32_t loops)
{
    if (m_chain)
        m_chain->source.setLooping(loops);
}

// The resampler keeps a block of the file for each block that it plays, so the speed has a limit.
void t_jsoundfile::set_speed(const double* speed)
{
    constexpr double fastest = 256;
    if (!m_chain || !speed)
        return;
    m_chain->source.isForward = !(*speed < 0);
    m_chain->resampler.setResamplingRatio(std::isfinite(*speed) ? std::min(std::abs(*speed), fastest) : 0);
}

// Blocks of any size are played in pieces of the chain's buffer, so the size that is announced does not matter.
void t_jsoundfile::prepare(int32_t, const double* rate)
{
    if (rate)
        set_rate(*rate);
    if (m_chain)
        m_chain->resampler.prepareToPlay(m_chain->buffer.getNumSamples(), m_rate);
}

void t_jsoundfile::play(int32_t channels, int32_t count, double* const* outputs)
{
    int32_t played = m_chain ? std::clamp(channels, 0, m_chain->buffer.getNumChannels()) : 0;
    for (int32_t channel = played; channel < channels; ++channel)
        std::fill_n(outputs[channel], count, 0.0);
    if (!m_chain)
        return;
    auto& buffer = m_chain->buffer;
    for (int32_t done = 0, step; done < count; done += step) {
        step = std::min(count - done, buffer.getNumSamples());
        m_chain->resampler.getNextAudioBlock({ &buffer, 0, step });
        for (int32_t channel = 0; channel < played; ++channel)
            std::copy_n(buffer.getReadPointer(channel), step, outputs[channel] + done);
    }
    if (m_chain->source.hasEnded.exchange(false) && m_awaits_end.exchange(false) && m_callback)
        m_callback(m_callback_argument);
}

}

void jsoundfile_initclass()
{
    using X = t_jsoundfile;
    kiv::Class<X> c("jsoundfile", sym::nobox);
    c.raw<&X::open>("open")
        .raw<&X::close>("close")
        .raw<&X::read_floats>("readfloats")
        .raw<&X::write_floats>("writefloats")
        .raw<&X::set_rate>("sr")
        .raw<&X::file_rate>("getsr")
        .raw<&X::set_format>("format")
        .raw<&X::format>("getformat")
        .raw<&X::channel_count>("getchannelcount")
        .raw<&X::length>("getlength")
        .raw<&X::start>("start")
        .raw<&X::set_playing<false>>("stop")
        .raw<&X::set_playing<false>>("pause")
        .raw<&X::set_playing<true>>("resume")
        .raw<&X::set_looping>("loop")
        .raw<&X::set_speed>("speed")
        .raw<&X::prepare>("preparetoplay")
        .raw<&X::play>("playsamples")
        .raw<&X::set_callback>("setcallback");
    [&]<size_t... index>(std::index_sequence<index...>) {
        (c.raw<&X::instrument_field<index>>(instrument_fields[index].message), ...);
    }(std::make_index_sequence<std::size(instrument_fields)>());
}
