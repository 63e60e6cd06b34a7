#include "files/io/toolfile.h"

#include <kiv/box.h>
#include <kiv/path.h>
#include <kiv/sysfile.h>

#include <algorithm>
#include <cstring>
#include <utility>

struct t_toolfile : t_object {
    void closed();

    size_t left() const { return size_t(end - position); }
    bool refill();
    bool write_out();

    t_sysfile* file;      // null when memory is read
    bool is_writing;
    bool is_at_end;
    bool has_failed;      // a read or a write has failed
    t_handle memory;
    int32_t lock_before;      // the lock state that the handle had
    char* position;           // in the buffer or the memory: the next byte, and behind the last
    char* end;
    char buffer[512];
};

static t_toolfile* toolfile_on(t_sysfile* file, bool is_writing)
{
    auto* x = kiv::make<t_toolfile>();
    if (!x) {
        sysfile_close(file);
        return nullptr;
    }
    x->file = file;
    x->is_writing = is_writing;
    x->position = x->buffer;
    x->end = x->buffer + (is_writing ? sizeof x->buffer : 0);
    return x;
}

t_toolfile* toolfile_new(const char* name, int16_t path, uint32_t type) noexcept
{
    t_sysfile* file = nullptr;
    int32_t result = type ? path_createsysfile(name, path, type, &file) : path_opensysfile(name, path, &file, 1);
    if (result != 0 || !file)
        return nullptr;
    if (type)
        sysfile_seteof(file, 0);
    return toolfile_on(file, type != 0);
}

static void read_memory(t_toolfile* x, t_handle h, size_t length)
{
    x->memory = h;
    x->lock_before = sysmem_lockhandle(h, 1);
    x->position = h->data;
    x->end = h->data + std::min(length, sysmem_handlesize(h));
}

t_toolfile* toolfile_newfromhandle(t_handle h, int32_t length) noexcept
{
    auto* x = h ? kiv::make<t_toolfile>() : nullptr;
    if (x)
        read_memory(x, h, size_t(std::max(length, 0)));
    return x;
}

void t_toolfile::closed()
{
    toolfile_close(this);
    if (memory)
        sysmem_lockhandle(memory, lock_before);
}

int32_t toolfile_close(t_toolfile* x)
{
    if (x->file && x->is_writing)
        x->write_out();
    if (x->file && sysfile_close(std::exchange(x->file, nullptr)) != 0)
        x->has_failed = true;
    return x->has_failed ? -1 : 0;
}

// ---- reading ---------------------------------------------------------------------------------------------------------------

bool t_toolfile::refill()
{
    if (is_writing)
        return false;
    uint32_t count = 0;
    if (file && !is_at_end && !has_failed) {
        count = sizeof buffer;
        has_failed = sysfile_read(file, &count, buffer) != 0;
        position = buffer;
        end = buffer + count;
    }
    is_at_end = count == 0;
    return count > 0;
}

int32_t toolfile_fread(t_toolfile* x, void* data, int32_t count) noexcept
{
    int32_t done = 0;
    while (!x->is_writing && done < count && (x->left() > 0 || x->refill())) {
        auto length = std::min(x->left(), size_t(count - done));
        std::memcpy(static_cast<char*>(data) + done, x->position, length);
        x->position += length;
        done += int32_t(length);
    }
    return done;
}

int32_t toolfile_getc(t_toolfile* x) noexcept
{
    uint8_t byte;
    return toolfile_fread(x, &byte, 1) == 1 ? byte : -1;
}

int32_t toolfile_readshortsbe(t_toolfile* x, int16_t* a, int16_t* b, int16_t* c) noexcept
{
    uint8_t bytes[6];
    int32_t count = toolfile_fread(x, bytes, 6) / 2;
    int16_t* values[] { a, b, c };
    for (int32_t i = 0; i < count; ++i)
        *values[i] = int16_t(bytes[2 * i] << 8 | bytes[2 * i + 1]);
    return count;
}

int32_t toolfile_readlongbe(t_toolfile* x, int32_t* value) noexcept
{
    uint8_t bytes[4];
    if (toolfile_fread(x, bytes, 4) < 4)
        return 0;
    *value = int32_t(uint32_t(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3]);
    return 1;
}

// ---- writing ---------------------------------------------------------------------------------------------------------------

bool t_toolfile::write_out()
{
    size_t size = size_t(position - buffer);
    uint32_t count = uint32_t(size);
    if (size == 0 || !file)
        return size == 0;
    bool is_written = sysfile_write(file, &count, buffer) == 0 && count == size;
    count = uint32_t(std::min<size_t>(count, size));
    if (!is_written) {      // the rest stays for another try
        has_failed = true;
        std::memmove(buffer, buffer + count, size - count);
    }
    position = buffer + (is_written ? 0 : size - count);
    return is_written;
}

int32_t toolfile_fwrite(t_toolfile* x, const void* data, int32_t count) noexcept
{
    int32_t done = 0;
    while (done < count) {
        if (!x->is_writing || (x->left() == 0 && !x->write_out()))
            return done;
        auto length = std::min(x->left(), size_t(count - done));
        std::memcpy(x->position, static_cast<const char*>(data) + done, length);
        x->position += length;
        done += int32_t(length);
    }
    return count;
}

int32_t toolfile_putbyte(t_toolfile* x, int32_t byte) noexcept
{
    uint8_t value = uint8_t(byte);
    return toolfile_fwrite(x, &value, 1) == 1 ? 0 : -1;
}

// ---- moving about ------------------------------------------------------------------------------------------------------------

void toolfile_seek(int32_t position, t_toolfile* x) noexcept
{
    position = std::max(position, 0);
    if (x->memory) {
        x->position = x->memory->data + std::min(size_t(position), size_t(x->end - x->memory->data));
    } else {
        if (x->is_writing)
            x->write_out();
        else
            x->position = x->end = x->buffer;
        sysfile_setpos(x->file, SYSFILE_FROM_START, position);
    }
    x->is_at_end = false;
    x->has_failed = x->has_failed && x->is_writing;
}

void toolfile_readall(t_toolfile* x) noexcept
{
    uint32_t position = 0, size = 0;
    if (x->is_writing || !x->file || sysfile_getpos(x->file, &position) != 0 || sysfile_geteof(x->file, &size) != 0)
        return;
    size_t rest = x->left() + (size > position ? size - position : 0);
    auto* h = sysmem_newhandle(rest);
    if (!h)
        return;
    int32_t length = toolfile_fread(x, h->data, int32_t(std::min<size_t>(rest, INT32_MAX)));
    sysfile_close(std::exchange(x->file, nullptr));
    read_memory(x, h, size_t(length));
    x->is_at_end = false;
}

void toolfile_freehandle(t_toolfile* x) noexcept
{
    x->position = x->end = x->buffer;
    if (x->memory)
        sysmem_freehandle(std::exchange(x->memory, nullptr));
}

void toolfile_initclass() { kiv::Class<t_toolfile>("toolfile"); }
