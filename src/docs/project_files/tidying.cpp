#include "docs/project_files/tidying.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <optional>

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
    make_plan(project_folder);
}

// What somebody would lose stays where it is, and the plan is made anew without it.
void Tidying::make_plan(t_pathid project_folder)
{
    std::optional<NameCheck> names;
    HeldFiles held;
    for (;;) {
        m_plan = plan_folder(m_listing, m_root + '/' + category_folder_name(m_root, project_patchercategory()));
        if (m_plan.moves.empty())
            return;
        if (!names) {
            names.emplace(m_files, project_folder);
            for (auto& file : m_listing)
                if (project_categoryforname(file.name) == &project_patchercategory() && m_changeable.contains(file.folder))
                    names->add_document(file.full_name());
        }
        auto lost = names->lost_names(moves_of(m_plan, m_root), m_files.items);
        if (lost.empty())
            return;
        held.add(lost);
        for (auto& file : m_listing)
            if (held.contains(file.full_name()))
                file.category = nullptr;
        if (held.has_all())
            error("project: %s stays as it is, since names in it might stand for other files", m_root.c_str());
    }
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

// A page stays where it is, with all that it names. One that another page leads to has been read with that.
void Tidying::keep_page(const ListedFile& file)
{
    auto page = file.full_name();
    if (!is_web_page(page) || m_staying.contains(page) || !names_any_file(page))
        return;
    auto files = files_of_page(page, m_root).named;
    m_staying.insert(files.begin(), files.end());
    m_staying.insert(page);
}

// Null for a file that this pass has nothing to do with, and for one that lies where it belongs, or that an item is pinned to.
const t_projectcategory* Tidying::category_for(const ListedFile& file)
{
    auto* item = m_files.items.find(file.name);
    auto name = file.full_name();
    if (m_staying.contains(name) || (m_which == Organizing::ITEMS && !item)
        || (item && item->path != 0 && full_name_in(item->path, "") == file.folder) || !m_changeable.contains(file.folder)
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
