// The search path's index of files, which notifies its owner when one of its folders changes.
#pragma once

#include <kiv/box.h>

#include <unordered_map>

#include "files/io/file_watcher.h"
#include "files/search/file_index.h"

struct t_folder_entry;

struct t_pathcache_fast : kiv::Object {
    void closed();
    void watch_folders();

    FileIndex index;
    void (*changed)(void* argument, t_pathid path) = nullptr;      // on the main thread
    void* argument = nullptr;
    std::unordered_map<t_pathid, t_folder_entry*> folders;
};

// The owner of the watcher for one folder of a cache.
struct t_folder_entry : kiv::Object {
    t_folder_entry(t_pathcache_fast* cache, t_pathid path);
    void closed();
    void filechanged(const char* name, int32_t path);

    t_pathcache_fast* cache;
    t_pathid path;
    t_filewatcher* watcher;
};

t_pathcache_fast* pathcache_fast_new();
int32_t pathcache_fast_addfolder(t_pathcache_fast* cache, t_pathid path);
int32_t pathcache_fast_lookup(
    t_pathcache_fast* cache, const char* name, t_pathid* path, t_fileinfo* info, const uint32_t* types, int32_t count);

void pathcache_initclass();
