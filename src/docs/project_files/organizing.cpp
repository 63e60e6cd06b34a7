#include "docs/project_files/organizing.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/object/object_range.h"
#include "docs/project_files/default_folders.h"
#include "docs/project_files/item_watcher.h"
#include "docs/project_files/named_files.h"
#include "docs/project_files/safe_files.h"
#include "docs/project_files/search_entries.h"
#include "docs/projects/dependencies.h"
#include "docs/projects/document.h"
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
    bool is_collection;      // such as albums, each in a folder of its own
} user_folders[] = {
    { "XDG_MUSIC_DIR", "Music", "the Music folder", true },
    { "XDG_PICTURES_DIR", "Pictures", "the Pictures folder", true },
    { "XDG_VIDEOS_DIR", "Videos", "the Videos folder", true },
    { "XDG_PUBLICSHARE_DIR", "Public", "the Public folder", false },
    { "XDG_TEMPLATES_DIR", "Templates", "the Templates folder", false },
};

// Empty when it is switched off: the settings then name the home folder.
std::string real_name_of(decltype(user_folders[0]) user)
{
    auto folder = real_name(user_folder(user.variable, user.usual_name));
    return folder == real_name(home_folder()) ? std::string() : folder;
}

// Whether a folder lies among the user's music, pictures or videos, whose order is not a project's to change.
bool is_in_collection(const std::string& folder)
{
    return std::ranges::any_of(user_folders, [name = real_name(folder)](auto& user) {
        auto collection = user.is_collection ? real_name_of(user) : std::string();
        return !collection.empty() && is_in_folder(collection, name);
    });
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

std::string dated_folder_name()
{
    t_datetime now;
    systime_datetime(&now);
    char name[96];
    std::snprintf(name, sizeof name, "duplicates_%.4u-%.2u-%.2u_%.2u-%.2u-%.2u", now.year, now.month, now.day, now.hour,
        now.minute, now.second);
    return name;
}

bool are_identical(const std::string& file, const std::string& other)
{
    struct stat first, second;
    return is_plain_file(other) && stat(file.c_str(), &first) == 0 && stat(other.c_str(), &second) == 0
        && first.st_mtime == second.st_mtime && have_same_bytes(file, other);
}

// One pass through the project folder.
class Pass {
public:
    Pass(t_project* x, t_pathid folder, Organizing files)
        : m_project(x)
        , m_root(full_name_in(folder, ""))
        , m_files(files)
        , m_targets(m_root)
    {
    }

    bool run();

private:
    void scan(const std::string& folder, const std::string& own_name, int depth);
    void find_pages(const std::string& folder);
    const t_projectcategory* category_of(const std::string& folder, const std::string& name) const;
    bool move(const std::string& folder, const std::string& name, const t_projectcategory& category);
    bool set_duplicate_apart(const std::string& file, const std::string& name);

    t_project* m_project;
    std::string m_root;
    Organizing m_files;
    std::string m_dated_name = dated_folder_name();
    CategoryFolders m_targets;
    std::unordered_set<std::string> m_staying;      // full names
    std::vector<std::string> m_moved;               // own names
    bool m_has_removed_folders = false;
};

bool stays(const std::string& file)
{
    error("project: %s stays where it is, as it can't be moved (%s)", file.c_str(), std::strerror(errno));
    return false;
}

bool Pass::run()
{
    find_pages(m_root);
    scan(m_root, m_project->name->name, 0);
    if (m_moved.empty() && !m_has_removed_folders)
        return false;
    project_rebuildcache(m_project);
    for (auto& name : m_moved)
        if (auto* item = project_finditem(m_project, name))
            project_relocateitem(m_project, item);
    m_project->refresh.set();
    return true;
}

void Pass::scan(const std::string& folder, const std::string& own_name, int depth)
{
    FolderContents contents(folder);
    std::erase_if(contents.folders,
        [&](auto& name) { return name == consolidation_folder_name || !may_change_subfolder(folder + '/' + name); });
    for (auto& name : contents.folders)
        scan(folder + '/' + name, name, depth + 1);
    for (auto& name : contents.files) {
        auto* category = category_of(folder, name);
        if (!category || own_name == category->folder_name || (depth == 1 && project_categorynamed(own_name) == category))
            continue;
        if (move(folder, name, *category))
            m_moved.push_back(name);
    }
    for (auto& name : contents.folders)
        if (project_categorynamed(name) && rmdir((folder + '/' + name).c_str()) == 0)
            m_has_removed_folders = true;
}

// A page stays where it is, with all that it names.
void Pass::find_pages(const std::string& folder)
{
    FolderContents contents(folder);
    for (auto& name : contents.files) {
        auto page = folder + '/' + name;
        auto files = is_web_page(name) ? files_of_page(page, m_root) : std::vector<std::string>();
        m_staying.insert(files.begin(), files.end());
        if (!files.empty())
            m_staying.insert(page);
    }
    for (auto& name : contents.folders)
        if (auto inner = folder + '/' + name; may_change_subfolder(inner))
            find_pages(inner);
}

// Null for a file that this pass has nothing to do with.
const t_projectcategory* Pass::category_of(const std::string& folder, const std::string& name) const
{
    auto file = folder + '/' + name;
    if (is_projects_own_file(name) || m_staying.contains(file)
        || (m_files == Organizing::ITEMS && !project_finditem(m_project, name)) || !is_plain_file(file))
        return nullptr;
    t_symbol* kind = nullptr;
    filekind_getname(file.c_str(), 0, &kind);
    return project_categoryforkind(kind);
}

bool Pass::move(const std::string& folder, const std::string& name, const t_projectcategory& category)
{
    auto file = folder + '/' + name;
    auto& target = m_targets[category];
    if (target.name().empty())
        return stays(file);
    auto namesake = target.namesake_of(name);
    if (namesake.empty()) {
        auto texts = texts_of_file(file);
        if (!target.receive(file, name))
            return stays(file);
        for (auto* text : texts)      // or they would be saved to the old place
            text->set_file(name.c_str(), path_newid(target.name()));
        return true;
    }
    if (real_name(namesake) == real_name(file))      // a link to this very file
        return false;
    if (are_identical(file, namesake)) {
        post_warn("Multiple identical files named %s were found in the project folder. Merged to %s.", name.c_str(),
            category.folder_name);
        return unlink(file.c_str()) == 0 || stays(file);
    }
    if (folder == m_root)
        return set_duplicate_apart(file, name);
    object_bug(m_project,
        "Multiple files named %s were found in the project folder (this one in %s). Please remove or rename any unused copies.",
        name.c_str(), category.folder_name);
    return false;
}

bool Pass::set_duplicate_apart(const std::string& file, const std::string& name)
{
    auto folder = make_subfolder(m_root, "duplicates");
    if (!folder.empty())
        folder = make_subfolder(folder, m_dated_name);
    if (folder.empty() || !move_to_free_name(file, folder))
        return stays(file);
    post_warn("Multiple files named %s were found in the project folder. The copy in the root was disabled to %s.", name.c_str(),
        m_dated_name.c_str());
    return true;
}

}

