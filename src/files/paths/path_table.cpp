#include "files/paths/path_table.h"

#include <kiv/charset.h>

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "core/base/post.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "files/search/asking.h"
#include "files/search/search_path.h"

namespace {

constexpr int last_id = 32768;      // ids are negative numbers of 16 bits
constexpr int last_searched_id = last_id - 4096;

std::atomic<const PathEntry*> entries[last_id + 1];      // by the number without its sign

struct Index {
    std::mutex lock;
    std::unordered_map<std::string_view, t_pathid> ids;
    int count = 0;
};

Index& index()
{
    static auto& index = *new Index;      // still there when everything else is gone
    return index;
}

// The name in the folder that differs from this one only in case, or empty.
std::string same_but_for_case(const std::string& folder, std::string_view name)
{
    auto key = name_key(name);
    for (Directory directory(folder.empty() ? "/" : folder); auto* entry = directory.next();)
        if (name_key(entry->d_name) == key)
            return entry->d_name;
    return {};
}

std::string clean(const std::string& name)
{
    std::error_code error;
    auto absolute = std::filesystem::absolute(name, error).lexically_normal().string();
    while (absolute.size() > 1 && absolute.back() == '/')
        absolute.pop_back();
    return absolute;
}

}

const PathEntry* path_indexlookup(t_pathid path)
{
    if (path == 0)
        path = folder_for({});
    return path < 0 ? entries[-path].load(std::memory_order_acquire) : nullptr;
}

t_pathid path_findid(std::string_view folder)
{
    auto& [lock, ids, count] = index();
    std::lock_guard guard(lock);
    auto found = ids.find(folder);
    return found == ids.end() ? 0 : found->second;
}

t_pathid path_newid(std::string_view folder, FolderUse use)
{
    auto& [lock, ids, count] = index();
    std::lock_guard guard(lock);
    if (auto found = ids.find(folder); found != ids.end())
        return found->second;
    if (count >= (use == FolderUse::SEARCHED ? last_searched_id : last_id)) {
        static bool is_known = false;      // once is enough: a search may meet thousands more
        if (use == FolderUse::CHOSEN || !std::exchange(is_known, true))
            post_warn("too many folders: no path id is left for %.*s", int(folder.size()), folder.data());
        return 0;
    }
    auto* entry = new PathEntry { std::string(folder), t_pathid(-++count) };
    entries[count].store(entry, std::memory_order_release);
    ids.emplace(entry->name, entry->id);
    return entry->id;
}

