#include "docs/project_files/project_around.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "docs/project_files/folder_rules.h"
#include "docs/project_files/users_folders.h"
#include "files/io/folder_watch.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

// A folder in which, or below which, somebody looked for files.
struct KnownFolder {
    bool is_shared = false;      // with others' files, so no project has it for its own
    bool is_volume = false;      // as a whole; its project speaks for its folder of patchers alone
    t_pathid parent = 0;
    std::string document {};      // of the project that it belongs to
    FolderWatch watch {};
    uint32_t seen_renewals = 0;
};

std::mutex& folders_lock = *new std::mutex;
auto& known_folders = *new std::unordered_map<t_pathid, KnownFolder>;
auto& projects_around = *new std::unordered_map<t_pathid, t_pathid>;      // as they were at the last change of any folder
uint32_t known_renewals = 0;

std::string document_in(const std::string& folder)
{
    std::vector<std::string> documents;
    for (Directory directory(folder); auto* entry = directory.next();)
        if (entry->d_type != DT_DIR && is_project_document(entry->d_name))
            documents.push_back(entry->d_name);
    return documents.empty() ? std::string() : std::ranges::min(documents);
}

KnownFolder& known_folder(t_pathid id)
{
    auto [found, is_new] = known_folders.try_emplace(id);
    auto& folder = found->second;
    auto name = full_name_in(id, "");
    if (is_new) {
        folder.is_shared = name == "/" || shared_folder_kind(id);
        folder.is_volume = name != "/" && is_users_volume(id);
        folder.parent = folder.is_shared ? t_pathid(0) : path_newid(openable_folder_of(name));
    }
    if ((folder.is_shared && !folder.is_volume) || (folder.watch && folder.seen_renewals == folder.watch->renewals))
        return folder;
    if (!folder.watch)
        folder.watch = watch_folder(name);
    folder.seen_renewals = folder.watch->renewals;
    folder.document = document_in(name);
    return folder;
}

}

std::string project_documentin(t_pathid project_folder)
{
    std::lock_guard guard(folders_lock);
    return known_folder(project_folder).document;
}

t_pathid project_folderaround(t_pathid path, uint32_t renewals)
{
    std::lock_guard guard(folders_lock);
    if (std::exchange(known_renewals, renewals) != renewals)
        projects_around.clear();
    auto [found, is_new] = projects_around.try_emplace(path, 0);
    t_pathid below = 0;
    for (t_pathid folder = is_new && path < 0 ? path : t_pathid(0); folder != 0;) {
        auto& known = known_folder(folder);
        bool speaks = !known.is_shared || (below != 0 && last_component(full_name_in(below, "")) == "patchers");
        if (speaks && !known.document.empty())
            return found->second = folder;
        below = std::exchange(folder, known.parent);
    }
    return found->second;
}
