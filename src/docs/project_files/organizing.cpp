#include "docs/project_files/organizing.h"

#include <sys/stat.h>

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/object/object_range.h"
#include "docs/project_files/default_folders.h"
#include "docs/project_files/item_watcher.h"
#include "docs/project_files/safe_files.h"
#include "docs/project_files/search_entries.h"
#include "docs/projects/dependencies.h"
#include "docs/projects/items.h"
#include "docs/projects/opening.h"
#include "files/io/file_watcher.h"
#include "files/paths/names.h"
#include "files/paths/places.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"
#include "system/events/event_context.h"
#include "ui/editor/text_editor.h"

namespace {

constexpr const char* watched_folders[] { "", "patchers", "media", "data", "code", "other" };

bool is_mount_point(const std::string& folder)
{
    struct stat own, above;
    return stat(folder.c_str(), &own) == 0 && stat((folder + "/..").c_str(), &above) == 0 && own.st_dev != above.st_dev;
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

// What a folder is that holds more than one project's files; null for any other.
const char* shared_folder_kind(t_pathid path)
{
    auto folder = real_name(full_name_in(path, ""));
    std::error_code failure;
    for (auto& user : user_folders)
        if (folder == real_name_of(user))
            return user.kind;
    if (folder == real_name(documents_folder()))
        return "the Documents folder";
    if (folder == real_name(downloads_folder()))
        return "the Downloads folder";
    if (folder == real_name(std::filesystem::temp_directory_path(failure)) || folder == "/tmp" || folder == "/var/tmp")
        return "the temporary folder";
    if (is_in_folder(folder, real_name(home_folder())))
        return "a folder above the home folder";
    if (is_in_folder(folder, real_name(project_getprojectsfolder(DefaultFolder::PROJECTS))))
        return "a folder above the projects folder";
    return is_mount_point(folder) ? "the root of a volume" : nullptr;
}

}

bool project_maymovefiles(t_project* x, bool is_asked_for)
{
    t_pathid folder = project_has_path(x) ? project_getprojectfolder(x) : t_pathid(0);
    if (folder == 0)
        return false;
    const char* kind = shared_folder_kind(folder);
    if (kind && (!std::exchange(x->has_refused_tidying, true) || is_asked_for))
        post_warn("The project '%s' lies in %s, so no files are moved for it. Please give it a folder of its own.", x->name->name,
            kind);
    return !kind;
}

bool project_isinprojectsfolder(t_project* x)
{
    auto which = project_isdevice(x) ? DefaultFolder::DEVICES : DefaultFolder::PROJECTS;
    t_pathid folder = project_getprojectfolder(x);
    return folder != 0 && is_in_folder(real_name(project_getprojectsfolder(which)), real_name(full_name_in(folder, "")));
}

// Open texts go along with their files, or they would be saved to the old place.
static Tidying::Result carry_out_with_texts(Tidying& tidying)
{
    std::vector<std::pair<t_jed*, std::string>> texts;
    for (auto* file : tidying.plan().moves)
        for (auto* text : texts_of_file(file->folder + '/' + file->name))
            texts.emplace_back(text, tidying.new_name(*file));
    auto result = tidying.carry_out();
    for (auto& [text, name] : texts)
        if (FilePlace place; is_plain_file(name) && place_of(name, place))
            text->set_file(place.name.c_str(), place.path);
    return result;
}

bool project_organize(t_project* x, Organizing files)
{
    if (x->use == ProjectUse::COPY || !project_maymovefiles(x, false))
        return false;
    t_pathid folder = project_getprojectfolder(x);
    OwnChanges changes(x);
    project_rebuildcache(x);
    Tidying tidying(x->items, x->search_cache, full_name_in(folder, ""), files);
    auto [gone, duplicates] = carry_out_with_texts(tidying);
    for (auto* file : duplicates)
        object_bug(x,
            "Multiple files named %s were found in the project folder (this one in %s). Please remove or rename any unused "
            "copies.",
            file->name.c_str(), std::string(last_component(file->folder)).c_str());
    if (gone.empty())
        return false;
    project_rebuildcache(x);
    for (auto* file : gone)
        if (auto* item = project_finditem(x, file->name))
            project_relocateitem(x, item);
    x->refresh.set();
    return true;
}

void project_autoorganize(Organizing files, t_project* x)
{
    if (x->autoorganize)
        project_organize(x, files);
    else
        project_unwatchfolders(x);
}

// ---- watching -------------------------------------------------------------------------------------------------------

void project_watchfolders(t_project* x)
{
    project_unwatchfolders(x);
    t_pathid folder = x->autoorganize && x->use != ProjectUse::COPY ? project_getprojectfolder(x) : t_pathid(0);
    if (folder == 0)
        return;
    take_folder_reports();      // those of the changes so far would reach the new watchers
    for (size_t i = 0; i < x->folder_watchers.size(); ++i) {
        if (!path_isfolder(folder, watched_folders[i]))
            continue;
        x->folder_watchers[i] = filewatcher_new(x, folder, watched_folders[i]);
        filewatcher_start(x->folder_watchers[i]);
    }
}

void project_unwatchfolders(t_project* x)
{
    for (auto& watcher : x->folder_watchers)
        object_free(std::exchange(watcher, nullptr));
}

OwnChanges::OwnChanges(t_project* x)
    : m_project(x)
{
    project_unwatchfolders(x);
}

OwnChanges::~OwnChanges() { project_watchfolders(m_project); }

void project_updatepathids(t_project* x)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, x);
    if (is_object(x->device_patcher))
        jpatcher_updatepathids(static_cast<t_jpatcher*>(x->device_patcher));
}

void project_filechanged(t_project* x, const char* name)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    if (!name || !*name) {
        if (!x->autoorganize || !project_organize(x, Organizing::ITEMS))
            project_rebuildcache(x);
        return project_updatepathids(x);
    }
    auto* item = project_finditem(x, name);
    if (!item)
        return;
    x->refresh.set();
    auto file = project_locateitem(x, item);
    if (item->is_missing || !file
        || (file->path < 0 && !path_fileexists(file->name.c_str(), file->path))) {      // gone, or back again
        project_rebuildcache(x);
        project_relocateitem(x, item);
    } else {
        project_watchitem(x, item);      // it may lie elsewhere now
    }
    project_rescandependencies(x, item);
    if ((item = project_finditem(x, name)))
        project_notifyitem(x, sym::modified, item);
}
