// The record behind an open file, for whoever opens one. A file that takes the place of another is written beside it:
// until it is closed, and unless all of it was written, the old one stays as it is.
#pragma once

#include <kiv/sysfile.h>

#include <string>
#include <string_view>

struct t_sysfile {
    int descriptor = -1;      // -1: a file in memory
    int32_t flags = 0;
    int64_t start = 0;              // of the window
    int64_t length = 0;             // of the window, or of the file in memory
    int64_t position = 0;           // in memory
    t_handle handle = nullptr;      // a file in memory has either a handle or `bytes`
    char* bytes = nullptr;
    int64_t byte_count = 0;
    t_object* owner = nullptr;

    std::string temporary_name;      // empty for a file that is written in its place
    std::string final_name;
    bool has_failed = false;      // a write has failed
};

// Permission 1 reads, 2 writes, 3 does both. The file must exist.
int32_t sysfile_open(const std::string& name, int32_t permission, t_sysfile** f);

// A new file, or one that will replace the old one when it is closed. Can be read, too.
int32_t sysfile_create(const std::string& name, t_sysfile** f);

// Reads a whole file at once. A larger one is refused (EFBIG), and so is one of many megabytes that begins with kilobytes of zeros (EILSEQ):
// no format does, and an archive of a few bytes can make it as large as a disk. A raw sound may begin with silence.
int32_t read_whole(t_sysfile* f, std::string& bytes, int64_t largest = UINT32_MAX);
int32_t read_file(const std::string& name, std::string& bytes);
int32_t write_file(const std::string& name, std::string_view bytes);
