#include "system/os/sysfile.h"

#include <kiv/object.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/text/charset.h"

namespace {

enum {
    WINDOWED = 0x1,
    OVER_HANDLE = 0x20,
    OVER_POINTER = 0x40,
    GIVEN_FLAGS = SYSFILE_KEEP | SYSFILE_WRITE | SYSFILE_GROW | SYSFILE_FREE_HANDLE | SYSFILE_UNTOUCHED
};

constexpr int32_t end_of_file = -39;
constexpr uint32_t chunk_size = 4096;

bool is_in_memory(const t_sysfile* f) { return f->flags & (OVER_HANDLE | OVER_POINTER); }
bool is_windowed(const t_sysfile* f) { return f->flags & WINDOWED; }

int32_t last_error() { return errno ? errno : -1; }

// The bytes of a file in memory, from its window's start on, as positions and the length are counted.
char* memory_of(t_sysfile* f) { return (f->handle ? f->handle->data : f->bytes) + f->start; }
int64_t capacity_of(const t_sysfile* f) { return (f->handle ? int64_t(sysmem_handlesize(f->handle)) : f->byte_count) - f->start; }

int64_t disk_position(const t_sysfile* f) { return lseek(f->descriptor, 0, SEEK_CUR); }

int32_t read_disk(t_sysfile* f, uint32_t* count, char* data)
{
    uint32_t wanted = std::exchange(*count, 0);
    while (*count < wanted) {
        auto got = read(f->descriptor, data + *count, wanted - *count);
        if (got < 0 && errno == EINTR)
            continue;
        if (got < 0)
            return last_error();
        if (got == 0)
            break;
        *count += uint32_t(got);
    }
    return 0;
}

int32_t write_disk(t_sysfile* f, uint32_t* count, const char* data)
{
    uint32_t wanted = std::exchange(*count, 0);
    while (*count < wanted) {
        auto put = write(f->descriptor, data + *count, wanted - *count);
        if (put < 0 && errno == EINTR)
            continue;
        if (put <= 0) {
            f->has_failed = true;
            return put < 0 ? last_error() : -1;
        }
        *count += uint32_t(put);
    }
    return 0;
}

bool grow(t_sysfile* f, int64_t size)
{
    if (size <= capacity_of(f))
        return true;
    return f->handle && sysmem_resizehandle(f->handle, size_t(f->start + size) * 2) == 0;
}

int32_t write_memory(t_sysfile* f, uint32_t* count, const char* data)
{
    uint32_t wanted = std::exchange(*count, 0);
    if (!(f->flags & SYSFILE_WRITE))
        return -1;
    if (f->position + wanted > f->length && f->flags & SYSFILE_GROW) {
        if (!grow(f, f->position + wanted))
            return -1;
        f->length = f->position + wanted;
    }
    *count = uint32_t(std::min<int64_t>(wanted, f->length - f->position));
    if (*count)
        std::memcpy(memory_of(f) + f->position, data, *count);
    f->position += *count;
    return 0;
}

int64_t position_in_window(int64_t length, int64_t position, int32_t mode, int64_t offset)
{
    if (mode == SYSFILE_FROM_END)
        return std::max<int64_t>(length + std::min<int64_t>(offset, 0), 0);
    if (mode == SYSFILE_FROM_POSITION)
        return position >= length ? position : std::clamp<int64_t>(position + offset, 0, length);
    return std::clamp<int64_t>(offset, 0, length);
}

int32_t set_position(t_sysfile* f, int32_t mode, int64_t offset)
{
    if (mode == 0)
        return 0;
    if (is_in_memory(f)) {
        f->position = position_in_window(f->length, f->position, mode, offset);
        return 0;
    }
    int from = SEEK_SET;
    if (is_windowed(f)) {
        int64_t position = disk_position(f) - f->start;
        offset = f->start + position_in_window(f->length, position, mode, offset);
    } else if (mode == SYSFILE_FROM_END || mode == SYSFILE_FROM_POSITION) {
        from = mode == SYSFILE_FROM_END ? SEEK_END : SEEK_CUR;
    }
    return lseek(f->descriptor, offset, from) < 0 ? last_error() : 0;
}

void close_memory(t_sysfile* f)
{
    if (!f->handle || f->flags & SYSFILE_UNTOUCHED)
        return;
    if (f->flags & SYSFILE_GROW)
        sysmem_resizehandle(f->handle, size_t(f->start + f->length));
    if (f->flags & SYSFILE_FREE_HANDLE && !(f->flags & SYSFILE_KEEP))
        sysmem_freehandle(f->handle);
}

// What was written beside the old file takes its place, but only when the disk has all of it.
int32_t close_disk(t_sysfile* f)
{
    bool replaces = !f->final_name.empty();
    int32_t result = 0;
    if (replaces && f->has_failed)
        result = -1;
    else if (replaces && fsync(f->descriptor) != 0)
        result = last_error();
    if (close(f->descriptor) != 0 && result == 0)
        result = last_error();
    if (!replaces)
        return result;
    if (result == 0 && rename(f->temporary_name.c_str(), f->final_name.c_str()) != 0)
        result = last_error();
    if (result != 0)
        unlink(f->temporary_name.c_str());
    return result;
}

int32_t open_memory(t_sysfile* opened, int32_t flags, t_sysfile** f)
{
    opened->flags = (flags & GIVEN_FLAGS) | (opened->handle ? OVER_HANDLE : OVER_POINTER);
    *f = opened;
    return 0;
}

std::string_view line_break(int32_t flags)
{
    if (flags & SYSFILE_TEXT_CRLF)
        return "\r\n";
    if (flags & SYSFILE_TEXT_CR)
        return "\r";
    return flags & 0x4 || !(flags & SYSFILE_TEXT_LF) ? "\r\n" : "\n";
}

std::string with_line_breaks(std::string_view text, std::string_view line_break)
{
    std::string result;
    result.reserve(text.size() + text.size() / 16);
    for (size_t at = 0; at < text.size();) {
        size_t end = std::min(text.find_first_of("\r\n", at), text.size());
        result.append(text, at, end - at);
        if (end == text.size())
            break;
        result += line_break;
        at = end + (text.substr(end, 2) == "\r\n" ? 2 : 1);
    }
    return result;
}

// Text that ends at a given length may end within a character, which would make all of it look like no UTF-8.
void drop_cut_character(std::string& text)
{
    size_t lead = text.size();
    for (int i = 0; i < 3 && lead > 0 && (text[--lead] & 0xc0) == 0x80; ++i) { }
    auto is_utf8 = [&](size_t length) { return charset_guess(int32_t(length), text.data()) == sym::utf_8; };
    if (lead < text.size() && (text[lead] & 0xc0) == 0xc0 && !is_utf8(text.size()) && is_utf8(lead))
        text.resize(lead);
}

bool make_utf8(std::string& text)
{
    constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
    auto* set = charset_guess(int32_t(text.size()), text.data());
    if (set != sym::utf_8) {
        char* converted = nullptr;
        int32_t length = 0;
        if (charset_convert(set, text.data(), int32_t(text.size()), sym::utf_8, &converted, &length) != 0)
            return false;
        text.assign(converted, size_t(length));
        sysmem_freeptr(converted);
        while (!text.empty() && text.back() == 0)
            text.pop_back();
    }
    if (text.starts_with(byte_order_mark))
        text.erase(0, byte_order_mark.size());
    return true;
}

class HandleLock {
public:
    explicit HandleLock(t_handle h)
        : m_handle(h)
        , m_before(sysmem_lockhandle(h, 1))
    {
    }
    ~HandleLock() { sysmem_lockhandle(m_handle, m_before); }
    HandleLock(const HandleLock&) = delete;
    HandleLock& operator=(const HandleLock&) = delete;

private:
    t_handle m_handle;
    int32_t m_before;
};

int32_t read_beginning(t_sysfile* f, uint32_t most, std::string& bytes)
{
    uint32_t size = 0;
    sysfile_geteof(f, &size);
    size = std::min(size, most);
    bytes.resize(size);
    int32_t result = sysfile_read(f, &size, bytes.data());
    bytes.resize(size);
    return result == end_of_file ? 0 : result;
}

}

