#include <kiv/soundfile.h>

#include <algorithm>
#include <cmath>
#include <span>
#include <string>

#include "files/io/bytes.h"
#include "files/paths/names.h"

namespace {

using kiv::file_type;

constexpr uint32_t largest_chunk = 1 << 20;      // the limit for chunks that are read whole

// A file of chunks {four characters, length, bytes, perhaps one to make it even}.
class Chunks {
public:
    Chunks(t_sysfile* f, bool is_big_endian)
        : m_file(f)
        , m_is_big_endian(is_big_endian)
    {
        sysfile_geteof64(f, &m_end);
    }

    bool next()
    {
        auto head = read(m_next, 8);
        if (head.size() < 8)
            return false;
        ByteReader reader(head);
        type = reader.big32();
        length = m_is_big_endian ? reader.big32() : reader.little32();
        begin = m_next + 8;
        m_next = begin + length + length % 2;
        length = std::min(length, m_end - begin);      // a recording that was cut off
        return true;
    }

    std::string bytes(int64_t most = largest_chunk) const { return read(begin, uint32_t(std::min(length, most))); }

    uint32_t type = 0;
    int64_t begin = 0, length = 0;

private:
    std::string read(int64_t position, uint32_t count) const
    {
        std::string bytes(count, 0);
        if (position >= m_end || sysfile_setabspos64(m_file, position) != 0 || sysfile_read(m_file, &count, bytes.data()) != 0)
            count = 0;
        bytes.resize(count);
        return bytes;
    }