bool is_folder(const std::string& full_name)
{
    struct stat status;
    return stat(full_name.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

std::string full_name_in(t_pathid path, std::string_view name)
{
    if (path == 0 && (is_full_name(name) || name == "~" || name.starts_with("~/")))
        return with_slashes(name);
    auto* entry = path_indexlookup(path != 0 ? path : folder_for(name));
    if (!entry)
        return {};
    if (name.empty())
        return entry->name;
    return entry->name + (entry->name.ends_with('/') ? "" : "/") + std::string(name);
}

bool correct_case(std::string& full_name)
{
    if (full_name.empty() || full_name.size() >= name_size || full_name.find('\0') != full_name.npos)
        return false;
    struct stat status;
    if (lstat(full_name.c_str(), &status) == 0)
        return true;
    if (errno != ENOENT)
        return false;
    size_t end = full_name.find_last_not_of('/');
    if (end == full_name.npos)
        return false;
    size_t slash = full_name.rfind('/', end);
    if (slash == full_name.npos)
        return false;
    std::string folder = full_name.substr(0, slash);
    if (!folder.empty() && !correct_case(folder))
        return false;
    std::string own = same_but_for_case(folder, std::string_view(full_name).substr(slash + 1, end - slash));
    if (own.empty())
        return false;
    full_name = folder + '/' + own;
    return true;
}

std::string existing_name_in(t_pathid path, std::string_view name)
{
    auto full_name = full_name_in(path, name);
    if (correct_case(full_name))
        return full_name;
    auto slashes = full_name_in(path, with_slashes(name));      // perhaps written on another system
    return slashes != full_name && correct_case(slashes) ? slashes : std::string();
}

bool place_of(std::string full_name, FilePlace& place)
{
    full_name = clean(full_name);
    correct_case(full_name);
    if (is_folder(full_name)) {
        place = { path_newid(full_name), {} };
        return place.path != 0;
    }
    size_t slash = full_name.rfind('/');
    if (slash == full_name.npos || full_name.size() - slash - 1 > longest_own_name)
        return false;
    std::string folder = slash == 0 ? "/" : full_name.substr(0, slash);
    if (!correct_case(folder) || !is_folder(folder))
        return false;
    place = { path_newid(folder), full_name.substr(slash + 1) };
    return place.path != 0;
}

// ---- the interface -----------------------------------------------------------------------------------------------
int32_t path_frompathname(const char* full_name, t_pathid* path, char* name) noexcept
{
    FilePlace place;
    bool is_found = *full_name && (place_of(full_name, place) || place_of(with_slashes(full_name), place));
    *path = place.path;
    put_name(name, place.name);
    return is_found ? 0 : -1;
}

int32_t path_frompotentialpathname(const char* full_name, t_pathid* path, char* name) noexcept
{
    return path_frompathname(full_name, path, name);
}

int32_t path_topotentialname(t_pathid path, const char* name, char* full_name, int32_t) noexcept
{
    auto result = full_name_in(path, name);
    correct_case(result);
    return put_name(full_name, result) && !result.empty() ? 0 : -1;
}

int32_t path_topathname(t_pathid path, const char* name, char* full_name) noexcept
{
    auto result = existing_name_in(path, name);
    return put_name(full_name, result) && !result.empty() ? 0 : -1;
}

int32_t path_toabsolutesystempath(t_pathid path, const char* name, char* full_name) noexcept
{
    return path_topotentialname(path, name, full_name, 1);
}

int32_t path_topotentialunicodename(t_pathid path, const char* name, uint16_t** full_name, int32_t* length, int32_t) noexcept
{
    char text[name_size];
    int32_t units = 0;
    *full_name = path_topotentialname(path, name, text, 1) == 0 ? charset_utf8tounicode(text, &units) : nullptr;
    if (length)
        *length = units;
    return *full_name ? 0 : -1;
}

int32_t path_getname(t_pathid path, char* name, t_pathid* parent) noexcept
{
    auto* entry = path_indexlookup(path);
    *name = 0;
    if (!entry || entry->name == "/")
        return -1;
    size_t slash = entry->name.rfind('/');
    put_name(name, std::string_view(entry->name).substr(slash + 1));
    if (parent)
        *parent = path_newid(slash == 0 ? "/" : entry->name.substr(0, slash));
    return 0;
}

int32_t path_subfolderid(t_pathid path, const char* name, t_pathid* result) noexcept
{
    FilePlace place;
    auto folder = existing_name_in(path, name);
    bool is_found = !folder.empty() && is_folder(folder) && place_of(folder, place);
    *result = is_found ? place.path : t_pathid(0);
    return is_found ? 0 : -1;
}

int32_t path_resolvename(char* name, t_pathid path, t_pathid* result, int32_t follow_links) noexcept
{
    auto full_name = existing_name_in(path, name);
    if (follow_links && !full_name.empty())
        if (std::unique_ptr<char, decltype(&free)> real(realpath(full_name.c_str(), nullptr), free); real)
            full_name = real.get();
    FilePlace place;
    if (full_name.empty() || !place_of(full_name, place))
        return -1;
    *result = place.path;
    put_name(name, place.name);
    return 0;
}

int32_t path_resolvefile(char* name, t_pathid path, t_pathid* result) noexcept { return path_resolvename(name, path, result, 1); }
