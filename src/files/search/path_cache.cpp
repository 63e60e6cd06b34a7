#include "files/search/path_cache.h"

#include <unordered_set>

#include "files/paths/names.h"

t_folder_entry::t_folder_entry(t_pathcache_fast* cache, t_pathid path)
    : cache(cache)
    , path(path)
    , watcher(filewatcher_new(this, path, ""))
{
    filewatcher_start(watcher);
}

void t_folder_entry::closed() { object_free(watcher); }

void t_folder_entry::filechanged(const char*, int32_t path)
{
    if (cache && cache->changed)
        cache->changed(cache->argument, t_pathid(path));
}

void t_pathcache_fast::closed()
{
    for (auto& [path, folder] : folders)
        object_free(folder);
    folders.clear();
}

// Starts a watcher for each folder, on the main thread, which alone may start watchers.
void t_pathcache_fast::watch_folders()
{
    auto present = index.folders();
    for (auto path : present)
        if (auto& folder = folders[path]; !folder)
            folder = kiv::make<t_folder_entry>(this, path);
    if (folders.size() == present.size())
        return;
    std::unordered_set<t_pathid> wanted(present.begin(), present.end());
    std::erase_if(folders, [&](auto& entry) {
        bool has_gone = !wanted.contains(entry.first);
        if (has_gone)
            object_free(entry.second);
        return has_gone;
    });
}

t_pathcache_fast* pathcache_fast_new() { return kiv::make<t_pathcache_fast>(); }

int32_t pathcache_fast_addfolder(t_pathcache_fast* cache, t_pathid path)
{
    if (!cache->index.add(path))
        return -1;
    cache->watch_folders();
    return 0;
}

int32_t pathcache_fast_lookup(
    t_pathcache_fast* cache, const char* name, t_pathid* path, t_fileinfo* info, const uint32_t* types, int32_t count)
{
    FoundFile found;
    if (!cache->index.find(name, types_of(types, count), found))
        return -1;
    *path = found.path;
    if (info)
        *info = { found.type, 0 };
    return 0;
}

void pathcache_initclass()
{
    filewatcher_initclass();
    kiv::Class<t_pathcache_fast>("pathcache_fast", sym::nobox);
    kiv::Class<t_folder_entry>("folder_entry", sym::nobox).raw<&t_folder_entry::filechanged>("filechanged");
}
