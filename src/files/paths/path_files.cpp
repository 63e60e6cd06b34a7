#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <memory>

#include "core/base/post.h"
#include "files/formats/collective.h"
#include "files/formats/file_formats.h"
#include "files/formats/file_types.h"
#include "files/paths/directory.h"
#include "files/paths/folder_copy.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "files/search/search_path.h"
#include "system/os/sysfile.h"

namespace {

int32_t result_of(const std::error_code& error) { return error ? (error.value() ? error.value() : -1) : 0; }

bool status_of(t_pathid path, const char* name, struct stat& status, std::string* full_name = nullptr)
{
    auto found = existing_name_in(path, name);
    if (found.empty() || stat(found.c_str(), &status) != 0)
        return false;
    if (full_name)
        *full_name = std::move(found);
    return true;
}

// Whether the user would miss this folder: it is one of the program's own, or holds the user's home.
bool is_precious(const std::string& folder)
{
    auto holds = [&](const std::string& inner) { return is_in_folder(folder, inner) || is_in_folder(folder, real_name(inner)); };
    if (folder == "/" || holds(home_folder()) || holds(program_file()))
        return true;
    auto& searched = path_getsearchlist()->folders;
    return std::any_of(searched.begin(), searched.end(), [&](t_pathid path) { return holds(path_indexlookup(path)->name); });
}

}

std::string real_name(const std::string& name)
{
    std::error_code error;
    auto real = std::filesystem::canonical(name, error).string();
    return error ? name : real;
}

bool is_in_folder(const std::string& folder, const std::string& name) { return (name + '/').starts_with(folder + '/'); }

bool file_time(const std::string& full_name, int64_t& nanoseconds)
{
    struct stat status;
    if (stat(full_name.c_str(), &status) != 0)
        return false;
    nanoseconds = status.st_mtim.tv_sec * 1000000000LL + status.st_mtim.tv_nsec;
    return true;
}

// ---- about files -------------------------------------------------------------------------------------------------
int32_t path_extendedfileinfo(
    const char* name, t_pathid path, t_fileinfo* info, const uint32_t* types, int32_t count, int32_t) noexcept
{
    auto wanted = types_of(types, count);
    t_fileinfo own {};
    if (is_collective(path)) {
        own.type = collective_typeof(path, name);
        if (own.type == 0)
            return -1;
    } else {
        struct stat status;
        std::string full_name;
        if (!status_of(path, name, status, &full_name))
            return -1;
        bool is_folder = S_ISDIR(status.st_mode);
        own = { is_folder ? folder_type : type_of_file(full_name, wanted), is_folder ? FILEINFO_FOLDER : 0 };
    }
    if (info)
        *info = own;
    return wanted.empty() || typelist_contains(count, types, own.type) ? 0 : -1;
}

int32_t path_fileexists(const char* name, t_pathid path) noexcept
{
    return is_collective(path) ? collective_typeof(path, name) != 0 : !existing_name_in(path, name).empty();
}

int32_t path_isfolder(t_pathid path, const char* name) noexcept
{
    return !is_collective(path) && is_folder(existing_name_in(path, name));
}

int32_t path_getfilemoddate(const char* name, t_pathid path, uint32_t* date) noexcept
{
    struct stat status;
    if (is_collective(path) || !status_of(path, name, status))
        return -1;
    *date = uint32_t(status.st_mtime);
    return 0;
}

int32_t path_getfilesize(const char* name, t_pathid path, int32_t* size) noexcept
{
    int64_t wide = 0;
    if (is_collective(path)) {
        t_sysfile* f;
        if (path_opensysfile(name, path, &f, 1) != 0)
            return -1;
        sysfile_geteof64(f, &wide);
        sysfile_close(f);
    } else {
        struct stat status;
        if (!status_of(path, name, status))
            return -1;
        wide = status.st_size;
    }
    if (wide > INT32_MAX)
        return -1;
    *size = int32_t(wide);
    return 0;
}

// ---- opening -----------------------------------------------------------------------------------------------------
int32_t path_opensysfile(const char* name, t_pathid path, t_sysfile** file, int32_t permission) noexcept
{
    *file = nullptr;
    if (is_collective(path))
        return permission == 1 ? collective_opensysfile(path, name, file) : -1;
    auto full_name = existing_name_in(path, name);
    return full_name.empty() ? ENOENT : sysfile_open(full_name, permission, file);
}