    t_sysfile* m_file;
    bool m_is_big_endian;
    int64_t m_next = 12;      // behind the file's own head
    int64_t m_end = 0;
};

struct Coding {
    uint32_t code;
    uint32_t compression;
    int32_t sample_size;      // 0: as the header says
};

const Coding* find_coding(std::span<const Coding> codings, uint32_t code)
{
    auto found = std::find_if(codings.begin(), codings.end(), [=](auto& c) { return c.code == code; });
    return found == codings.end() ? nullptr : &*found;
}

void take_coding(t_sndfile_info& info, const Coding& coding, int32_t bits)
{
    info.compression = coding.compression;
    info.sample_size = coding.sample_size ? coding.sample_size : (bits + 7) / 8;
}

bool read_wave(t_sysfile* f, t_sndfile_info& info)
{
    static constexpr Coding codings[] = {
        { 1, file_type("NONE"), 0 },
        { 3, file_type("FL32"), 0 },
        { 6, file_type("ALAW"), 1 },
        { 7, file_type("ULAW"), 1 },
    };
    constexpr uint16_t extended = 0xfffe;
    bool has_format = false, has_data = false;
    for (Chunks chunks(f, false); !(has_format && has_data) && chunks.next();) {
        if (chunks.type == file_type("fmt ")) {
            auto bytes = chunks.bytes();
            ByteReader reader(bytes);
            uint16_t code = reader.little16();
            info.channels = reader.little16();
            info.sample_rate = int32_t(reader.little32());
            reader.pass(6);
            uint16_t bits = reader.little16();
            if (code == extended) {
                reader.pass(8);
                code = reader.little16();
            }
            auto* coding = find_coding(codings, code);
            if (!coding || !reader.is_good())
                return false;
            take_coding(info, *coding, bits);
            if (code == 1 && info.sample_size == 1)
                info.compression = file_type("UNSN");
            if (code == 3 && info.sample_size == 8)
                info.compression = file_type("FL64");
            has_format = true;
        } else if (chunks.type == file_type("data")) {
            info.data_offset = chunks.begin;
            info.data_length = chunks.length;
            has_data = true;
        }
    }
    info.file_type = file_type("WAVE");
    return has_format && has_data;
}

// Reads an 80-bit float, the form in which AIFF files give their sample rate.
double read_extended(ByteReader& reader)
{
    uint16_t exponent = reader.big16();
    uint64_t fraction = reader.big64();
    return std::ldexp(double(fraction), (exponent & 0x7fff) - 16383 - 63);
}

t_handle handle_of(const std::string& bytes)
{
    t_handle h = sysmem_newhandle(bytes.size());
    bytes.copy(h->data, bytes.size());
    return h;
}

bool read_aiff(t_sysfile* f, t_sndfile_info& info, bool has_codings)
{
    static constexpr Coding codings[] = {
        { file_type("NONE"), file_type("NONE"), 0 },
        { file_type("twos"), file_type("NONE"), 0 },
        { file_type("sowt"), file_type("NONE"), 0 },
        { file_type("raw "), file_type("UNSN"), 1 },
        { file_type("fl32"), file_type("FL32"), 4 },
        { file_type("FL32"), file_type("FL32"), 4 },
        { file_type("fl64"), file_type("FL64"), 8 },
        { file_type("FL64"), file_type("FL64"), 8 },
        { file_type("ulaw"), file_type("ULAW"), 1 },
        { file_type("ULAW"), file_type("ULAW"), 1 },
        { file_type("alaw"), file_type("ALAW"), 1 },
        { file_type("ALAW"), file_type("ALAW"), 1 },
    };
    bool has_format = false, has_data = false;
    info.is_big_endian = 1;
    info.file_type = has_codings ? file_type("AIFC") : file_type("AIFF");
    for (Chunks chunks(f, true); chunks.next();) {
        auto bytes = chunks.bytes(chunks.type == file_type("SSND") ? 8 : largest_chunk);
        if (chunks.type == file_type("COMM")) {
            ByteReader reader(bytes);
            info.channels = reader.big16();
            reader.pass(4);
            uint16_t bits = reader.big16();
            double rate = read_extended(reader);
            uint32_t code = has_codings ? reader.big32() : file_type("NONE");
            auto* coding = find_coding(codings, code);
            if (!coding || !reader.is_good() || !(rate >= 1 && rate <= INT32_MAX))
                return false;
            info.sample_rate = int32_t(rate);
            info.is_big_endian = code != file_type("sowt");
            take_coding(info, *coding, bits);
            has_format = true;
        } else if (chunks.type == file_type("SSND") && chunks.length >= 8) {
            int64_t offset = std::min<int64_t>(ByteReader(bytes).big32(), chunks.length - 8);
            info.data_offset = chunks.begin + 8 + offset;
            info.data_length = chunks.length - 8 - offset;
            has_data = true;
        } else if (chunks.type == file_type("INST") && !info.instrument) {
            info.instrument = handle_of(bytes);
        } else if (chunks.type == file_type("MARK") && !info.markers) {
            info.markers = handle_of(bytes);
        }
    }
    return has_format && has_data;
}

bool read_next(t_sysfile* f, t_sndfile_info& info)
{
    static constexpr Coding codings[] = {
        { 1, file_type("ULAW"), 1 },
        { 2, file_type("NONE"), 1 },
        { 3, file_type("NONE"), 2 },
        { 4, file_type("NONE"), 3 },
        { 5, file_type("NONE"), 4 },
        { 6, file_type("FL32"), 4 },
        { 7, file_type("FL64"), 8 },
        { 27, file_type("ALAW"), 1 },
    };
    constexpr uint32_t unknown_length = 0xffffffff;
    char head[24];
    uint32_t count = sizeof head;
    int64_t end = 0;
    if (sysfile_setabspos64(f, 0) != 0 || sysfile_read(f, &count, head) != 0 || sysfile_geteof64(f, &end) != 0)
        return false;
    ByteReader reader({ head, count });
    reader.pass(4);
    info.data_offset = reader.big32();
    uint32_t length = reader.big32();
    auto* coding = find_coding(codings, reader.big32());
    info.sample_rate = int32_t(reader.big32());
    info.channels = int32_t(reader.big32());
    if (!coding || !reader.is_good() || info.data_offset < int64_t(sizeof head) || info.data_offset > end)
        return false;
    take_coding(info, *coding, 0);
    int64_t left = end - info.data_offset;
    info.data_length = length == unknown_length ? left : std::min<int64_t>(length, left);
    info.is_big_endian = 1;
    info.file_type = file_type("ULAW");
    return true;
}

bool read_header(t_sysfile* f, uint32_t wanted, t_sndfile_info& info)
{
    auto is_wanted = [=](std::initializer_list<uint32_t> types) {
        return wanted == 0 || std::find(types.begin(), types.end(), wanted) != types.end();
    };
    char head[12];
    uint32_t count = sizeof head;
    if (sysfile_read(f, &count, head) != 0)
        return false;
    ByteReader reader({ head, count });
    uint32_t container = reader.big32();
    reader.pass(4);
    uint32_t form = reader.big32();
    if (container == file_type("RIFF") && form == file_type("WAVE") && is_wanted({ file_type("WAVE"), file_type(".WAV") }))
        return read_wave(f, info);
    if (container == file_type("FORM") && (form == file_type("AIFF") || form == file_type("AIFC"))
        && is_wanted({ file_type("AIFF"), file_type("AIFC") }))
        return read_aiff(f, info, form == file_type("AIFC"));
    return container == file_type(".snd") && is_wanted({ file_type("NxTS"), file_type("ULAW") }) && read_next(f, info);
}

}

int32_t sndfile_read(t_sysfile* f, uint32_t type, t_sndfile_info* info) noexcept
{
    constexpr int32_t most_channels = 4096;
    *info = {};
    bool is_read = read_header(f, type, *info);
    bool is_sound = is_read && info->sample_rate > 0 && info->channels > 0 && info->channels <= most_channels
        && info->sample_size > 0 && info->sample_size <= 8;
    if (!is_sound) {
        sysmem_freehandle(info->instrument);
        sysmem_freehandle(info->markers);
        *info = {};
        return -1;
    }
    info->frame_size = info->sample_size * info->channels;
    info->frames = info->data_length / info->frame_size;
    return 0;
}

int32_t sndfile_info(const char* name, t_pathid path, uint32_t type, t_sndfile_info* info) noexcept
{
    *info = {};
    t_sysfile* f;
    if (int32_t result = path_opensysfile(name, path, &f, 1); result != 0)
        return result;
    int32_t result = sndfile_read(f, type, info);
    sysfile_close(f);
    if (result == 0)
        put_name(info->name, name, sizeof info->name);
    return result;
}
