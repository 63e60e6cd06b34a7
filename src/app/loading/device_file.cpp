#include "app/loading/device_file.h"

#include <kiv/filedialog.h>
#include <kiv/post.h>

#include <cstring>
#include <string>
#include <string_view>

#include "core/atoms/atom.h"
#include "files/formats/file_types.h"
#include "files/io/replacing.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

using kiv::file_type;

namespace {

constexpr uint32_t patcher_types[] = { file_type("JSON"), old_patcher_type, file_type("TEXT") };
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

}

void kiv_makeakvd(t_symbol*, kiv::Atoms atoms)
{
    constexpr int64_t header_size = 20;
    auto request = read_request(atoms);
    char name[name_size] = "";
    t_pathid path = 0;
    if (!find_patcher(request.name, name, &path))
        return;
    std::string patcher;
    if (read_file(name, path, patcher) != 0 || patcher.empty() || int64_t(patcher.size()) > INT32_MAX - header_size)
        return;
    std::string_view whole = name;
    auto device_name = std::string(whole.substr(0, whole.size() - suffix_of(whole).size())) + ".akvd";
    if (!may_replace_file(device_name.c_str(), path, signature)
        || write_file(device_name.c_str(), path, device_of(request.kind, patcher)) != 0)
        error("Could not open %s for writing", device_name.c_str());
}
