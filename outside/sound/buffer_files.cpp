#include "buffer_files.h"

#include <kiv/fileformat.h>
#include <kiv/object.h>
#include <kiv/util.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <memory>
#include <string>

#include "wendle/cue_file.h"
#include "wendle/samples.h"

namespace {

using kiv::file_type;

using Decoder = std::unique_ptr<void, decltype(&object_free)>;
using File = std::unique_ptr<t_sysfile, decltype(&sysfile_close)>;

constexpr int32_t block_size = 1 << 16;      // in samples

Decoder new_decoder() { return { object_new(sym::nobox, gensym("jsoundfile")), object_free }; }

std::string ending_of(const char* name)
{
    char ending[2048];
    fileformat_suffix(name, ending);
    str_tolower(ending);
    return ending;
}

// ---- reading -----------------------------------------------------------------------------------------------------------

// What the player reads, with the player's own conversion.
std::optional<Sound> read_plain(const char* name, t_pathid path, const t_sndfile_info& info)
{
    Sound sound { .channels = info.channels, .rate = double(info.sample_rate) };
    bool is_aiff = info.file_type == file_type("AIFC"), is_next = info.file_type == file_type("ULAW");
    sound.file_type = is_aiff ? file_type("AIFF") : is_next ? file_type("NxTS") : info.file_type;
    t_sysfile* opened;
    if (!sound.resize(info.data_length / (info.sample_size * info.channels)) || path_opensysfile(name, path, &opened, 1) != 0)
        return {};
    File file(opened, sysfile_close);
    if (sysfile_setabspos64(opened, info.data_offset) != 0)
        return {};
    auto convert = converter_for(format_in(info));
    std::vector<uint8_t> bytes(std::min<size_t>(sound.samples.size(), block_size) * size_t(info.sample_size));
    for (size_t done = 0; done < sound.samples.size(); done += block_size) {
        auto count = int32_t(std::min<size_t>(sound.samples.size() - done, block_size));
        auto wanted = uint32_t(count * info.sample_size), got = wanted;
        if (sysfile_read(opened, &got, bytes.data()) != 0 || got != wanted)
            return {};
        float* out = &sound.samples[done];
        convert({ bytes.data(), 0, 1, count }, 1, 1, &out, 0);
    }
    return sound;
}

// A header may promise more than any file of that size holds: even silence takes a byte for every few thousand frames.
bool can_hold(const char* name, t_pathid path, int64_t frames)
{
    constexpr int64_t most_frames_in_byte = 8192;
    int32_t size = 0;
    return path_getfilesize(name, path, &size) != 0 || size < 0 || frames <= size * most_frames_in_byte;
}

// FLAC and Ogg Vorbis, by what is in the file.
std::optional<Sound> read_packed(const char* name, t_pathid path)
{
    char full_name[2048];
    bool is_on_disk = path < 0 && path_toabsolutesystempath(path, name, full_name) == 0;
    auto decoder = new_decoder();
    auto ask = [&](const char* message, auto... args) { return object_method(decoder.get(), gensym(message), args...); };
    if (!decoder || int32_t(ask("open", is_on_disk ? 0 : path, is_on_disk ? full_name : name, 0, 0)) != 0)
        return {};
    Sound sound { {}, int32_t(ask("getchannelcount")), double(ask("getsr")), uint32_t(ask("getformat")) };
    if (sound.file_type == file_type("DATA") || sound.rate <= 0 || !can_hold(name, path, ask("getlength"))
        || !sound.reserve(ask("getlength")))
        return {};
    // A damaged file holds fewer frames than it claims, which shows while they are read.
    for (int32_t done = 0, left; (left = int32_t(ask("getlength")) - done) > 0; done = sound.frames()) {
        int32_t count = std::min(std::max(block_size / sound.channels, 1), left);
        sound.samples.resize(size_t(done + count) * size_t(sound.channels));
        ask("readfloats", &sound.samples[size_t(done) * size_t(sound.channels)], done, count, sound.channels);
    }
    sound.samples.resize(size_t(ask("getlength")) * size_t(sound.channels));
    return sound;
}

// ---- writing -----------------------------------------------------------------------------------------------------------

bool write_bytes(const std::string& bytes, const char* name, t_pathid path)
{
    t_sysfile* file;
    int32_t old_size;
    bool is_new = path_getfilesize(name, path, &old_size) != 0;
    if (bytes.size() > UINT32_MAX || path_createsysfile(name, path, 0, &file) != 0)
        return false;
    auto count = uint32_t(bytes.size());
    int32_t result = sysfile_write(file, &count, bytes.data());
    bool is_written = sysfile_close(file) == 0 && result == 0;
    if (!is_written && is_new)      // an old file has stayed as it was
        path_deletefile(name, path);
    return is_written;
}

std::string as_next_file(const Sound& sound)
{
    constexpr uint32_t header_size = 28, float_coding = 6;
    std::string bytes;
    auto append = [&](uint32_t word) { bytes.append({ char(word >> 24), char(word >> 16), char(word >> 8), char(word) }); };
    for (uint32_t word : { file_type(".snd"), header_size, uint32_t(sound.samples.size() * 4), float_coding, uint32_t(sound.rate),
             uint32_t(sound.channels), 0u })
        append(word);
    for (float sample : sound.samples)
        append(std::bit_cast<uint32_t>(sample));
    return bytes;
}

// As it is read: 16 bits, the lowest byte first.
std::string as_raw_file(const Sound& sound)
{
    std::string bytes;
    for (float sample : sound.samples) {
        auto word = std::isnan(sample) ? 0 : int32_t(std::clamp(sample * 32768, -32768.0f, 32767.0f));
        bytes.append({ char(word), char(word >> 8) });
    }
    return bytes;
}

bool encode(const Sound& sound, const char* name, t_pathid path, uint32_t format, int32_t bits)
{
    auto encoder = new_decoder();
    auto ask = [&](const char* message, auto... args) { return object_method(encoder.get(), gensym(message), args...); };
    if (!encoder)
        return false;
    ask("open", path, name, 0, 0);      // fails for a new file, and names it all the same
    ask("format", format);
    ask("sr", sound.rate);
    return int32_t(ask("writefloats", sound.samples.data(), sound.frames(), sound.channels, bits)) == 0;
}

}

