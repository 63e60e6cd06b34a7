// What the header of a sound file says: WAVE, AIFF and AIFC, and the format of NeXT and Sun.
#pragma once

#include <kiv/path.h>

typedef struct t_sndfile_info {
    int32_t sample_rate;
    int64_t data_length;      // in bytes, as all sizes here
    int32_t sample_size;
    uint32_t file_type;
    uint32_t compression;      // "NONE", "UNSN", "FL32", "FL64", "ULAW" or "ALAW"
    uint32_t reserved;
    char name[128];
    int32_t is_big_endian;
    int32_t channels;
    int64_t frames;
    t_handle instrument;      // two chunks of an AIFF file, or null; the caller frees them
    t_handle markers;
    int32_t frame_size;
    int64_t data_offset;
} t_sndfile_info;

KIV_BEGIN

// Type 0 is any. The second reads an open file, and leaves the name empty.
int32_t sndfile_info(const char* name, t_pathid path, uint32_t type, t_sndfile_info* info) noexcept;
int32_t sndfile_read(t_sysfile* f, uint32_t type, t_sndfile_info* info) noexcept;

KIV_END
