#include "files/paths/places.h"

#include <kiv/fileformat.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <vector>

#include "files/formats/file_types.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

constexpr const char* maker = "Vandrel";

// The folder that an XDG variable names. A relative name there is ignored, as everywhere on the desktop.
std::string folder_from(const char* variable, const std::string& usual)
{
    const char* value = std::getenv(variable);
    return value && is_full_name(value) ? value : usual;
}

t_pathid folder_id(const std::string& name)
{
    FilePlace place;
    return make_folders(name) && place_of(name, place) ? place.path : t_pathid(0);
}

std::vector<std::string> temporary_files;      // used on the main thread only

}

std::string home_folder()
{
    if (const char* home = std::getenv("HOME"); home && is_full_name(home))
        return home;
    auto* user = getpwuid(getuid());
    return user ? user->pw_dir : "/";
}

std::string configuration_folder() { return folder_from("XDG_CONFIG_HOME", home_folder() + "/.config") + "/" + maker; }
std::string data_folder() { return folder_from("XDG_DATA_HOME", home_folder() + "/.local/share") + "/" + maker; }

// A folder from the desktop's settings, a line such as XDG_DOCUMENTS_DIR="$HOME/Documents".
std::string user_folder(const std::string& variable, const char* usual_name)
{
    auto key = variable + "=\"";
    std::ifstream settings(folder_from("XDG_CONFIG_HOME", home_folder() + "/.config") + "/user-dirs.dirs");
    for (std::string line; std::getline(settings, line);) {
        size_t end = line.rfind('"');
        if (!line.starts_with(key) || end < key.size())
            continue;
        auto value = line.substr(key.size(), end - key.size());
        if (value.starts_with("$HOME"))
            value.replace(0, 5, home_folder());
        if (is_full_name(value))
            return value;
    }
    return home_folder() + '/' + usual_name;
}

std::string documents_folder() { return user_folder("XDG_DOCUMENTS_DIR", "Documents"); }
std::string desktop_folder() { return user_folder("XDG_DESKTOP_DIR", "Desktop"); }
std::string downloads_folder() { return user_folder("XDG_DOWNLOAD_DIR", "Downloads"); }

std::string program_file()
{
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

std::string standalone_name()
{
    std::string name(last_component(program_file()));
    constexpr uint32_t application[] = { kiv::file_type("APPL") };
    fileformat_stripsuffixfortypes(name.data(), application, 1, 1);
    name.resize(std::strlen(name.c_str()));
    t_symbol* suffix;
    int32_t count = 1;
    return fileformat_suffixesfortype(collective_type, &suffix, &count) == 0 ? name + suffix->name : name;
}

t_pathid path_application()
{
    static t_pathid path = [] {
        auto file = program_file();
        return folder_id(folder_of(file));
    }();
    return path;
}

t_pathid path_system()
{
    t_pathid path;
    return path_subfolderid(path_application(), maker, &path) == 0 ? path : path_application();
}

bool make_folders(const std::string& name, bool is_private)
{
    if (is_folder(name))
        return true;
    size_t slash = name.find_last_of('/');
    if (slash == name.npos || (slash > 0 && !make_folders(name.substr(0, slash), is_private)))
        return false;
    return mkdir(name.c_str(), is_private ? 0700 : 0777) == 0 || is_folder(name);
}

static std::string new_private_folder(const std::string& beginning)
{
    auto name = beginning + "-XXXXXX";
    return mkdtemp(name.data()) ? name : std::string();
}

std::string private_folder()
{
    static std::string folder = [] {
        std::error_code error;
        auto usual = std::filesystem::temp_directory_path(error).string();
        auto name = new_private_folder(folder_from("XDG_RUNTIME_DIR", usual) + "/kivrt");
        if (name.empty())      // the variable may name another user's folder, or none that is there
            name = new_private_folder(usual + "/kivrt");
        if (name.empty())
            return name;
        quittask_install(
            [](void*) {
                std::error_code error;
                std::filesystem::remove_all(private_folder(), error);
            },
            nullptr);
        return name;
    }();
    return folder;
}

std::string make_private_folder(const char* purpose)
{
    auto folder = private_folder();
    return folder.empty() ? folder : new_private_folder(folder + "/" + purpose);
}

void path_deletetempfiles()
{
    for (auto& name : temporary_files)
        unlink(name.c_str());
    temporary_files.clear();
}

// ---- the interface -----------------------------------------------------------------------------------------------
t_pathid path_gettempfolder() noexcept { return folder_id(private_folder()); }

t_pathid path_documentsfolder() noexcept
{
    auto name = documents_folder();
    if (!make_folders(name)) {
        error("project: error locating user-domain My Documents folder");
        return 0;
    }
    t_pathid path;
    char unused[name_size];
    if (int32_t result = path_frompathname(name.c_str(), &path, unused); result != 0)
        error("project: error %d getting path to user-domain My Documents folder", result);
    return path;
}

t_pathid path_userkivfolder() noexcept
{
    t_pathid documents = path_documentsfolder(), path = 0;
    if (documents == 0)
        return 0;
    if (path_makefolder(documents, &path, "Kiv", 0) != 0)
        error("could not create 'Kiv' folder in the documents folder (%i)", errno);
    return path;
}

int32_t path_copytotempfile(t_pathid path, const char* name, t_pathid* temporary, char* temporary_name) noexcept
{
    FilePlace place;
    auto folder = make_private_folder("file");
    std::string own(last_component(name));
    if (folder.empty() || !is_own_name(own) || !place_of(folder, place)
        || path_copyfile(path, name, place.path, own.c_str()) != 0)
        return -1;
    temporary_files.push_back(folder + '/' + own);
    *temporary = place.path;
    put_name(temporary_name, own);
    return 0;
}
