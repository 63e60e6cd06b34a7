#include "files/search/search_path.h"

#include <kiv/post.h>

#include <sys/stat.h>

#include <algorithm>
#include <atomic>

#include "core/atoms/atom.h"
#include "core/hooks.h"
#include "core/plugins/classic.h"
#include "files/database/database.h"
#include "files/formats/collective.h"
#include "files/formats/file_types.h"
#include "files/hooks.h"
#include "files/paths/names.h"
#include "files/paths/places.h"
#include "files/paths/url.h"
#include "files/preferences/preferences.h"
#include "files/search/asking.h"
#include "files/search/object_names.h"
#include "files/search/path_cache.h"
#include "files/search/planned_view.h"

namespace {

struct Root {
    t_pathid path;
    bool with_subfolders;
};

std::vector<Root> roots;                       // what the search list was built from
std::vector<Root> own_roots;                   // the first of them, which belong to the program
t_pathcache_fast* cache = nullptr;             // once it is built
std::atomic<t_pathid> default_folder = 0;      // that of the document opened last

void folder_changed(void*, t_pathid)
{
    cache->index.refresh();
    cache->watch_folders();
    pathcache_markoutdated();
}

// A folder is found only when this type is asked for; its name is empty then, as the path id says it all.
bool wants_folders(Types types) { return std::find(types.begin(), types.end(), folder_type) != types.end(); }

bool find_with_types(const std::string& full_name, Types types, FoundFile& found)
{
    FilePlace place;
    if (!place_of(full_name, place))
        return false;
    if (place.name.empty()) {
        found = { place.path, {}, folder_type };
        return wants_folders(types);
    }
    if (struct stat file; stat(full_name.c_str(), &file) == 0 && (S_ISFIFO(file.st_mode) || S_ISSOCK(file.st_mode)))
        return false;      // whoever opens a pipe waits until somebody writes into it
    uint32_t type = type_of_file(full_name, types);
    if (type == 0 && !types.empty())
        return false;
    found = { place.path, place.name, type };
    return true;
}

// Finds a file by its full name, as it is or completed with a suffix.
bool find_full_name(std::string full_name, Types types, FoundFile& found)
{
    t_pathid folder = path_findid(folder_of(full_name));
    if (auto* planned = PlannedView::of(folder); planned && !is_folder(full_name))
        return planned->find_beside(folder, last_component(full_name), types, found);
    if (correct_case(full_name) && find_with_types(full_name, types, found))
        return true;
    if (type_of_suffix(suffix_of(full_name), types) != 0)
        return false;
    for (uint32_t type : types) {
        for (auto* format : formats_of_type(type)) {
            auto completed = full_name + format->suffix->name;
            if (!(format->flags & FORMAT_HIDDEN) && correct_case(completed) && find_with_types(completed, types, found))
                return true;
        }
    }
    return false;
}

// "folder/file" is in the base folder, or in any folder of the search path that has such a folder.
bool find_relative(const std::string& name, t_pathid base, Types types, FoundFile& found)
{
    if (auto* entry = path_indexlookup(base); entry && find_full_name(full_name_in(entry->id, name), types, found))
        return true;
    size_t slash = name.find('/');
    if (!cache || slash == name.npos || slash + 1 == name.size())
        return false;
    auto folders = cache->index.find_folders(std::string_view(name).substr(0, slash));
    return std::any_of(folders.begin(), folders.end(),
        [&](t_pathid folder) { return find_full_name(full_name_in(folder, name.substr(slash + 1)), types, found); });
}

t_pathid first_folder(std::string_view name)
{
    auto folders = cache ? cache->index.find_folders(name) : std::vector<t_pathid>();
    return folders.empty() ? t_pathid(0) : folders.front();
}

bool find_in_search_list(std::string_view name, Types types, FoundFile& found, uint32_t renewals)
{
    if (!cache)
        return false;
    if (cache->index.find(name, types, found, renewals))
        return true;
    if (t_pathid folder = wants_folders(types) ? first_folder(name) : t_pathid(0); folder != 0) {
        found = { folder, {}, folder_type };
        return true;
    }
    if (!searches_thoroughly || !searches_for_missing)
        return false;
    cache->index.read_again();
    return cache->index.find(name, types, found);
}

void post_list(const char* title, const t_pathlist& list)
{
    post("%s", title);
    for (auto path : list.folders)
        if (auto* entry = path_indexlookup(path))
            post(" %s", entry->name.c_str());
}

}

SearchPaths& search_paths()
{
    static auto& paths = *new SearchPaths;
    return paths;
}

// The application's own files lie beside it, or where it was installed.
void path_init()
{
    hooks.load_class = load_class_from_file;
    auto application = path_application();
    path_setdefault(application);
    path_build(application, false);
    // The folders beside the program come first: where they are links into "resources", searches then name them as
    // path_sysnameinpath does.
    for (auto folder : { "plugins", "interfaces", "object-prototypes", "docs", "init", "resources", "../resources", "examples",
             "../examples", "../share/kivrt" })
        if (t_pathid path; path_subfolderid(application, folder, &path) == 0)
            path_build(path, true);
    search_paths().startup = search_paths().search;
    own_roots = roots;
    is_standalone = path_fileexists(standalone_name().c_str(), application);
}