// The full name for a new file; empty when none can be made there. An old file of this name will be replaced.
static std::string new_file_name(const char* name, t_pathid path)
{
    auto full_name = is_collective(path) || !*name ? std::string() : full_name_in(path, name);
    if (!full_name.empty())
        correct_case(full_name);
    return full_name;
}

int32_t path_createsysfile(const char* name, t_pathid path, uint32_t, t_sysfile** file) noexcept
{
    *file = nullptr;
    auto full_name = new_file_name(name, path);
    return full_name.empty() ? -1 : sysfile_create(full_name, file);
}

int32_t read_file(const char* name, t_pathid path, std::string& bytes, int64_t largest)
{
    t_sysfile* f;
    if (int32_t result = path_opensysfile(name, path, &f, 1); result != 0)
        return result;
    int32_t result = read_whole(f, bytes, largest);
    sysfile_close(f);
    return result;
}

int32_t write_file(const char* name, t_pathid path, std::string_view bytes)
{
    auto full_name = new_file_name(name, path);
    return full_name.empty() ? -1 : write_file(full_name, bytes);
}

// ---- changing the disk -------------------------------------------------------------------------------------------
int32_t path_deletefile(const char* name, t_pathid path) noexcept
{
    struct stat status;
    std::string full_name;
    bool is_file = !is_collective(path) && status_of(path, name, status, &full_name) && !S_ISDIR(status.st_mode);
    return is_file && unlink(full_name.c_str()) == 0 ? 0 : -1;
}

// Copies a file. The copy gets the original's date, so that the two can be recognised as the same.
static int32_t copy_to(t_sysfile* from, const std::string& name)
{
    t_sysfile* to;
    if (int32_t result = sysfile_create(name, &to); result != 0)
        return result;
    int32_t result = sysfile_spoolcopy(from, to, 0);
    to->has_failed = to->has_failed || result != 0;
    struct stat status;
    if (fstat(from->descriptor, &status) == 0) {
        timespec times[] = { status.st_atim, status.st_mtim };
        futimens(to->descriptor, times);
    }
    int32_t closed = sysfile_close(to);
    return result != 0 ? result : closed;
}

int32_t path_copyfile(t_pathid source, const char* name, t_pathid destination, const char* new_name) noexcept
{
    t_sysfile* from;
    if (path_opensysfile(name, source, &from, 1) != 0)
        return -1;
    if (existing_name_in(source, name) == existing_name_in(destination, new_name) && !is_collective(source)) {
        sysfile_close(from);      // onto itself
        return 0;
    }
    auto to = new_file_name(new_name, destination);
    int32_t result = to.empty() ? -1 : copy_to(from, to);
    sysfile_close(from);
    return result == 0 ? 0 : -1;
}

int32_t path_movefile(t_pathid source, const char* name, const char* new_name, t_pathid destination) noexcept
{
    auto from = is_collective(source) ? std::string() : existing_name_in(source, name);
    auto to = is_collective(destination) ? std::string() : full_name_in(destination, new_name);
    if (from.empty() || to.empty() || !*new_name || is_folder(to))
        return -1;
    if (rename(from.c_str(), to.c_str()) == 0)
        return 0;
    if (errno != EXDEV)
        return -1;
    return path_copyfile(source, name, destination, new_name) == 0 && unlink(from.c_str()) == 0 ? 0 : -1;
}

int32_t path_makefolder(t_pathid path, t_pathid* result, const char* name, int32_t delete_existing) noexcept
{
    *result = 0;
    auto full_name = is_collective(path) || !*name ? std::string() : full_name_in(path, name);
    if (full_name.empty())
        return -1;
    correct_case(full_name);
    if (delete_existing && is_folder(full_name) && path_deletefolder(path, name) != 0)
        return -1;
    FilePlace place;
    if ((mkdir(full_name.c_str(), 0777) != 0 && errno != EEXIST) || !is_folder(full_name) || !place_of(full_name, place))
        return -1;
    *result = place.path;
    return 0;
}