bool Sound::reserve(int64_t count)
{
    if (count > INT32_MAX / channels)
        return false;
    try {
        samples.reserve(size_t(count * channels));
    } catch (const std::bad_alloc&) {
        return false;
    }
    return true;
}

bool Sound::resize(int64_t count)
{
    if (!reserve(count))
        return false;
    samples.assign(size_t(count * channels), 0.0f);
    return true;
}

std::optional<Sound> read_sound(const char* name, t_pathid path)
{
    t_sndfile_info info;
    if (ending_of(name) == ".raw")
        return read_raw_info(name, path, info) == 0 ? read_plain(name, path, info) : std::nullopt;
    if (sndfile_info(name, path, 0, &info) != 0)
        return read_packed(name, path);
    sysmem_freehandle(info.instrument);
    sysmem_freehandle(info.markers);
    return read_plain(name, path, info);
}

bool write_sound(const Sound& sound, const char* name, t_pathid path)
{
    static constexpr struct {
        const char* ending;
        uint32_t format;
        int32_t bits;
    } encodings[] = {
        { "", file_type("WAVE"), 32 },
        { ".wav", file_type("WAVE"), 32 },
        { ".wave", file_type("WAVE"), 32 },
        { ".aif", file_type("AIFF"), 24 },
        { ".aiff", file_type("AIFF"), 24 },
        { ".aifc", file_type("AIFF"), 24 },
        { ".flac", file_type("FLAC"), 24 },
        { ".ogg", file_type("OggS"), 32 },
    };
    auto ending = ending_of(name);
    for (auto& encoding : encodings)
        if (ending == encoding.ending)
            return encode(sound, name, path, encoding.format, encoding.bits);
    if (ending == ".snd" || ending == ".au")
        return write_bytes(as_next_file(sound), name, path);
    return ending == ".raw" && write_bytes(as_raw_file(sound), name, path);
}
