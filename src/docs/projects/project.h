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
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "docs/project_files/lookup.h"
#include "docs/project_files/search_entries.h"
#include "docs/project_items/item_list.h"
#include "docs/projects/window.h"

struct ListedFile;
enum class Consolidation;
class ConsolidationPlan;
using FileNames = std::unordered_set<std::string>;

// What a project does by itself once it is read.
enum class ProjectUse {
    ORDINARY,
    UNOPENED,      // its items stay closed
    COPY           // it also runs no open actions, watches nothing and doesn't organise its folder
};

// With "add", "delete" and "modified", for whoever is attached to a project.
struct t_projectitemdescription {
    const char* name;
    t_pathid path;      // 0 when the file was not found
};

// What the document says of a project besides its files, and its inspector shows.
struct ProjectSettings {
    t_datetime creation_date {}, modification_date {};
    char preferlocal = 1;
    char autoorganize = 1;
    char hideprojectwindow = 0;
    char showdependencies = 1;
    char autolocalize = 0;
    char detailsvisible = 0;                  // in its window
    t_rect view_rect { 0, 0, 300, 500 };      // of its window
};

class t_project : public kiv::Object, public ProjectSettings {
public:
    static void add_attributes(kiv::Class<t_project>& c);
    static t_project* create(t_symbol* name, int32_t path, kiv::Optional<int32_t> does_not_open);
    t_project(t_symbol* name, t_pathid path, ProjectUse use);
    void closed();
    void notify(t_symbol*, t_symbol* message, t_object* sender, void* data);

    t_symbol* name() const { return m_name; }
    ProjectUse use() const { return m_use; }
    ProjectWindow& window() const { return *m_window; }
    void refresh() { m_refresh.set(); }      // what the window shows
    bool has_open_patcher() const { return m_open_patchers != 0; }
    bool is_used() const { return m_window->is_open() || has_open_patcher(); }
    void free_when_unused();      // later, if it still isn't used then

    // ---- where it lies ----

    t_pathid path() const { return m_path; }      // of the document's folder; 0 or embedded_path without one
    bool has_path();
    t_pathid project_folder();      // 0 without one
    std::string folder_name();

    // False in a folder that holds more than the project. The user hears of that once, or whenever something was asked for. Then it is
    // also false, and he hears why, when the folder has gone or none of the items is there.
    bool may_move_files(bool is_asked_for);

    // ---- its document (document.cpp) ----

    t_dictionary* serialize();      // the caller's
    void deserialize(t_dictionary* d);
    void read();      // looks around in its folder, and reads the document there; one that can't be read changes nothing
    bool has_new_document() const;      // since it was read

    // ---- its items (items.cpp); whoever is attached to the project hears "add", "delete" and "modified" ----

    const ItemList& items() const { return m_items; }
    t_projectitem* find_item(std::string_view name) const { return m_items.find(name); }
    std::optional<LocatedFile> locate(t_projectitem* item);

    // Locates a listed item again, if need be in a second folder, and notes whether it is missing and what kind it has.
    void locate_again(t_projectitem* item, t_pathid second_chance = 0);
    void locate_all();      // again, after a look at the folders

    // An item that has the name, kind and scope of the file that was found for it, or is marked as missing. The path is a hint.
    // Null for a file inside a collective, and, with an error, for a name that is no plain file name.
    OwnedItem make_item(const ItemSettings& settings);

    // Lists an item under the category of its kind, at the index or else at the end, and watches its file. An item of the same name
    // that is listed already is answered in its place. Null, with an error, for a kind that has no category.
    t_projectitem* list_item(OwnedItem item, int32_t index = -1);
    void move_item(t_projectitem* item, int32_t index) { m_items.move(item, *item->category, index); }

    // Adds a file behind the index, or at the end; 1 when there is a new item.
    int32_t add_file(const char* name, t_pathid path, int32_t index = -1, t_projectitem** added = nullptr);
    int32_t add_folder(t_pathid path);      // with its subfolders; -1 when it can't be read

    // An item that others need only becomes implicit, unless `is_forced`. Implicit items that nothing needs any more go as well.
    void remove_item(t_projectitem* item, bool is_forced = false);
    void tell_of_item(t_symbol* message, const t_projectitem* item);

    // ---- the files that its patchers need (dependencies.cpp) ----

    void scan_dependencies(t_projectitem* item);
    void rescan_dependencies(t_projectitem* item);      // also drops those that it no longer has
    void show_dependencies(bool are_shown);
    void update_dependencies(t_projectitem* item);      // closes its patcher meanwhile; no file changes

    // ---- opening and closing (opening.cpp) ----

    // Any item, and the project itself, may have been freed when these two return.
    int32_t open_item(t_projectitem* item);      // 1 when something was opened
    bool close_item(t_projectitem* item);        // false when its patcher stays open
    void open_item_later(t_symbol* name);

    // Closes the patchers of all items and notes their names, so that they can be opened again. False when the user keeps one open, or when
    // the project has gone.
    bool close_patchers(std::vector<t_symbol*>& closed);

    // Makes the patcher the item's open one: it belongs to the project and keeps it alive.
    void adopt_patcher(t_projectitem* item, t_object* patcher);