bool is_projects_own_file(std::string_view name)
{
    auto key = name_key(name);
    return key == open_actions_name || key.find(project_suffix) != key.npos;
}

bool may_change_subfolder(const std::string& folder)
{
    if (is_skipped_project_folder(std::string_view(folder).substr(folder.rfind('/') + 1)))
        return false;
    auto files = FolderContents(folder).files;
    return std::ranges::none_of(files, [](auto& name) { return name_key(suffix_of(name)) == project_suffix; });
}

TargetFolder& CategoryFolders::operator[](const t_projectcategory& category)
{
    auto& target = m_folders[category.index()];
    if (!target || target->name().empty())
        target.emplace(make_subfolder(m_root, category_folder_name(m_root, category)));
    return *target;
}

std::string category_folder_name(const std::string& project_folder, const t_projectcategory& category)
{
    auto name = project_folder + '/' + category.folder_name;
    return correct_case(name) ? name.substr(name.rfind('/') + 1) : category.folder_name;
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

bool project_organize(t_project* x, Organizing files)
{
    if (x->use == ProjectUse::COPY || !project_maymovefiles(x, false))
        return false;
    t_pathid folder = project_getprojectfolder(x);
    if (is_in_collection(full_name_in(folder, "")))
        files = Organizing::ITEMS;
    OwnChanges changes(x);
    return Pass(x, folder, files).run();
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
