#include "docs/project_files/users_folders.h"

#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <string>

#include "docs/project_files/default_folders.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"

namespace {

constexpr const char* volume_root = "the root of a volume";

bool is_mount_point(const std::string& folder)
{
    struct stat own, above;
    return stat(folder.c_str(), &own) == 0 && stat((folder + "/..").c_str(), &above) == 0 && own.st_dev != above.st_dev;
}

// As the temporary folder is: everybody puts files there, and only their owners remove them.
bool is_for_everybody(const std::string& folder)
{
    constexpr mode_t everybodys = S_ISVTX | S_IWOTH;
    struct stat status;
    return stat(folder.c_str(), &status) == 0 && (status.st_mode & everybodys) == everybodys;
}

// The user's folders for one kind of file, which the desktop's settings name.
constexpr struct {
    const char *variable, *usual_name, *kind;
} user_folders[] = {
    { "XDG_MUSIC_DIR", "Music", "the Music folder" },
    { "XDG_PICTURES_DIR", "Pictures", "the Pictures folder" },
    { "XDG_VIDEOS_DIR", "Videos", "the Videos folder" },
    { "XDG_PUBLICSHARE_DIR", "Public", "the Public folder" },
    { "XDG_TEMPLATES_DIR", "Templates", "the Templates folder" },
};

// Empty when it is switched off: the settings then name the home folder.
std::string real_name_of(decltype(user_folders[0]) user)
{
    auto folder = real_name(user_folder(user.variable, user.usual_name));
    return folder == real_name(home_folder()) ? std::string() : folder;
}

}

const char* shared_folder_kind(t_pathid path)
{
    auto folder = real_name(full_name_in(path, ""));
    std::error_code failure;
    for (auto& user : user_folders)
        if (folder == real_name_of(user))
            return user.kind;
    if (folder == real_name(documents_folder()))
        return "the Documents folder";
    if (folder == real_name(desktop_folder()))
        return "the Desktop folder";
    if (folder == real_name(downloads_folder()))
        return "the Downloads folder";
    if (folder == real_name(std::filesystem::temp_directory_path(failure)) || folder == "/tmp" || folder == "/var/tmp")
        return "the temporary folder";
    if (is_for_everybody(folder))
        return "a folder that several users share";
    if (is_in_folder(folder, real_name(home_folder())))
        return "a folder above the home folder";
    if (is_in_folder(folder, real_name(project_getprojectsfolder(DefaultFolder::PROJECTS))))
        return "a folder above the projects folder";
    return is_mount_point(folder) ? volume_root : nullptr;
}

bool is_users_volume(t_pathid folder) { return shared_folder_kind(folder) == volume_root; }

bool may_tidy_unasked(t_pathid folder, DefaultFolder which)
{
    auto name = real_name(full_name_in(folder, ""));
    auto holds = [&](const std::string& users) { return !users.empty() && is_in_folder(users, name); };
    return holds(real_name(project_getprojectsfolder(which)))
        && std::ranges::none_of(user_folders, [&](auto& user) { return holds(real_name_of(user)); });
}