// ---- opening and closing -----------------------------------------------------------------------------------------
int32_t sysfile_open(const std::string& name, int32_t permission, t_sysfile** f)
{
    *f = nullptr;
    int access = permission == 1 ? O_RDONLY : permission == 2 ? O_WRONLY : O_RDWR;
    // Without waiting: a named pipe that nobody writes to would hold the caller for ever.
    int descriptor = open(name.c_str(), access | O_CLOEXEC | O_NONBLOCK);
    if (descriptor < 0)
        return last_error();
    struct stat status;
    if (fstat(descriptor, &status) != 0 || S_ISDIR(status.st_mode)) {
        close(descriptor);
        return EISDIR;
    }
    *f = new t_sysfile { .descriptor = descriptor };
    return 0;
}

int32_t sysfile_create(const std::string& name, t_sysfile** f)
{
    *f = nullptr;
    struct stat old;
    bool replaces = stat(name.c_str(), &old) == 0 && S_ISREG(old.st_mode) && old.st_size > 0;
    auto made = std::make_unique<t_sysfile>();
    if (replaces) {
        std::unique_ptr<char, decltype(&free)> real(realpath(name.c_str(), nullptr), free);      // a symbolic link stays a link
        if (!real || access(real.get(), W_OK) != 0)
            return last_error();
        made->final_name = real.get();
        made->temporary_name = made->final_name.substr(0, made->final_name.rfind('/') + 1) + ".kiv-XXXXXX";
        made->descriptor = mkostemp(made->temporary_name.data(), O_CLOEXEC);
        if (made->descriptor >= 0)
            fchmod(made->descriptor, old.st_mode & 07777);
    } else {
        made->descriptor = open(name.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC | O_NONBLOCK, 0666);
    }
    if (made->descriptor < 0)
        return last_error();
    *f = made.release();
    return 0;
}

