#include "docs/project_files/lookup.h"

#include <algorithm>
#include <string>
#include <utility>

#include "core/object/object_range.h"
#include "docs/project_files/folder_rules.h"
#include "files/formats/collective.h"
#include "files/paths/names.h"
#include "files/search/asking.h"
#include "files/search/search_path.h"
#include "patcher/model/patcher.h"

namespace {

using Found = std::optional<LocatedFile>;

Found globally(std::string_view name, Types types, uint32_t renewals)
{
    LocatedFile file;
    return locatefile_globally(name, types, file, renewals) ? Found(std::move(file)) : std::nullopt;
}

// One lookup, which takes the reports of changed folders in once.
class Search {
public:
    Search(const ProjectFiles& files, Types types, Place asker = {})
        : m_files(PlannedProject::of(files))
        , m_types(types)
        , m_asker(asker)
    {
    }

    Found in_usual_order(std::string_view name, ProjectScope wanted);
    Found item_first(std::string_view name);
    Found among_own(std::string_view name);
    Found in_cache(std::string_view name, bool asks_collective = true);
    Found globally(std::string_view name) { return ::globally(name, m_types, m_renewals); }

private:
    Found as_item(const ItemList::Entry& item, bool asks_collective);
    Found with_other_suffix(std::string_view name);
    Found in_folder(t_pathid folder, std::string_view name);
    Found beside_asker(std::string_view name, const FoundFile& first);

    ProjectFiles m_files;
    Types m_types;
    Place m_asker;
    uint32_t m_renewals = take_folder_reports();
};

Found Search::in_folder(t_pathid folder, std::string_view name)
{
    if (auto* planned = PlannedView::of(folder)) {
        LocatedFile file { {}, true };
        return planned->find_beside(folder, name, m_types, file, m_renewals) ? Found(std::move(file)) : std::nullopt;
    }
    auto own = folder == 0 ? std::string() : m_files.search_cache.name_in_folder(folder, name);
    t_fileinfo info;
    if (own.empty() || path_extendedfileinfo(own.c_str(), folder, &info, m_types.data(), int32_t(m_types.size()), 0) != 0)
        return std::nullopt;
    return LocatedFile { { folder, std::move(own), info.type }, true };
}

// In the place of the first file that was found, unless that lies in the folder of its category.
Found Search::beside_asker(std::string_view name, const FoundFile& first)
{
    auto folder = full_name_in(first.path, "");
    std::string_view category = last_component(folder);
    bool is_sorted =
        is_category_folder_of(category, first.name) && folder == full_name_in(m_asker.project, "") + '/' + std::string(category);
    LocatedFile file { {}, true };
    bool is_beside = !is_sorted && find_beside(m_asker.folder, name, m_types, file, m_renewals);
    return is_beside ? Found(std::move(file)) : std::nullopt;
}

// A device's collective comes before the project's folders, and the folder of its file behind them.
Found Search::in_cache(std::string_view name, bool asks_collective)
{
    auto* patcher = m_files.device;
    LocatedFile file { {}, true };
    if (patcher && asks_collective && is_object(patcher->collective)
        && object_class(patcher->collective) == kiv::class_of<t_collective>) {
        auto* collective = static_cast<t_collective*>(patcher->collective);
        if (auto* packed = collective->find(name, m_types))
            return LocatedFile { { collective->path, packed->name, packed->type }, true };
    }
    if (m_files.search_cache.find(name, m_types, file, m_renewals)) {
        auto beside = m_asker.folder != 0 ? beside_asker(name, file) : std::nullopt;
        return beside ? beside : file;
    }
    if (!patcher)
        return std::nullopt;
    if (auto found = in_folder(t_pathid(patcher->vol), name))
        return found;
    for (uint32_t type : m_types)
        for (auto* format : formats_of_type(type))
            if (auto found = in_folder(t_pathid(patcher->vol), std::string(name) + format->suffix->name))
                return found;
    return std::nullopt;
}

// "take.wav" stands for "take.aif" as well, when both types are wanted.
Found Search::with_other_suffix(std::string_view name)
{
    auto suffix = suffix_of(name);
    auto is_wanted = [this](auto* f) { return !(f->flags & FORMAT_HIDDEN) && std::ranges::count(m_types, f->type) != 0; };
    if (suffix.empty() || std::ranges::none_of(formats_of_suffix(suffix), is_wanted))
        return std::nullopt;
    return in_cache(name.substr(0, name.size() - suffix.size()));
}

Found Search::as_item(const ItemList::Entry& item, bool asks_collective)
{
    if (!item.is_local)
        return globally(item.name->name);
    if (item.path == embedded_path)
        return std::nullopt;
    auto cached = in_cache(item.name->name, asks_collective);
    return item.path == 0 || (cached && cached->path == item.path) ? cached : in_folder(item.path, item.name->name);
}

Found Search::among_own(std::string_view name)
{
    Found found;
    if (auto item = m_files.items.look_up(name, m_types)) {
        found = as_item(*item, true);
        if (found && !found->is_local && item->is_explicit)
            return std::nullopt;
    }
    if (!found || !found->is_local)
        found = in_cache(name);
    return found ? found : with_other_suffix(name);
}

Found Search::in_usual_order(std::string_view name, ProjectScope wanted)
{
    Found found;
    if (auto item = m_files.items.look_up(name, m_types);
        item && (wanted == ProjectScope::ANY || wanted == scope_of(item->is_local)))
        found = as_item(*item, true);
    if (!found)
        found = in_cache(name);
    if (!found)
        found = with_other_suffix(name);
    return !found && wanted != ProjectScope::GLOBAL ? globally(name) : found;
}

Found Search::item_first(std::string_view name)
{
    Found found;
    if (auto item = m_files.items.look_up(name, m_types))
        found = Search(m_files, {}).as_item(*item, false);
    if (!found)
        found = in_cache(name, false);
    return found ? found : globally(name);
}

// What follows the folders in a name; empty for a name without any.
std::string_view file_part(std::string_view name)
{
    auto is_separator = [](char c) { return c == '/' || c == '\\' || c == ':'; };
    auto start = size_t(std::find_if(name.rbegin(), name.rend(), is_separator).base() - name.begin());
    return start > 1 ? name.substr(start) : std::string_view();
}

}