// ---- lists -------------------------------------------------------------------------------------------------------
bool path_list_add(t_pathlist& list, t_pathid path)
{
    if (std::find(list.folders.begin(), list.folders.end(), path) != list.folders.end())
        return false;
    list.folders.push_back(path);
    return true;
}

int32_t path_getnext(t_pathlist* list, t_pathid* path) noexcept
{
    if (!list)
        return -1;
    auto& folders = list->folders;
    auto next = *path == 0 ? folders.begin() : std::find(folders.begin(), folders.end(), *path);
    if (*path != 0 && next != folders.end())
        ++next;
    if (next == folders.end())
        return -1;
    *path = *next;
    return 0;
}

int16_t defvolume() noexcept
{
    t_pathid first = 0;
    path_getnext(&search_paths().default_, &first);
    return first;
}

t_pathlist* path_getsearchlist() noexcept
{
    auto& search = search_paths().search;
    if (cache)
        search.folders = cache->index.folders();
    return &search;
}

t_pathid path_getdefault() noexcept { return default_folder; }

void path_setdefault(t_pathid path) noexcept
{
    if (path < 0 && default_folder.exchange(path) != path)
        search_paths().default_.folders = { path };
}

void path_build(t_pathid path, bool with_subfolders)
{
    if (path >= 0)
        return;
    std::erase_if(roots, [=](auto& root) { return root.path == path; });
    roots.push_back({ path, with_subfolders });
    path_list_add(search_paths().search, path);
    if (cache && cache->index.add(path, with_subfolders))
        cache->watch_folders();
    pathcache_markoutdated();
    file_hooks.search_path_changed();
}

void path_searchlist_remove(t_pathid path, bool with_subfolders)
{
    std::erase_if(roots, [=](auto& root) { return root.path == path; });
    std::erase(search_paths().search.folders, path);
    if (auto* entry = path_indexlookup(path))
        pathcache_forgetfolder(entry->name, with_subfolders);
    if (!cache)
        return;
    cache->index.remove(path, with_subfolders);
    cache->watch_folders();
    file_hooks.search_path_changed();
}

void path_buildcache()
{
    if (cache)
        return;
    auto* made = pathcache_fast_new();
    for (auto& root : roots)
        made->index.add(root.path, root.with_subfolders);
    cache = made;
    cache->changed = folder_changed;
    cache->watch_folders();
}

void path_poststartuppath()
{
    for (auto path : search_paths().startup.folders)
        if (auto* entry = path_indexlookup(path))
            post("%s", entry->name.c_str());
}

void path_postlists()
{
    path_getsearchlist();
    auto& paths = search_paths();
    post("-- startup paths:");
    path_poststartuppath();
    post_list("-- search paths:", paths.search);
    post_list("-- help paths:", paths.help);
    post_list("-- action paths:", paths.action);
    post_list("-- current default paths:", paths.default_);
}

// What is kept must not depend on where the program is started.
static t_symbol* full_folder_name(t_symbol* folder)
{
    FilePlace place;
    bool is_there = *folder->name && place_of(with_slashes(folder->name), place) && place.name.empty();
    return is_there ? gensym(path_indexlookup(place.path)->name.c_str()) : folder;
}

void searchpath_setfrommessage(bool with_subfolders, int32_t argc, const t_atom* argv)
{
    int32_t slot = -1;
    if (argc > 0 && argv->type == ATOM_LONG) {
        slot = argv->l;
        --argc;
        ++argv;
    }
    if (argc < 1)
        return;
    search_folder(atom_getsym(argv), with_subfolders);
    path_setprefstring(slot, full_folder_name(atom_getsym(argv + (argc > 1))), with_subfolders);
}

void search_folder(t_symbol* folder, bool with_subfolders)
{
    FilePlace place;
    if (*folder->name && place_of(with_slashes(folder->name), place) && place.name.empty())
        path_build(place.path, with_subfolders);
}

void helppath_set(t_symbol* folder)
{
    FilePlace place;
    if (place_of(with_slashes(folder->name), place) && place.name.empty())
        search_paths().help.folders = { place.path };
}

// ---- looking up --------------------------------------------------------------------------------------------------
static bool says_where(std::string_view name) { return name.find('/') != name.npos || name == "~"; }

static bool is_searchable(std::string_view name) { return !name.empty() && name.find('\0') == name.npos; }

// Looks in the search list, and for a name with folders also from the base folder on.
static bool find_on_disk(std::string_view name, t_pathid base, Types types, FoundFile& found, uint32_t renewals)
{
    if (!says_where(name)) {
        if (find_in_search_list(name, types, found, renewals))
            return true;
        if (name.find_first_of("\\:") == name.npos)
            return false;
    }
    auto path_name = with_slashes(name);
    return is_full_name(path_name) ? find_full_name(path_name, types, found) : find_relative(path_name, base, types, found);
}

