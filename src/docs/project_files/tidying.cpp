#include "docs/project_files/tidying.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <map>
#include <set>

#include "core/base/post.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/name_check.h"
#include "docs/project_files/named_files.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

std::string target_of(const ListedFile& file, const std::string& project_folder)
{
    return project_folder + '/' + category_folder_name(project_folder, *file.category) + '/' + file.name;
}

// The names for which there are several files, with and without their suffixes, and those of items that have theirs elsewhere.
std::vector<AskedName> ambiguous_names(const FolderListing& listing, const ItemList& items)
{
    std::map<AskedName, int> counts;
    std::map<std::string, std::vector<std::string>> spellings;
    for (auto& file : listing) {
        auto key = name_key(file.name);
        spellings[key].push_back(file.name);
        for (auto* format : formats_of_suffix(suffix_of(key)))
            ++counts[{ key.substr(0, key.size() - suffix_of(key).size()), format->type }];
    }
    std::vector<AskedName> names;
    for (auto* item : items.all())
        if (!item->is_local || item->path != 0)
            names.push_back({ item->name->name });
    for (auto& [key, spelled] : spellings)
        if (spelled.size() > 1)
            for (auto& name : std::set(spelled.begin(), spelled.end()))
                names.push_back({ name });
    for (auto& [name, count] : counts)
        if (count > 1)
            names.push_back(name);
    return names;
}

}

bool hold_back(FolderListing& listing, const AskedName& name)
{
    auto is_meant = [&](const ListedFile& file) { return may_mean(name, file.name); };
    auto is_patcher = [](const ListedFile& file) { return file.category == &project_patchercategory(); };
    auto hold = [&](auto is_held) {
        bool has_changed = false;
        for (auto& file : listing)
            if (file.category && is_held(file)) {
                file.category = nullptr;
                has_changed = true;
            }
        return has_changed;
    };
    return hold(is_meant) || hold(is_patcher);
}

FolderListing list_project_folder(SearchCache& cache, const std::string& project_folder)
{
    FolderListing listing;
    for (auto& found : cache.files())
        if (auto folder = full_name_in(found.path, ""); is_in_folder(project_folder, folder) && !is_projects_own_file(found.name))
            listing.push_back({ folder, found.name });
    return listing;
}

std::vector<FileMove> moves_of(const FolderPlan& plan, const std::string& project_folder)
{
    std::vector<FileMove> moves;
    for (auto* file : plan.moves)
        moves.push_back({ file->full_name(), target_of(*file, project_folder) });
    return moves;
}

Tidying::Tidying(const ProjectFiles& files, t_pathid project_folder, Organizing which)
    : m_files(files)
    , m_root(full_name_in(project_folder, ""))
    , m_which(which)
    , m_changeable(m_root)
    , m_targets(m_root)
    , m_listing(list_project_folder(files.search_cache, m_root))
{
    for (auto& file : m_listing)
        keep_page(file);
    for (auto& file : m_listing)
        file.category = category_for(file);
    m_names = ambiguous_names(m_listing, m_files.items);
    make_plan(project_folder);
}

void Tidying::make_plan(t_pathid project_folder)
{
    for (const AskedName* changed = nullptr;;) {
        m_plan = plan_folder(m_listing, m_root + '/' + category_folder_name(m_root, project_patchercategory()));
        changed = m_plan.moves.empty() ? nullptr : changed_name(project_folder);
        if (!changed)
            return;
        if (hold_back(m_listing, *changed))
            continue;
        error("project: %s stays as it is, since names in it would stand for other files", m_root.c_str());
        m_plan = {};
        return;
    }
}

// Asks for every name that several files have, from each folder with patchers. Null when all get the same as before.
const AskedName* Tidying::changed_name(t_pathid project_folder) const
{
    std::set<PatcherPlace> places;
    std::unordered_set<const ListedFile*> moving(m_plan.moves.begin(), m_plan.moves.end());
    for (auto& file : m_listing)
        if (project_categoryforname(file.name) == &project_patchercategory()) {
            auto target = moving.contains(&file) ? target_of(file, m_root) : file.full_name();
            places.insert({ asking_place(m_root, file.folder), asking_place(m_root, target.substr(0, target.rfind('/'))) });
        }
    NameCheck check(m_files, m_files.items, project_folder, moves_of(m_plan, m_root));
    const std::vector<PatcherPlace> patchers(places.begin(), places.end());
    auto changed = std::ranges::find_if(m_names, [&](auto& name) { return !check.lost_file(name, patchers, patchers).empty(); });
    return changed == m_names.end() ? nullptr : &*changed;
}

std::string Tidying::new_name(const ListedFile& file) const { return target_of(file, m_root); }

std::vector<const ListedFile*> Tidying::carry_out()
{
    std::vector<const ListedFile*> gone;
    std::ranges::copy_if(m_plan.moves, std::back_inserter(gone), [this](auto* file) { return move(*file); });
    for (auto* file : gone)
        if (file->folder != m_root && project_categorynamed(last_component(file->folder)))
            rmdir(file->folder.c_str());      // which fails while anything is left in it
    return gone;
}

// A page stays where it is, with all that it names.
void Tidying::keep_page(const ListedFile& file)
{
    auto files = is_web_page(file.name) ? files_of_page(file.full_name(), m_root) : std::vector<std::string>();
    m_staying.insert(files.begin(), files.end());
    if (!files.empty())
        m_staying.insert(file.full_name());
}

// Null for a file that this pass has nothing to do with, and for one that lies where it belongs, or that an item is pinned to.
const t_projectcategory* Tidying::category_for(const ListedFile& file)
{
    auto* item = m_files.items.find(file.name);
    auto name = file.full_name();
    if (m_staying.contains(name) || (m_which == Organizing::ITEMS && !item)
        || (item && item->path != 0 && full_name_in(item->path, "") == file.folder) || !m_changeable.hold(file.folder)
        || file.folder.starts_with(m_root + '/' + consolidation_folder_name) || !is_plain_file(name))
        return nullptr;
    t_symbol* kind = nullptr;
    filekind_getname(name.c_str(), 0, &kind);
    auto* category = project_categoryforkind(kind);
    auto own_folder = last_component(file.folder);
    bool is_category_folder = file.folder.rfind('/') == m_root.size() && project_categorynamed(own_folder) == category;
    return category && own_folder != category->folder_name && !is_category_folder ? category : nullptr;
}

bool Tidying::move(const ListedFile& file)
{
    auto& target = m_targets[*file.category];
    bool is_free = !target.name().empty() && target.namesake_of(file.name).empty();
    if (is_free && target.receive(file.full_name(), file.name))
        return true;
    error("project: %s stays where it is, as it can't be moved (%s)", file.full_name().c_str(), std::strerror(errno));
    return false;
}
