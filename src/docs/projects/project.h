// A project gathers the files of one piece of work in a folder, lists them as items, and has them found before all others by
// whatever runs for it. Nothing that it does loses a byte of a user's file, or moves one that lies outside its folder. All but
// lookups belongs to the main thread. It lives while its window or a patcher of its items is open.
#pragma once

#include <kiv/box.h>
#include <kiv/filewatcher.h>
#include <kiv/geometry.h>
#include <kiv/queue.h>
#include <kiv/systime.h>

#include <array>
#include <string>
#include <vector>

#include "docs/project_files/search_cache.h"
#include "docs/projects/item_list.h"

// What a project does by itself once it is read.
enum class ProjectUse {
    ORDINARY,
    UNOPENED,      // its items stay closed
    COPY           // it also runs no open actions, watches nothing and doesn't organise its folder
};

struct t_project : kiv::Object {
    static t_project* create(t_symbol* name, int32_t path, kiv::Optional<int32_t> does_not_open);
    t_project(t_symbol* name, t_pathid path, ProjectUse use);
    void closed();
    void notify(t_symbol*, t_symbol* message, t_object* sender, void* data);
    void refresh_view();

    t_symbol* name;
    t_pathid path;      // of the document's folder; 0 or embedded_path without one
    ProjectUse use;
    t_datetime creation_date {}, modification_date {};
    char preferlocal = 1;
    char autoorganize = 1;
    char hideprojectwindow = 0;
    char showdependencies = 1;
    char autolocalize = 0;

    ItemList items;
    int32_t open_patchers = 0;
    int64_t document_time = 0;      // of the document as it was read
    t_object* device_patcher = nullptr;

    std::vector<t_projectsearchpath> search_entries;
    SearchCache search_cache;
    bool are_search_entries_edited = false;
    t_object* search_window = nullptr;

    std::array<t_filewatcher*, 6> folder_watchers {};
    struct ItemWatcher* item_watcher = nullptr;
    bool has_refused_tidying = false;      // the user was told that the folder is left as it is

    t_object* window = nullptr;      // a patcher
    t_object* view_box = nullptr;
    t_object* details_text = nullptr;
    t_object* details_background = nullptr;
    t_rect view_rect { 0, 0, 300, 500 };
    char detailsvisible = 0;
    t_projectitem* cached_selection = nullptr;      // null again when that item is freed
    kiv::QueueElement refresh { this, kiv::method<&t_project::refresh_view> };
};

inline bool is_project(const void* x) { return x && object_class(x) == kiv::class_of<t_project>; }

void project_initclass();
void project_shutdown();      // frees the open projects, and removes default folders that are empty

// Makes a project and reads its document, unless the path is embedded_path. Null, with the reason posted, when it is refused.
t_project* project_new(t_symbol* name, t_pathid path, ProjectUse use);

// Opens the document of this file name. Its window comes up behind its patchers, unless it is to be hidden and a patcher opens. A
// project that is open already is answered again, but read anew when it has no open patcher and the document has changed.
t_project* project_open(const char* file_name, t_pathid path);

// Frees the project later if it has neither a window nor an open patcher then.
void project_freewhenunused(t_project* x);

bool project_has_path(t_project* x);
t_pathid project_getprojectfolder(t_project* x);      // 0 without one
std::string project_foldername(t_project* x);
bool project_isdevice(t_project* x);
t_symbol* project_devicename(t_object* device_patcher);      // empty without one
