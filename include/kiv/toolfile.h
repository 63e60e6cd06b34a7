// Files read and written a byte at a time through a small buffer, and blocks of memory read the same way. Free a toolfile with
// freeobject, which writes what is left.
#pragma once

#include <kiv/memory.h>

typedef struct t_toolfile t_toolfile;

KIV_BEGIN

// With a type, such as 'TEXT', the file is made anew and written; with 0 it is read. Null when that can't be.
t_toolfile* toolfile_new(const char* name, int16_t path, uint32_t type) noexcept;
t_toolfile* toolfile_newfromhandle(t_handle h, int32_t length) noexcept;      // reads; the memory stays the caller's

int32_t toolfile_getc(t_toolfile* x) noexcept;      // -1 at the end
int32_t toolfile_fread(t_toolfile* x, void* data, int32_t count) noexcept;
int32_t toolfile_readshortsbe(t_toolfile* x, int16_t* a, int16_t* b, int16_t* c) noexcept;      // how many there were
int32_t toolfile_readlongbe(t_toolfile* x, int32_t* value) noexcept;

int32_t toolfile_putbyte(t_toolfile* x, int32_t byte) noexcept;                        // 0, or -1 when writing fails
int32_t toolfile_fwrite(t_toolfile* x, const void* data, int32_t count) noexcept;      // how many were taken

void toolfile_seek(int32_t position, t_toolfile* x) noexcept;

// Takes the rest of the file into memory of its own, which toolfile_freehandle gives back.
void toolfile_readall(t_toolfile* x) noexcept;
void toolfile_freehandle(t_toolfile* x) noexcept;

KIV_END