int32_t path_deletefolder(t_pathid path, const char* name) noexcept
{
    auto* entry = path < 0 ? path_indexlookup(path) : nullptr;
    if (!entry)
        return -1;
    auto folder = name ? existing_name_in(path, name) : entry->name;
    if (folder.empty() || (name && !*name) || !is_folder(folder) || is_precious(folder) || is_precious(real_name(folder)))
        return -1;
    std::error_code error;
    std::filesystem::remove_all(folder, error);
    return result_of(error);
}

int32_t copy_folder(const std::string& from, const std::string& to, bool with_subfolders,
    const std::function<bool(const std::string& file)>& leaves_out)
{
    std::vector<std::string> names;
    Directory directory(from);
    int32_t first_error = directory.is_open() ? 0 : errno;
    if (first_error != 0)
        error("can't copy %s: %s", from.c_str(), std::strerror(first_error));
    while (auto* item = directory.next())
        if (std::string_view name = item->d_name; name != "." && name != "..")
            names.emplace_back(name);
    for (auto& name : names) {
        auto source = from + '/' + name, copy = to + '/' + name;
        int32_t result = 0;
        struct stat status;
        if (stat(source.c_str(), &status) != 0 || (leaves_out && leaves_out(source)))
            continue;      // a link to nothing, or unwanted
        if (S_ISREG(status.st_mode)) {
            t_sysfile* f;
            result = sysfile_open(source, 1, &f);
            if (result == 0) {
                result = copy_to(f, copy);
                sysfile_close(f);
            }
            if (result != 0 && first_error == 0)
                error("can't copy %s: %s", source.c_str(), std::strerror(result));
        } else if (S_ISDIR(status.st_mode) && with_subfolders) {
            std::error_code failure;
            if (std::filesystem::is_symlink(source, failure))
                std::filesystem::copy_symlink(source, copy, failure);
            else
                result = make_folders(copy) ? copy_folder(source, copy, true, leaves_out) : -1;
        }
        first_error = first_error != 0 ? first_error : result;
    }
    return first_error;
}

int32_t path_copyfolderex(
    t_pathid source, t_pathid destination, const char* new_name, int32_t recursive, t_pathid* result, int32_t merge) noexcept
{
    *result = 0;
    auto from = source < 0 ? full_name_in(source, "") : std::string();
    auto to = destination < 0 && *new_name ? full_name_in(destination, new_name) : std::string();
    if (from.empty() || to.empty())
        return -1;
    bool is_there = correct_case(to) && is_folder(to);
    auto real = is_there ? real_name(to) : real_name(full_name_in(destination, "")) + '/' + new_name;
    if ((is_there && !merge) || is_in_folder(real_name(from), real) || path_makefolder(destination, result, new_name, 0) != 0)
        return -1;
    return copy_folder(from, path_indexlookup(*result)->name, recursive);
}

int32_t path_copyfolder_merge(const char* name, t_pathid destination, t_pathid source) noexcept
{
    t_pathid result;
    return path_copyfolderex(source, destination, name, 1, &result, 1);
}

// ---- going through a folder --------------------------------------------------------------------------------------
struct t_pathfolder {
    std::string name;
    std::vector<std::string> names;      // in alphabetical order, the first one last
};

t_pathfolder* path_openfolder(t_pathid path) noexcept
{
    auto* entry = is_collective(path) ? nullptr : path_indexlookup(path);
    if (!entry)
        return nullptr;
    Directory directory(entry->name);
    if (!directory.is_open())
        return nullptr;
    auto* folder = new t_pathfolder { entry->name, {} };
    while (auto* item = directory.next())
        if (item->d_name[0] != '.')
            folder->names.push_back(item->d_name);
    std::sort(folder->names.begin(), folder->names.end(), std::greater());
    return folder;
}

int32_t path_foldernextfile(t_pathfolder* folder, uint32_t* type, char* name, int32_t* is_inner) noexcept
{
    if (!folder || folder->names.empty())
        return 0;
    auto full_name = folder->name + '/' + folder->names.back();
    bool is_inner_folder = is_folder(full_name);
    if (type)
        *type = is_inner_folder ? folder_type : type_of_suffix(suffix_of(full_name), {});
    if (is_inner)
        *is_inner = is_inner_folder;
    put_name(name, folder->names.back());
    folder->names.pop_back();
    return 1;
}

void path_closefolder(t_pathfolder* folder) noexcept { delete folder; }
