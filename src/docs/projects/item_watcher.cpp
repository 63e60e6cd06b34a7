// Sends a project "filechanged" with an item's name when that item's file has changed. There is one file watcher for each folder
// that holds items, since a project may have thousands of them.
#include <algorithm>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "docs/project_files/lookup.h"
#include "docs/project_files/search_entries.h"
#include "docs/projects/organizing.h"
#include "docs/projects/project.h"
#include "files/io/file_watcher.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "system/events/event_context.h"

struct ItemWatcher : kiv::Object {
    explicit ItemWatcher(t_project* project)
        : m_project(project)
    {
    }
    void closed();
    void add(const t_projectitem* item, const FoundFile& file);
    void remove(const t_projectitem* item);
    void folder_changed(const char*, int32_t path);

private:
    struct File {
        std::vector<t_pathid> folders;      // its own, and those above it up to the project's
        std::string full_name;
        int64_t time = 0;
    };
    struct Folder {
        t_filewatcher* watcher = nullptr;
        size_t file_count = 0;
    };

    t_project* m_project;
    std::unordered_map<const t_projectitem*, File> m_files;
    std::unordered_map<t_pathid, Folder> m_folders;
};

void ItemWatcher::closed()
{
    for (auto& [path, folder] : std::exchange(m_folders, {}))
        object_free(folder.watcher);
}

// A file that is watched already keeps its time, so that a change which has yet to be reported is not forgotten.
void ItemWatcher::add(const t_projectitem* item, const FoundFile& found)
{
    File file { { found.path }, full_name_in(found.path, found.name) };
    if (auto old = m_files.find(item); old != m_files.end() && old->second.full_name == file.full_name)
        return;
    remove(item);
    auto root = full_name_in(m_project->project_folder(), "");
    for (auto folder = folder_of(file.full_name); folder.size() > root.size() && is_in_folder(root, folder);)
        file.folders.push_back(path_newid(folder = folder_of(folder)));
    for (auto path : file.folders)
        if (auto& folder = m_folders[path]; folder.file_count++ == 0) {
            folder.watcher = filewatcher_new(this, path, "");
            filewatcher_start(folder.watcher);
        }
    file_time(file.full_name, file.time);
    m_files.emplace(item, std::move(file));
}

void ItemWatcher::remove(const t_projectitem* item)
{
    auto file = m_files.extract(item);
    if (!file)
        return;
    for (auto path : file.mapped().folders)
        if (auto folder = m_folders.find(path); --folder->second.file_count == 0) {
            object_free(folder->second.watcher);
            m_folders.erase(folder);
        }
}

void ItemWatcher::folder_changed(const char*, int32_t path)
{
    std::vector<t_symbol*> changed;
    for (auto& [item, file] : m_files)
        if (std::ranges::count(file.folders, t_pathid(path))) {
            int64_t time = 0;      // of a file that has gone
            if (!file_time(file.full_name, time))
                time = 0;
            if (std::exchange(file.time, time) != time)
                changed.push_back(item->name);
        }
    auto is_elsewhere = [&](auto& entry) {
        auto* item = entry.first;
        return entry.second.time == 0 && !std::ranges::count(changed, item->name)
            && project_cachelookup(m_project->files(), item->name->name);
    };
    if (std::ranges::any_of(m_files, [](auto& entry) { return entry.second.time == 0; })) {
        m_project->rebuild_search();
        for (auto& entry : m_files)
            if (is_elsewhere(entry))
                changed.push_back(entry.first->name);
    }
    auto* project = m_project;      // whoever hears of a change may free it, and this watcher with it
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    for (auto* name : changed)
        if (is_object(project))
            project->file_changed(name->name);
}

void t_project::watch_item(t_projectitem* item)
{
    auto file = locate(item);
    if (!file && item->is_missing && m_use != ProjectUse::COPY)
        return;      // one that is watched already may come back
    if (!file || file->path >= 0 || m_use == ProjectUse::COPY)
        return unwatch_item(item);
    if (!m_item_watcher)
        m_item_watcher = kiv::make<ItemWatcher>(this);
    m_item_watcher->add(item, *file);
}

void t_project::unwatch_item(t_projectitem* item)
{
    if (m_item_watcher)
        m_item_watcher->remove(item);
}

void project_itemwatcher_initclass()
{
    kiv::Class<ItemWatcher>("project_itemwatcher", sym::nobox).raw<&ItemWatcher::folder_changed>("filechanged");
}