static bool find_in_collectives(std::string_view name, Types types, FoundFile& found)
{
    return is_searchable(name) && !says_where(name) && collectives_find(name, types, found);
}

bool locatefile_globally(std::string_view name, Types types, FoundFile& found, uint32_t renewals)
{
    return find_in_collectives(name, types, found)
        || (is_searchable(name) && find_on_disk(name, path_application(), types, found, renewals));
}

// The last document stands in for it.
static bool has_no_folder(const Asker& asker) { return asker.places.empty() && !asker.project; }

// "folder/file" begins in the folder of whoever asks, and so does the name of a folder.
static bool find_from_folders(const Asker& asker, std::string_view name, Types types, FoundFile& found)
{
    auto path_name = with_slashes(name);
    auto has_file = [&](t_pathid folder) { return folder < 0 && find_full_name(full_name_in(folder, path_name), types, found); };
    if (is_full_name(path_name))
        return false;
    return (has_no_folder(asker) && has_file(asker.document)) || std::ranges::any_of(asker.places, [&](const Place& place) {
        return has_file(place.folder) || has_file(place.project);
    });
}

bool locate_for(const Asker& asker, std::string_view name, Types types, FoundFile& found, uint32_t renewals)
{
    bool begins_with_folder = says_where(name);
    if ((begins_with_folder || wants_folders(types)) && find_from_folders(asker, name, types, found))
        return true;
    if (begins_with_folder && find_on_disk(name, asker.document, types, found, renewals))
        return true;
    auto has_file = [&](const Place& place) {
        return place.project != 0 ? file_hooks.find_in_project(place, name, types, found)
                                  : find_beside(place.folder, name, types, found, renewals);
    };
    if (has_no_folder(asker) ? has_file({ asker.document }) : std::ranges::any_of(asker.places, has_file))
        return true;
    if (asker.project ? file_hooks.locate_for_project(asker.project, name, types, found)
                      : !begins_with_folder
                && (collectives_find(name, types, found) || find_on_disk(name, asker.document, types, found, renewals)))
        return true;
    return asker.own == 0 && !has_no_folder(asker)
        && has_file({ asker.document });      // where an untitled document's files are written
}

static bool locate(std::string_view name, Types types, FoundFile& found)
{
    if (!is_searchable(name))
        return false;
    if (is_standalone && !says_where(name) && collectives_find(name, types, found))
        return true;
    uint32_t renewals = take_folder_reports();
    return locate_for(asker_now(renewals), name, types, found, renewals);
}

int32_t locatefile_extended(char* name, t_pathid* path, uint32_t* type, const uint32_t* types, int32_t count) noexcept
{
    FoundFile found;
    if (!locate(name, types_of(types, count), found))
        return -1;
    put_name(name, found.name);
    *path = found.path;
    if (type)
        *type = found.type;
    return 0;
}

int32_t nameinpath(const char* name, t_pathid* path) noexcept
{
    FoundFile found;
    *path = first_folder(name);
    if (*path == 0 && locate(name, {}, found) && name_key(found.name) == name_key(last_component(name)))
        *path = found.path;
    return *path != 0 ? 0 : -1;
}

int32_t path_sysnameinpath(const char* name, t_pathid* path) noexcept
{
    t_pathid application = path_application(), support;
    if (path_subfolderid(application, name, path) == 0)
        return 0;
    if (path_subfolderid(application, "support", &support) == 0 && path_subfolderid(support, name, path) == 0)
        return 0;
    *path = first_folder(name);
    if (*path != 0)
        return 0;
    for (auto& root : roots)      // before the cache is there
        if (!cache && path_subfolderid(root.path, name, path) == 0)
            return 0;
    return -1;
}

int32_t path_tofileurl(const char* name, char* url) noexcept
{
    std::string_view given(name);
    size_t end = std::min(given.find_first_of("#?"), given.size());
    FoundFile found;
    *url = 0;
    if (!locate(given.substr(0, end), {}, found))
        return -1;
    auto folder = is_collective(found.path) ? collective_unpacked(found.path) : full_name_in(found.path, "");
    if (folder.empty())
        return -1;
    auto result = "file://" + percent_encoded(folder + (folder.ends_with('/') ? "" : "/") + found.name);
    return put_name(url, result.append(given.substr(end))) ? 0 : -1;
}

static bool is_own_folder(const PathEntry& folder)
{
    return std::ranges::any_of(own_roots, [&](auto& root) {
        auto& name = path_indexlookup(root.path)->name;
        return folder.id == root.path || (root.with_subfolders && folder.name.starts_with(name + '/'));
    });
}

bool locate_own_file(std::string_view name, Types types, FoundFile& found)
{
    return cache && is_searchable(name) && cache->index.find(name, types, found, take_folder_reports(), is_own_folder);
}

bool locate_own_file_first(std::string_view name, Types types, FoundFile& found)
{
    return locate_own_file(name, types, found) || locate(name, types, found);
}

std::vector<std::string> searchpath_basenames(Types types)
{
    auto names = base_names_beside(asker_now(), types);
    if (cache)
        std::ranges::move(cache->index.base_names(types), std::back_inserter(names));
    return names;
}
