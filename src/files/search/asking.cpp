#include "files/search/asking.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>
#include <span>
#include <utility>

#include "core/messages/working_for.h"
#include "files/paths/names.h"

Asker asker_now()
{
    auto* x = working_for();
    auto asker = x ? file_hooks.asker_of(x) : Asker {};
    if (t_pathid last = path_getdefault(); last != 0 && asker.folders.empty() && !asker.project)
        asker.folders.push_back(last);
    return asker;
}

// A project answers for all that lies in its folder, since it may move files there. Before it comes only what patchers from elsewhere
// have beside them.
static std::span<const t_pathid> folders_before_project(const Asker& asker)
{
    auto is_projects = [&](t_pathid folder) { return asker.project && file_hooks.is_in_project(asker.project, folder); };
    return { asker.folders.begin(), std::ranges::find_if(asker.folders, is_projects) };
}

static t_pathid folder_in_project(const Asker& asker, std::string_view name)
{
    FoundFile found;
    bool is_there = asker.project && file_hooks.locate_in_project(asker, name, {}, found)
        && file_hooks.is_in_project(asker.project, found.path) && name_key(found.name) == name_key(name);
    return is_there ? found.path : t_pathid(0);
}

t_pathid folder_for(std::string_view name)
{
    auto asker = asker_now();
    auto folders = folders_before_project(asker);
    auto has_file = [=](t_pathid folder) { return !existing_name_in(folder, name).empty(); };
    if (auto found = std::ranges::find_if(folders, has_file); !name.empty() && found != folders.end())
        return *found;
    if (t_pathid folder = name.empty() ? t_pathid(0) : folder_in_project(asker, name); folder != 0)
        return folder;
    return asker.folders.empty() ? path_getdefault() : asker.folders.back();
}

std::string name_beside(const Asker& asker, std::string_view full_name)
{
    constexpr std::string_view scheme = "file://";
    auto path_name = full_name.substr(full_name.starts_with(scheme) ? scheme.size() : 0);
    auto folder = asker.folders.empty() ? std::string() : full_name_in(asker.folders.front(), "") + '/';
    bool is_beside = !folder.empty() && path_name.starts_with(folder);
    return std::string(is_beside ? path_name.substr(folder.size()) : full_name);
}

// ---- what lies beside documents ----------------------------------------------------------------------------------------

// The folders that were looked in lately, the last one first.
static std::shared_ptr<FileIndex> index_of(t_pathid folder)
{
    using Entry = std::pair<t_pathid, std::shared_ptr<FileIndex>>;
    constexpr size_t most = 256;      // a document's instruments may lie in a folder each
    static auto& lock = *new std::mutex;
    static auto& known = *new std::vector<Entry>;
    std::unique_lock hold(lock);
    if (auto entry = std::ranges::find(known, folder, &Entry::first); entry != known.end()) {
        std::rotate(known.begin(), entry, entry + 1);
        return known.front().second;
    }
    hold.unlock();      // others look on while this folder is read
    auto index = std::make_shared<FileIndex>();
    if (!index->add(folder))
        return index;
    hold.lock();
    known.emplace(known.begin(), folder, index);
    if (known.size() > most)
        known.pop_back();
    return index;
}

bool find_beside(const Asker& asker, std::string_view name, Types types, FoundFile& found, uint32_t renewals)
{
    return std::ranges::any_of(
        folders_before_project(asker), [&](t_pathid folder) { return index_of(folder)->find(name, types, found, renewals); });
}

std::vector<std::string> base_names_beside(const Asker& asker, Types types)
{
    std::vector<std::string> names;
    for (auto folder : asker.folders)
        std::ranges::move(index_of(folder)->base_names(types), std::back_inserter(names));
    return names;
}