int32_t sysfile_openhandle(t_handle h, int32_t flags, t_sysfile** f) noexcept
{
    return open_memory(new t_sysfile { .length = int64_t(sysmem_handlesize(h)), .handle = h }, flags, f);
}

int32_t sysfile_openptrsize(void* data, uint32_t size, int32_t flags, t_sysfile** f) noexcept
{
    if (flags & SYSFILE_GROW) {
        *f = nullptr;
        return -1;
    }
    auto* bytes = static_cast<char*>(data);
    return open_memory(new t_sysfile { .length = size, .bytes = bytes, .byte_count = size }, flags, f);
}

int32_t sysfile_close(t_sysfile* f) noexcept
{
    if (!f)
        return 0;
    int32_t result = 0;
    if (is_in_memory(f))
        close_memory(f);
    else
        result = close_disk(f);
    auto* owner = f->owner;
    delete f;
    if (owner)
        kiv::call(getfn(owner, sym::fclose), owner);
    return result;
}

void sysfile_setobject(t_sysfile* f, void* owner) noexcept { f->owner = static_cast<t_object*>(owner); }

int32_t sysfile_setwindow(t_sysfile* f, int64_t start, int64_t length) noexcept
{
    if (start < 0 || length < 0)
        return -1;
    if (is_in_memory(f)) {
        int64_t size = f->start + capacity_of(f);
        start = std::min(start, size);
        length = std::min(length, size - start);
    }
    f->flags |= WINDOWED;
    f->start = start;
    f->length = length;
    f->position = 0;
    if (is_in_memory(f))
        return 0;
    return lseek(f->descriptor, start, SEEK_SET) < 0 ? last_error() : 0;
}

// ---- bytes -------------------------------------------------------------------------------------------------------
int32_t sysfile_read(t_sysfile* f, uint32_t* count, void* data) noexcept
{
    if (is_in_memory(f)) {
        *count = uint32_t(std::clamp<int64_t>(f->length - f->position, 0, *count));
        if (*count)
            std::memcpy(data, memory_of(f) + f->position, *count);
        f->position += *count;
        return 0;
    }
    if (is_windowed(f)) {
        int64_t left = f->start + f->length - disk_position(f);
        if (left <= 0) {
            *count = 0;
            return end_of_file;
        }
        *count = uint32_t(std::min<int64_t>(*count, left));
    }
    return read_disk(f, count, static_cast<char*>(data));
}

int32_t sysfile_write(t_sysfile* f, uint32_t* count, const void* data) noexcept
{
    if (is_in_memory(f))
        return write_memory(f, count, static_cast<const char*>(data));
    if (is_windowed(f)) {
        *count = 0;
        return -1;
    }
    return write_disk(f, count, static_cast<const char*>(data));
}

