#include <kiv/linklist.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <utility>

#include "core/hooks.h"
#include "core/plugins/plugin.h"
#include "files/hooks.h"
#include "files/io/file_watcher.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "files/preferences/preferences.h"
#include "files/search/search_path.h"

namespace {

std::vector<t_pathid> found;

// The application's "packages", then the user's "Packages".
std::vector<t_pathid> package_folders()
{
    std::vector<t_pathid> folders;
    t_pathid path;
    if (path_sysnameinpath("packages", &path) == 0)
        folders.push_back(path);
    auto own = documents_folder() + "/Kiv/Packages";
    if (FilePlace place; is_folder(own) && place_of(own, place))
        folders.push_back(place.path);
    return folders;
}

// Plug-ins and the programs that a package starts find what lies in its "support".
void offer_support(t_pathid folder)
{
    const char* old = std::getenv("PATH");
    look_for_libraries_in(path_indexlookup(folder)->name);
    auto value = path_indexlookup(folder)->name + (old && *old ? std::string(":") + old : std::string());
    setenv("PATH", value.c_str(), 1);
}

void add_package(t_pathid package)
{
    found.push_back(package);
    path_build(package, true);
    t_pathid support;
    if (path_subfolderid(package, "support", &support) == 0)
        offer_support(support);
}

void look_for_packages()
{
    for (auto folder : package_folders()) {
        auto* items = path_openfolder(folder);
        char name[name_size];
        int32_t is_inner;
        t_pathid package;
        while (path_foldernextfile(items, nullptr, name, &is_inner))
            if (is_inner && path_subfolderid(folder, name, &package) == 0
                && std::find(found.begin(), found.end(), package) == found.end())
                add_package(package);
        path_closefolder(items);
    }
    std::erase_if(found, [](t_pathid package) {
        bool is_gone = !is_folder(path_indexlookup(package)->name);
        if (is_gone)
            path_searchlist_remove(package, true);
        return is_gone;
    });
}

struct PackageWatcher : kiv::Object {
    void filechanged(const char*, int32_t)
    {
        look_for_packages();
        file_hooks.packages_changed();
    }
};

}

void path_initprefs()
{
    static bool is_done = false;
    if (std::exchange(is_done, true))
        return;
    kiv::Class<PackageWatcher>("packagewatcher", sym::nobox).raw<&PackageWatcher::filechanged>("filechanged");
    preferences_preload();
    path_searchprefs();
    look_for_packages();
    auto* watcher = kiv::make<PackageWatcher>();
    for (auto folder : package_folders())
        filewatcher_start(filewatcher_new(watcher, folder, ""));
}

std::vector<t_pathid> folders_of_packages(const char* name, t_pathid base)
{
    std::vector<t_pathid> folders;
    t_pathid path;
    if (base == 1 ? path_sysnameinpath(name, &path) == 0 : base != 0 && path_subfolderid(base, name, &path) == 0)
        folders.push_back(path);
    for (auto package : found)
        if (path_subfolderid(package, name, &path) == 0)
            folders.push_back(path);
    return folders;
}

t_linklist* packages_getsubpathlist(const char* name, t_pathid base) noexcept
{
    auto* list = linklist_new();
    linklist_flags(list, OBJPTR_DATA);
    for (auto path : folders_of_packages(name, base))
        linklist_append(list, reinterpret_cast<void*>(t_word(path)));
    return list;
}
