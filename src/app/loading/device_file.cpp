#include "app/loading/device_file.h"

#include <kiv/filedialog.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "core/atoms/atom.h"
#include "files/io/replacing.h"
#include "files/paths/names.h"

using kiv::file_type;

namespace {

constexpr uint32_t patcher_types[] = { file_type("JSON"), file_type("kivb"), file_type("TEXT") };
constexpr std::string_view signature = "ampf";

struct Request {
    char kind = 'a';
    t_symbol* name = sym::empty;
};

Request read_request(kiv::Atoms atoms)
{
    std::string_view first = symbol_at(atoms, 0)->name;
    if (first == "audio" || first == "a" || first.empty())
        return { 'a', symbol_at(atoms, 1) };
    if (first == "midi" || first == "m")
        return { 'm', symbol_at(atoms, 1) };
    if (first == "instrument" || first == "i")
        return { 'i', symbol_at(atoms, 1) };
    return { 'a', symbol_at(atoms, 0) };
}

bool find_patcher(t_symbol* wanted, char* name, t_pathid* path)
{
    uint32_t type = 0;
    if (wanted == sym::empty)
        return open_dialog(name, path, &type, patcher_types, std::size(patcher_types)) == 0;
    return put_name(name, wanted->name) && kiv::locate_file(name, path, &type, patcher_types) == 0;
}

std::optional<std::string> read_file(const char* name, t_pathid path, int64_t most)
{
    t_sysfile* file;
    if (path_opensysfile(name, path, &file, 1) != 0)
        return {};
    int64_t size = 0;
    std::string bytes;
    bool is_read = sysfile_geteof64(file, &size) == 0 && size <= most;
    if (is_read) {
        bytes.resize(size_t(size));
        auto count = uint32_t(size);
        is_read = size == 0 || (sysfile_read(file, &count, bytes.data()) == 0 && count == size);
    }
    sysfile_close(file);
    return is_read ? std::optional(std::move(bytes)) : std::nullopt;
}

std::string device_of(char kind, const std::string& patcher)
{
    auto number = [](uint32_t value) {
        std::string bytes;
        for (int shift = 0; shift < 32; shift += 8)
            bytes += char(value >> shift);
        return bytes;
    };
    return std::string(signature) + number(4) + std::string(4, kind) + "ptch" + number(uint32_t(patcher.size())) + patcher;
}

// An existing file stays until the new one is written completely.
bool write_file(const char* name, t_pathid path, const std::string& bytes)
{
    t_sysfile* file;
    if (!may_replace_file(name, path, signature) || path_createsysfile(name, path, file_type("akvd"), &file) != 0)
        return false;
    auto count = uint32_t(bytes.size());
    bool is_written = sysfile_write(file, &count, bytes.data()) == 0 && count == bytes.size();
    return sysfile_close(file) == 0 && is_written;
}

}

void kiv_makeakvd(t_symbol*, kiv::Atoms atoms)
{
    constexpr int64_t header_size = 20;
    auto request = read_request(atoms);
    char name[name_size] = "";
    t_pathid path = 0;
    if (!find_patcher(request.name, name, &path))
        return;
    auto patcher = read_file(name, path, INT32_MAX - header_size);
    if (!patcher || patcher->empty())
        return;
    std::string_view whole = name;
    auto device_name = std::string(whole.substr(0, whole.size() - suffix_of(whole).size())) + ".akvd";
    if (!write_file(device_name.c_str(), path, device_of(request.kind, *patcher)))
        error("Could not open %s for writing", device_name.c_str());
}
