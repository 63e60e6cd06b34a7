#include "docs/project_files/tidying.h"

#include <kiv/systime.h>

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <utility>

#include "core/base/post.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/named_files.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

std::string dated_folder_name()
{
    t_datetime now;
    systime_datetime(&now);
    char name[96];
    std::snprintf(name, sizeof name, "duplicates_%.4u-%.2u-%.2u_%.2u-%.2u-%.2u", now.year, now.month, now.day, now.hour,
        now.minute, now.second);
    return name;
}

bool are_identical(const std::string& file, const std::string& other)
{
    struct stat first, second;
    return is_plain_file(other) && stat(file.c_str(), &first) == 0 && stat(other.c_str(), &second) == 0
        && first.st_mtime == second.st_mtime && have_same_bytes(file, other);
}

bool stays(const std::string& file)
{
    error("project: %s stays where it is, as it can't be moved (%s)", file.c_str(), std::strerror(errno));
    return false;
}

std::string full_name(const ListedFile& file) { return file.folder + '/' + file.name; }

}

Tidying::Tidying(const ItemList& items, SearchCache& cache, std::string project_folder, Organizing files)
    : m_items(items)
    , m_root(std::move(project_folder))
    , m_files(files)
    , m_changeable(m_root)
    , m_targets(m_root)
{
    for (auto& found : cache.files())
        if (auto folder = full_name_in(found.path, ""); is_in_folder(m_root, folder))
            m_listing.push_back({ folder, found.name });
    for (auto& file : m_listing)
        keep_page(file);
    for (auto& file : m_listing)
        file.category = category_for(file);
    m_plan = plan_folder(m_listing, m_root);
    if (is_sound(m_plan, m_listing))
        return;
    error("project: %s stays as it is, since names in it would stand for other files", m_root.c_str());
    m_plan = {};
}

std::string Tidying::new_name(const ListedFile& file) { return m_targets[*file.category].name() + '/' + file.name; }

Tidying::Result Tidying::carry_out()
{
    Result result;
    std::ranges::copy_if(m_plan.moves, std::back_inserter(result.gone), [this](auto* file) { return move(*file); });
    for (auto* file : m_plan.duplicates)
        put_away(*file, result);
    for (auto* file : result.gone)
        if (file->folder != m_root && project_categorynamed(last_component(file->folder)))
            rmdir(file->folder.c_str());      // which fails while anything is left in it
    return result;
}

// A page stays where it is, with all that it names.
void Tidying::keep_page(const ListedFile& file)
{
    auto files = is_web_page(file.name) ? files_of_page(full_name(file), m_root) : std::vector<std::string>();
    m_staying.insert(files.begin(), files.end());
    if (!files.empty())
        m_staying.insert(full_name(file));
}

// Null for a file that this pass has nothing to do with, and for one that lies where it belongs, or that an item is pinned to.
const t_projectcategory* Tidying::category_for(const ListedFile& file)
{
    auto* item = m_items.find(file.name);
    auto name = full_name(file);
    if (is_projects_own_file(file.name) || m_staying.contains(name) || (m_files == Organizing::ITEMS && !item)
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
    return (is_free && target.receive(full_name(file), file.name)) || stays(full_name(file));
}

void Tidying::put_away(const ListedFile& duplicate, Result& result)
{
    auto name = full_name(duplicate);
    auto found = m_targets[*duplicate.category].namesake_of(duplicate.name);
    if (found.empty() || real_name(found) == real_name(name))      // it could not be moved there, or is a link to this very file
        return;
    bool is_gone = false;
    if (are_identical(name, found)) {
        post_warn("Multiple identical files named %s were found in the project folder. Merged to %s.", duplicate.name.c_str(),
            duplicate.category->folder_name);
        is_gone = unlink(name.c_str()) == 0 || stays(name);
    } else if (duplicate.folder == m_root) {
        is_gone = set_apart(name, duplicate.name);
    } else {
        result.duplicates.push_back(&duplicate);
    }
    if (is_gone)
        result.gone.push_back(&duplicate);
}

bool Tidying::set_apart(const std::string& file, const std::string& name)
{
    auto dated_name = dated_folder_name();
    auto folder = make_subfolder(m_root, "duplicates");
    if (!folder.empty())
        folder = make_subfolder(folder, dated_name);
    if (folder.empty() || !move_to_free_name(file, folder))
        return stays(file);
    post_warn("Multiple files named %s were found in the project folder. The copy in the root was disabled to %s.", name.c_str(),
        dated_name.c_str());
    return true;
}
