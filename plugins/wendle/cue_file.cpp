#include "cue_file.h"

#include <kiv/post.h>

#include <algorithm>
#include <span>

#include "samples.h"

namespace {

using kiv::file_type;
using Bytes = std::span<const uint8_t>;

constexpr int32_t reading = 1;      // a permission
constexpr int32_t end_of_file = -39;

constexpr struct {
    uint32_t type, opened_as;
    const char* complaint;
} kinds[] = {
    { file_type("WAVE"), file_type("WAVE"), "can't open wave file" },
    { file_type(".WAV"), file_type("WAVE"), "can't open wave file" },
    { file_type("AIFF"), file_type("AIFF"), "can't open aiff file" },
    { file_type("AIFC"), file_type("AIFF"), "can't open aiff file" },
    { file_type("NxTS"), file_type("ULAW"), "can't open NeXT/Sun file" },
    { file_type("ULAW"), file_type("ULAW"), "can't open NeXT/Sun file" },
    { file_type("Sd2f"), file_type("Sd2f"), "can't open sd2 file" },
};

Bytes bytes_of(t_handle h) { return h ? Bytes(reinterpret_cast<uint8_t*>(h->data), sysmem_handlesize(h)) : Bytes(); }

// A number with its highest byte first; 0 when the chunk ends before it does.
uint32_t number_at(Bytes chunk, size_t place, size_t size)
{
    uint32_t number = 0;
    for (size_t i = 0; i < size && place + size <= chunk.size(); ++i)
        number = number << 8 | chunk[place + i];
    return number;
}

// Behind their count, each marker is an id, a position, and a name behind its length, padded to an even size.
int64_t marker_position(Bytes markers, uint32_t id)
{
    size_t place = 2;
    for (uint32_t left = number_at(markers, 0, 2); left > 0 && place + 6 <= markers.size(); --left) {
        if (number_at(markers, place, 2) == id)
            return number_at(markers, place + 2, 4);
        place += 6 + ((number_at(markers, place + 6, 1) + 2) & ~1u);
    }
    return 0;
}

void read_sustain_loop(t_cuefile& file, const t_sndfile_info& info)
{
    constexpr size_t begin_id_place = 10, end_id_place = 12;
    auto instrument = bytes_of(info.instrument), markers = bytes_of(info.markers);
    if (uint32_t begin_id = number_at(instrument, begin_id_place, 2)) {
        file.loop_start = marker_position(markers, begin_id);
        file.loop_end = marker_position(markers, number_at(instrument, end_id_place, 2));
    }
}

// Type 0 is a raw file.
t_cuefile* open_record(t_symbol* name, t_pathid path, uint32_t type)
{
    t_sndfile_info info;
    if (int32_t result = type ? sndfile_info(name->name, path, type, &info) : read_raw_info(name->name, path, info)) {
        error("error opening %s, err %d", name->name, result);
        return nullptr;
    }
    auto* file = new t_cuefile { .name = name,
        .path = path,
        .format = format_in(info),
        .data_end = info.data_offset + info.data_length,
        .sample_rate = double(info.sample_rate),
        .users = 1,
        .is_raw = type == 0 };
    count_frames(*file);
    read_sustain_loop(*file, info);
    sysmem_freehandle(info.instrument);
    sysmem_freehandle(info.markers);
    if (asyncfile_create(name->name, path, reading, 0, &file->reader, 0) == 0)
        return file;
    release_cue_file(file);
    return nullptr;
}

}

t_cuefile* open_cue_file(t_object* owner, t_symbol* name, t_pathid path, uint32_t type)
{
    auto* kind = std::ranges::find_if(kinds, [=](auto& row) { return row.type == type; });
    if (kind == std::end(kinds)) {
        object_error(owner, "unrecognized file type %s", name->name);
        return nullptr;
    }
    auto* file = open_record(name, path, kind->opened_as);
    if (!file)
        object_error(owner, "%s %s", kind->complaint, name->name);
    return file;
}

t_cuefile* open_raw_cue_file(t_object* owner, t_symbol* name, t_pathid path)
{
    auto* file = open_record(name, path, 0);
    if (!file)
        object_error(owner, "can't open raw file %s", name->name);
    return file;
}

void release_cue_file(t_cuefile* file)
{
    if (--file->users > 0)
        return;
    asyncfile_close(file->reader);
    delete file;
}

int32_t read_raw_info(const char* name, t_pathid path, t_sndfile_info& info)
{
    info = {
        .sample_rate = 44100, .sample_size = 2, .file_type = file_type("DATA"), .compression = file_type("NONE"), .channels = 2
    };
    t_sysfile* f;
    if (int32_t result = path_opensysfile(name, path, &f, reading); result != 0)
        return result;
    int32_t result = sysfile_geteof64(f, &info.data_length);
    sysfile_close(f);
    return result;
}

t_sampleformat format_in(const t_sndfile_info& info)
{
    return { info.channels, info.sample_size, info.compression, info.is_big_endian, info.data_offset, info.frames };
}

void count_frames(t_cuefile& file) { file.format.frames = (file.data_end - file.format.data_start) / frame_size(file.format); }

t_asyncfile_params request_for(t_cuefile& file, const t_sampleformat& format, const t_cuepart& part)
{
    return { .file = file.reader,
        .count = part.count * frame_size(format),
        .buffer = part.bytes,
        .position = format.data_start + part.first * frame_size(format) };
}

int32_t result_of(const t_asyncfile_params& request, int64_t wanted_bytes)
{
    return request.result == 0 && request.transferred < wanted_bytes ? end_of_file : request.result;
}