int32_t sysfile_getpos64(t_sysfile* f, int64_t* position) noexcept
{
    if (is_in_memory(f)) {
        *position = f->position;
        return 0;
    }
    *position = disk_position(f);
    if (*position < 0)
        return last_error();
    if (is_windowed(f))
        *position -= f->start;
    return 0;
}

int32_t sysfile_geteof64(t_sysfile* f, int64_t* size) noexcept
{
    *size = f->length;
    if (is_in_memory(f) || is_windowed(f))
        return 0;
    struct stat status;
    if (fstat(f->descriptor, &status) != 0) {
        *size = 0;
        return last_error();
    }
    *size = status.st_size;
    return 0;
}

static int32_t as_32_bits(int32_t result, int64_t wide, uint32_t* value)
{
    bool fits = result == 0 && wide >= 0 && wide <= UINT32_MAX;
    *value = fits ? uint32_t(wide) : 0;
    return result != 0 ? result : fits ? 0 : -1;
}

int32_t sysfile_getpos(t_sysfile* f, uint32_t* position) noexcept
{
    int64_t wide = 0;
    int32_t result = sysfile_getpos64(f, &wide);
    return as_32_bits(result, wide, position);
}

int32_t sysfile_geteof(t_sysfile* f, uint32_t* size) noexcept
{
    int64_t wide = 0;
    int32_t result = sysfile_geteof64(f, &wide);
    return as_32_bits(result, wide, size);
}

int32_t sysfile_setpos(t_sysfile* f, int32_t mode, int32_t offset) noexcept { return set_position(f, mode, offset); }

int32_t sysfile_setabspos64(t_sysfile* f, int64_t position) noexcept { return set_position(f, SYSFILE_FROM_START, position); }

int32_t sysfile_seteof64(t_sysfile* f, int64_t size) noexcept
{
    if (size < 0 || (is_windowed(f) && !is_in_memory(f)))
        return -1;
    if (is_in_memory(f)) {
        if (size > capacity_of(f))
            return -1;
        f->length = size;
        f->position = std::min(f->position, size);
        return 0;
    }
    if (lseek(f->descriptor, size, SEEK_SET) >= 0 && ftruncate(f->descriptor, size) == 0)
        return 0;
    f->has_failed = true;
    return last_error();
}

int32_t sysfile_seteof(t_sysfile* f, uint32_t size) noexcept { return sysfile_seteof64(f, size); }

int32_t sysfile_readtoptr(t_sysfile* f, char** data) noexcept
{
    *data = nullptr;
    uint32_t size;
    if (int32_t result = sysfile_geteof(f, &size); result != 0)
        return result;
    char* block = static_cast<char*>(sysmem_newptr(std::max(size, 1u)));
    if (!block)
        return -1;
    int32_t result = size != 0 ? sysfile_read(f, &size, block) : 0;
    if (result != 0) {
        sysmem_freeptr(block);
        return result;
    }
    *data = block;
    return 0;
}

int32_t sysfile_readtohandle(t_sysfile* f, t_handle* h) noexcept
{
    *h = nullptr;
    uint32_t size;
    if (int32_t result = sysfile_geteof(f, &size); result != 0)
        return result;
    t_handle made = sysmem_newhandle(std::max(size, 16u));
    if (!made || sysmem_resizehandle(made, size) != 0) {
        sysmem_freehandle(made);
        return -1;
    }
    int32_t result = 0;
    if (size != 0) {
        HandleLock lock(made);
        result = sysfile_read(f, &size, made->data);
    }
    if (result != 0) {
        sysmem_freehandle(made);
        return result;
    }
    *h = made;
    return 0;
}

// ---- text --------------------------------------------------------------------------------------------------------
// The character set comes first: in UTF-16 a line break is not the byte that it is elsewhere.
int32_t sysfile_readtextfile(t_sysfile* f, t_handle text, uint32_t most, int32_t flags) noexcept
{
    if (!f || !text)
        return -1;
    HandleLock lock(text);
    sysmem_lockhandle(text, 0);
    try {
        std::string bytes;
        if ((most != 0 ? read_beginning(f, most, bytes) : read_whole(f, bytes, INT32_MAX)) != 0)
            return -1;
        if (bytes.size() > INT32_MAX)
            return -1;
        if (!(flags & SYSFILE_TEXT_KEEP_CHARSET)) {
            if (bytes.size() == most)
                drop_cut_character(bytes);
            if (!make_utf8(bytes))
                return -1;
        }
        if (flags & 0xf)
            bytes = with_line_breaks(bytes, line_break(flags));
        size_t size = bytes.size() + (flags & SYSFILE_TEXT_TERMINATE ? 1 : 0);
        if (sysmem_resizehandle(text, size) != 0)
            return -1;
        if (size != 0)
            std::memcpy(text->data, bytes.c_str(), size);
        return 0;
    } catch (const std::exception&) {      // the size is the file's: there may be no memory for it
        return -1;
    }
}

