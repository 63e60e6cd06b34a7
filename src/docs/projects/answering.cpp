#include "docs/projects/answering.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/containers/dictionary.h"
#include "docs/project_files/listed_files.h"
#include "docs/project_files/project_around.h"
#include "docs/projects/project.h"

namespace {

struct KnownProject {
    std::shared_ptr<ClosedProject> project;
    int64_t document_time;
};

constexpr size_t most_closed_projects = 16;

std::mutex& projects_lock = *new std::mutex;
auto& open_projects = *new std::vector<std::pair<t_pathid, t_project*>>;
auto& closed_projects = *new std::unordered_map<t_pathid, KnownProject>;

std::shared_ptr<ClosedProject> closed_project(t_pathid folder)
{
    auto document = project_documentin(folder);
    int64_t time = 0;
    file_time(full_name_in(folder, document), time);
    std::unique_lock hold(projects_lock);
    if (auto known = closed_projects.find(folder); known != closed_projects.end() && known->second.document_time == time)
        return known->second.project;
    hold.unlock();      // others look on while the document is read
    auto project = std::make_shared<ClosedProject>(folder, document);
    hold.lock();
    if (closed_projects.size() >= most_closed_projects)
        closed_projects.clear();
    closed_projects[folder] = { project, time };
    return project;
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

bool project_isopen(t_pathid project_folder) { return open_project(project_folder); }
bool project_lists(t_pathid project_folder, const char* file) { return closed_project(project_folder)->items.find(file); }

// A project that is closed meanwhile has forgotten its files, and its document answers.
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
