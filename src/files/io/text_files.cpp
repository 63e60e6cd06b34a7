#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <string>

#include "core/hooks.h"
#include "core/text/binbuf.h"
#include "files/formats/binary_atoms.h"
#include "files/formats/file_types.h"
#include "files/paths/path_table.h"

namespace {

constexpr size_t largest_text = std::numeric_limits<int32_t>::max();

int32_t read_binary(t_binbuf* x, const char* name, const std::string& bytes)
{
    if (bytes.size() > 3 && bytes[3] == 1) {
        error("%s: can't read old format files", name);
        return 1;
    }
    if (read_binary_atoms(bytes, x->atoms))
        return 0;
    error("%s: bad magic number", name);
    return -1;
}

int32_t create_and_write(const char* name, t_pathid path, uint32_t type, t_handle bytes, int32_t flags)
{
    t_sysfile* f;
    if (int32_t result = path_createsysfile(name, path, type, &f); result != 0)
        return result;
    int32_t result = sysfile_writetextfile(f, bytes, flags) == 0 ? 0 : 1;
    int32_t closed = sysfile_close(f);
    return result != 0 ? result : closed;
}

}

int32_t binbuf_read(t_binbuf* x, const char* name, int16_t path, int32_t binary) noexcept
{
    x->atoms.clear();
    std::string bytes;
    if (int32_t result = read_file(name, path, bytes); result != 0) {
        error(binary ? "%s: error %d opening file" : "%s: can't load, error %d", name, result);
        return binary ? 1 : -1;
    }
    if (binary)
        return read_binary(x, name, bytes);
    if (bytes.size() > largest_text) {
        error("%s: too large for binbuf to handle, truncating", name);
        bytes.resize(largest_text);
    }
    if (binbuf_read_text(x, bytes, true))
        return 0;
    error("%s: can't load, out of memory", name);
    return -1;
}

int32_t binbuf_write(t_binbuf* x, const char* name, int16_t path, int32_t binary) noexcept
{
    t_handle bytes = sysmem_newhandle(0);
    int32_t size = 0;
    if (binary) {
        auto coded = binary_of(x->atoms);
        coded += '\0';      // writing text takes a last zero byte away
        sysmem_ptrandhand(coded.data(), bytes, coded.size());
    } else if (binbuf_totext(x, bytes, &size) != 0) {
        error("%s: out of memory before writing file", name);
        sysmem_freehandle(bytes);
        return 1;
    }
    int32_t result =
        create_and_write(name, path, binary ? old_patcher_type : kiv::file_type("TEXT"), bytes, binary ? 0 : SYSFILE_TEXT_CRLF);
    sysmem_freehandle(bytes);
    if (result != 0)
        error("%s: error %d creating file", name, result);
    return result != 0 ? 1 : 0;
}

int32_t binbuf_writefile(t_binbuf* x, const char* name, int16_t path, int32_t binary) noexcept
{
    return binbuf_write(x, name, path, binary);
}

int32_t readtohandle(const char* name, int16_t path, t_handle* text, int32_t* size) noexcept
{
    *text = nullptr;
    t_sysfile* f;
    if (path_opensysfile(name, path, &f, 1) != 0) {
        error("%s: can't open", name);
        return 1;
    }
    uint32_t length;
    sysfile_geteof(f, &length);
    t_handle read = sysmem_newhandle(length);
    if (!read) {
        hooks.alert((std::string("Not enough memory to open ") + name).c_str());
    } else if (sysfile_readtextfile(f, read, 0, SYSFILE_TEXT_CRLF) != 0) {
        error("%s: read failed", name);
        sysmem_freehandle(read);
        read = nullptr;
    }
    sysfile_close(f);
    if (!read)
        return 1;
    *text = read;
    if (sysmem_handlesize(read) > largest_text)
        error("readtohandle: size is being truncated reading %s", name);
    *size = int32_t(std::min(sysmem_handlesize(read), largest_text));
    return 0;
}
