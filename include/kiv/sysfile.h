// Open files: on disk, inside a collective, or a block of memory, all behind the same calls. path_opensysfile and
// path_createsysfile open the first two. Results are 0, the system's error code, or -1.
#pragma once

#include <kiv/memory.h>

typedef struct t_sysfile t_sysfile;

// How a file in memory is opened.
enum {
    SYSFILE_KEEP = 0x4,      // closing does not free the memory
    SYSFILE_WRITE = 0x80,
    SYSFILE_GROW = 0x100,             // handles only; closing trims it to the file's size
    SYSFILE_FREE_HANDLE = 0x200,      // closing frees the handle
    SYSFILE_UNTOUCHED = 0x400         // closing neither trims nor frees
};

// How text is read and written. Without a kind of line break they stay as they are.
enum {
    SYSFILE_TEXT_CRLF = 0x1,
    SYSFILE_TEXT_CR = 0x2,
    SYSFILE_TEXT_LF = 0x8,
    SYSFILE_TEXT_KEEP_CHARSET = 0x100,      // reading: not made UTF-8
    SYSFILE_TEXT_TERMINATE = 0x200          // reading: a zero byte behind the text
};

enum { SYSFILE_FROM_START = 1, SYSFILE_FROM_END, SYSFILE_FROM_POSITION };

KIV_BEGIN

int32_t sysfile_openhandle(t_handle h, int32_t flags, t_sysfile** f) noexcept;
int32_t sysfile_openptrsize(void* data, uint32_t size, int32_t flags, t_sysfile** f) noexcept;
int32_t sysfile_close(t_sysfile* f) noexcept;

void sysfile_setobject(t_sysfile* f, void* owner) noexcept;      // hears "fclose"

// Makes a part of the file stand for the whole file from now on; it can then only be read.
int32_t sysfile_setwindow(t_sysfile* f, int64_t start, int64_t length) noexcept;

// `count` comes back as what was read or written. Past the end of a window reading answers -39.
int32_t sysfile_read(t_sysfile* f, uint32_t* count, void* data) noexcept;
int32_t sysfile_write(t_sysfile* f, uint32_t* count, const void* data) noexcept;

int32_t sysfile_getpos(t_sysfile* f, uint32_t* position) noexcept;      // -1 from 4 GiB on, as sysfile_geteof
int32_t sysfile_setpos(t_sysfile* f, int32_t mode, int32_t offset) noexcept;
int32_t sysfile_geteof(t_sysfile* f, uint32_t* size) noexcept;
int32_t sysfile_seteof(t_sysfile* f, uint32_t size) noexcept;
int32_t sysfile_getpos64(t_sysfile* f, int64_t* position) noexcept;
int32_t sysfile_setabspos64(t_sysfile* f, int64_t position) noexcept;
int32_t sysfile_geteof64(t_sysfile* f, int64_t* size) noexcept;
int32_t sysfile_seteof64(t_sysfile* f, int64_t size) noexcept;

// These functions read into new memory, which the caller frees.
int32_t sysfile_readtoptr(t_sysfile* f, char** data) noexcept;
int32_t sysfile_readtohandle(t_sysfile* f, t_handle* h) noexcept;

int32_t sysfile_readtextfile(t_sysfile* f, t_handle text, uint32_t most, int32_t flags) noexcept;      // 0: all of it
int32_t sysfile_writetextfile(t_sysfile* f, t_handle text, int32_t flags) noexcept;
int32_t sysfile_spoolcopy(t_sysfile* source, t_sysfile* destination, uint32_t count) noexcept;      // 0: up to the end

KIV_END