int32_t sysfile_writetextfile(t_sysfile* f, t_handle text, int32_t flags) noexcept
{
    if (!f || !text)
        return 0;
    HandleLock lock(text);
    std::string_view given(text->data, sysmem_handlesize(text));
    if (given.ends_with('\0'))
        given.remove_suffix(1);
    std::string converted;
    if (flags != 0)
        given = converted = with_line_breaks(given, line_break(flags));
    auto count = uint32_t(given.size());
    int64_t end = 0;
    bool is_written = given.size() <= UINT32_MAX && sysfile_write(f, &count, given.data()) == 0 && count == given.size()
        && sysfile_getpos64(f, &end) == 0 && sysfile_seteof64(f, end) == 0;
    return is_written ? 0 : -1;
}

int32_t sysfile_spoolcopy(t_sysfile* source, t_sysfile* destination, uint32_t count) noexcept
{
    int64_t left = count;
    if (left == 0)
        if (int32_t result = sysfile_geteof64(source, &left); result != 0)
            return result;
    char buffer[chunk_size];
    while (left > 0) {
        auto size = uint32_t(std::min<int64_t>(left, chunk_size));
        int32_t result = sysfile_read(source, &size, buffer);
        if (result != 0 && result != end_of_file)
            return result;
        if (size == 0)
            break;
        uint32_t written = size;
        result = sysfile_write(destination, &written, buffer);
        if (result != 0 || written != size)
            return result != 0 ? result : -1;
        left -= size;
    }
    int64_t end = 0;
    int32_t result = sysfile_getpos64(destination, &end);
    return result != 0 ? result : sysfile_seteof64(destination, end);
}

// ---- whole files -------------------------------------------------------------------------------------------------
int32_t read_whole(t_sysfile* f, std::string& bytes, int64_t largest)
{
    constexpr int64_t first_part = 4096, harmless_size = 1 << 26;
    int64_t size = 0;
    if (int32_t result = sysfile_geteof64(f, &size); result != 0)
        return result;
    if (size > largest)
        return EFBIG;
    auto read_up_to = [&](int64_t end) {
        size_t start = bytes.size();
        bytes.resize(size_t(end));
        auto count = uint32_t(size_t(end) - start);
        int32_t result = count == 0 ? 0 : sysfile_read(f, &count, bytes.data() + start);
        bytes.resize(start + count);
        return result == end_of_file ? 0 : result;
    };
    try {
        bytes.clear();
        int32_t result = read_up_to(std::min(size, first_part));
        if (size > harmless_size && bytes.find_first_not_of('\0') == bytes.npos)
            return EILSEQ;
        return result == 0 ? read_up_to(size) : result;
    } catch (const std::exception&) {      // the size is the file's: there may be no memory for it
        return ENOMEM;
    }
}

int32_t read_file(const std::string& name, std::string& bytes)
{
    t_sysfile* f;
    if (int32_t result = sysfile_open(name, 1, &f); result != 0)
        return result;
    int32_t result = read_whole(f, bytes);
    sysfile_close(f);
    return result;
}

// A new file that doesn't fit on the disk is removed again; an old one has stayed as it was.
int32_t write_file(const std::string& name, std::string_view bytes)
{
    bool is_new = access(name.c_str(), F_OK) != 0;
    t_sysfile* f;
    if (int32_t result = sysfile_create(name, &f); result != 0)
        return result;
    int32_t result = 0;
    while (!bytes.empty() && result == 0) {
        auto count = uint32_t(std::min<size_t>(bytes.size(), 1 << 30));
        result = sysfile_write(f, &count, bytes.data());
        bytes.remove_prefix(count);
    }
    if (int32_t closed = sysfile_close(f); result == 0)
        result = closed;
    if (result != 0 && is_new)
        unlink(name.c_str());
    return result;
}