constinit thread_local const PlannedProject* PlannedProject::s_current = nullptr;

PlannedProject::PlannedProject(const ProjectFiles& present, const ItemList& items, SearchCache& search_cache)
    : m_present(present.search_cache)
    , m_items(items)
    , m_search_cache(search_cache)
    , m_view(search_cache.index())
    , m_outer(std::exchange(s_current, this))
{
}

PlannedProject::~PlannedProject() { s_current = m_outer; }

ProjectFiles PlannedProject::of(const ProjectFiles& present)
{
    bool is_planned = s_current && &s_current->m_present == &present.search_cache;
    return is_planned ? ProjectFiles { s_current->m_items, s_current->m_search_cache, present.device, present.project } : present;
}

std::optional<LocatedFile> project_locatefile_extended(
    const ProjectFiles& files, std::string_view name, Types types, ProjectScope wanted, int32_t flags)
{
    if (name.empty())
        return std::nullopt;
    Search search(files, types);
    auto file = file_part(name);
    if (wanted == ProjectScope::GLOBAL || !file.empty())
        if (auto found = search.globally(name))
            return found;
    auto find = [&](std::string_view own) {
        return flags & PROJECT_LOOKUP_ITEM_FIRST ? search.item_first(own) : search.in_usual_order(own, wanted);
    };
    if (file.empty())
        return find(name);
    auto whole = name.find('/') == name.npos ? find(name) : std::nullopt;      // a file's own name may hold a colon
    return whole ? whole : find(file);
}

std::optional<LocatedFile> project_cachelookup(const ProjectFiles& files, std::string_view name, Types types)
{
    return Search(files, types).in_cache(name);
}

std::optional<LocatedFile> project_globallookup(std::string_view name, Types types)
{
    return globally(name, types, take_folder_reports());
}

std::optional<LocatedFile> project_ownfile(const ProjectFiles& files, const Place& asker, std::string_view name, Types types)
{
    Search search(files, types, asker);
    auto found = name.find('/') == name.npos ? search.among_own(name) : std::nullopt;      // a file's own name may hold a colon
    auto file = file_part(name);
    return found || file.empty() ? found : search.among_own(file);
}

// The project folder's tree comes first in the cache.
bool project_treeholds(const ProjectFiles& files, t_pathid folder, std::string_view name)
{
    FoundFile found;
    return folder != 0 && files.search_cache.find(name, {}, found) && name_key(found.name) == name_key(name)
        && is_in_folder(full_name_in(folder, ""), full_name_in(found.path, ""));
}
