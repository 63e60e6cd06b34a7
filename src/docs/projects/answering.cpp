#include "docs/projects/answering.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/containers/dictionary.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/listed_files.h"
#include "docs/project_files/users_folders.h"
#include "docs/projects/project.h"
#include "files/io/folder_watch.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"

// ---- which project ------------------------------------------------------------------------------------------------------

namespace {

// A folder in which, or below which, somebody looked for files.
struct KnownFolder {
    bool is_shared;      // with others' files, so no project has it for its own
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
    auto [found, is_new] = known_folders.try_emplace(id, KnownFolder { false });
    auto& folder = found->second;
    auto name = full_name_in(id, "");
    if (is_new) {
        folder.is_shared = name == "/" || shared_folder_kind(id);
        folder.parent = folder.is_shared ? t_pathid(0) : path_newid(name.substr(0, std::max<size_t>(name.rfind('/'), 1)));
    }
    if (folder.is_shared || (folder.watch && folder.seen_renewals == folder.watch->renewals))
        return folder;
    if (!folder.watch)
        folder.watch = watch_folder(name);
    folder.seen_renewals = folder.watch->renewals;
    folder.document = document_in(name);
    return folder;
}

}

static std::string document_of(t_pathid project_folder)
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
    for (t_pathid folder = is_new && path < 0 ? path : t_pathid(0); folder != 0;) {
        auto& known = known_folder(folder);
        if (!known.document.empty())
            return found->second = folder;
        folder = known.parent;
    }
    return found->second;
}

// ---- what it answers ----------------------------------------------------------------------------------------------------

namespace {

// What the document of a project that isn't open says of its files.
struct ClosedProject {
    ItemList items;
    SearchCache search_cache;
    int64_t document_time = 0;
};

constexpr size_t most_closed_projects = 16;

std::mutex& projects_lock = *new std::mutex;
auto& open_projects = *new std::vector<std::pair<t_pathid, t_project*>>;
auto& closed_projects = *new std::unordered_map<t_pathid, std::shared_ptr<ClosedProject>>;

std::shared_ptr<ClosedProject> read_closed_project(t_pathid folder, const std::string& document, int64_t time)
{
    auto project = std::make_shared<ClosedProject>();
    project->document_time = time;
    t_dictionary* read = nullptr;
    dictionary_read(document.c_str(), folder, &read);
    OwnedDictionary owned(read);
    project->search_cache.rebuild(search_entries_in(read, folder).all());
    for (auto& settings : items_in(read, folder))
        if (auto item = std::make_unique<t_projectitem>(settings); !project->items.find(item->name->name))
            if (auto* category = project_categoryforkind(item->kind))
                project->items.insert(std::move(item), *category, -1);
    return project;
}

std::shared_ptr<ClosedProject> closed_project(t_pathid folder)
{
    auto document = document_of(folder);
    int64_t time = 0;
    file_time(full_name_in(folder, document), time);
    std::unique_lock hold(projects_lock);
    if (auto known = closed_projects.find(folder); known != closed_projects.end() && known->second->document_time == time)
        return known->second;
    hold.unlock();      // others look on while the document is read
    auto project = read_closed_project(folder, document, time);
    hold.lock();
    if (closed_projects.size() >= most_closed_projects)
        closed_projects.clear();
    return closed_projects[folder] = std::move(project);
}

t_project* open_project(t_pathid folder)
{
    std::lock_guard guard(projects_lock);
    auto found = std::ranges::find(open_projects, folder, [](auto& entry) { return entry.first; });
    return found == open_projects.end() ? nullptr : found->second;
}

}

void project_beginanswers(t_project* x)
{
    std::lock_guard guard(projects_lock);
    if (x->path() < 0)
        open_projects.emplace_back(x->path(), x);
    closed_projects.erase(x->path());
}

void project_endanswers(t_project* x)
{
    std::lock_guard guard(projects_lock);
    std::erase_if(open_projects, [=](auto& entry) { return entry.second == x; });
}

// A project that is closed meanwhile has forgotten its files, and its document answers.
bool project_knows(t_pathid project_folder, const char* file)
{
    return open_project(project_folder) || closed_project(project_folder)->items.find(file);
}

std::optional<LocatedFile> project_answer(const Place& asker, std::string_view name, Types types)
{
    while (auto* x = open_project(asker.project)) {
        auto found = project_ownfile({ x->items(), x->search_cache() }, asker, name, types);
        if (found || open_project(asker.project) == x)
            return found;
    }
    auto closed = closed_project(asker.project);
    return project_ownfile({ closed->items, closed->search_cache }, asker, name, types);
}