    // The project lets go of the item's patcher, also when that stays open.
    void abandon_patcher(t_projectitem* item, bool closes = true);

    void add_existing_file();
    void add_new_file(const t_projectcategory* category);      // null: the dialog begins in the project folder

    void run_open_actions_later();      // the messages in the project folder's "openactions.txt"
    void show_open_actions();

    // ---- looking for files ----

    ProjectFiles files();      // for any thread
    SearchCache& search_cache() { return m_search_cache; }
    SearchEntries& search_entries() { return m_search_entries; }
    void rebuild_search();
    void follow_search_entries();      // after a change: items may be found now, or elsewhere, or no longer
    void show_search_paths();

    // ---- its folder (organizing.cpp, consolidation.cpp, local_copies.cpp) ----

    bool organize(Organizing files);             // answers whether anything was moved
    void allow_organizing(bool is_allowed);      // by the user
    void keep_organized(Organizing files);       // a pass, or no more watching, as "autoorganize" says
    void watch_folders();
    void unwatch_folders();
    const auto& folder_watchers() const { return m_folder_watchers; }
    void file_changed(const char* name);      // an item's file, or the project folder when the name is empty

    // Asks before it sets anything aside, and before it closes any patcher. False when it was refused, or when a file could not be copied
    // or moved; an error has said which.
    bool consolidate(Consolidation aim);

    t_pathid category_folder(const t_projectcategory& category);      // made when it is missing; 0 when that fails

    // Answers the category's folder, or 0 with an error posted.
    t_pathid copy_into_category(const t_projectcategory& category, const char* name, t_pathid folder);

    // Makes a local item global, or a global one local. The latter is copied when the project has no such file.
    void switch_scope(t_projectitem* item);

    // Copies the item's file into the project. An older version there is set aside.
    void make_local_copy(t_projectitem* item);

    // Asks for a name and writes an archive. The project and its folder stay as they are: a copy is consolidated and packed.
    void take_snapshot();

    // ---- devices (devices.cpp) ----

    bool is_device();
    t_object* device_patcher() const { return m_device_patcher; }
    void set_device_patcher(t_object* patcher) { m_device_patcher = patcher; }

    // The device's file up to the end of its patcher. Nothing when it can't be read, or has no patcher near its beginning.
    std::optional<std::string> device_bytes();

private:
    void read_document();
    bool read_name(t_dictionary* d);
    void read_search_entries(t_dictionary* d);
    void read_item(const ItemSettings& settings);
    void read_contents(t_dictionary* d);
    std::optional<LocatedFile> find_file(t_projectitem* item);
    void set_scope(t_projectitem* item, bool is_local, t_pathid pin);
    void watch_item(t_projectitem* item);      // locates it, and hears of changes to its file; one in no folder is not watched
    void unwatch_item(t_projectitem* item);
    void free_items(const std::vector<t_projectitem*>& items);
    void drop_unneeded(std::vector<t_projectitem*> doubtful);
    t_object* let_go(t_projectitem* item);       // answers the item's patcher, of whose end the project won't hear any more
    void forget_patcher(t_object* patcher);      // which has ended
    void update_path_ids();
    void tell_of_namesakes(const std::vector<const ListedFile*>& namesakes);
    void tell_of_missing(const t_projectitem* known);
    void remove_unfinished_copies();      // of programs that were ended by force
    bool has_lost_link(bool is_asked_for);
    ConsolidationPlan plan_consolidation(Consolidation aim, std::optional<FileNames> may_go);
    bool ask_what_may_go(Consolidation aim, std::optional<FileNames>& may_go);
    bool carry_out(Consolidation aim, std::optional<FileNames> may_go);
    void refresh_window() { m_window->refresh(); }

    t_symbol* m_name;
    t_pathid m_path;
    ProjectUse m_use;
    int64_t m_document_time = 0;      // of the document as it was read

    ItemList m_items;
    int32_t m_open_patchers = 0;
    t_object* m_device_patcher = nullptr;

    SearchEntries m_search_entries;
    SearchCache m_search_cache;
    t_object* m_search_window = nullptr;

    std::array<t_filewatcher*, 6> m_folder_watchers {};
    struct ItemWatcher* m_item_watcher = nullptr;
    bool m_waits_to_organize = false;        // the document says so, but the user has to allow it
    bool m_has_refused_tidying = false;      // the user was told that the folder is left as it is
    std::string m_known_lost_link;           // the same

    std::unique_ptr<ProjectWindow> m_window;
    kiv::QueueElement m_refresh { this, kiv::method<&t_project::refresh_window> };
};

inline bool is_project(const void* x) { return x && object_class(x) == kiv::class_of<t_project>; }

std::string project_documentname(t_symbol* name);

void project_initclass();
void project_shutdown();      // frees the open projects, and removes default folders that are empty

// Makes a project and reads its document, unless the path is embedded_path. Null, with the reason posted, when it is refused.
t_project* project_new(t_symbol* name, t_pathid path, ProjectUse use);

// Opens the document of this file name. Its window comes up behind its patchers, unless it is to be hidden and a patcher opens. A
// project that is open already is answered again, but read anew when it has no open patcher and the document has changed.
t_project* project_open(const char* file_name, t_pathid path);
