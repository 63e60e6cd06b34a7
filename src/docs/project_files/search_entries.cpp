#include "docs/project_files/search_entries.h"

#include <algorithm>
#include <array>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/lookup.h"
#include "files/formats/file_types.h"
#include "files/paths/path_table.h"
#include "files/search/file_index.h"

void warn_of_many_folders(const char* folder)
{
    post_warn("project: %s has more than %d folders, and the rest of them is not searched", folder, int(most_folders_of_entry));
}

std::vector<t_pathid> folders_of(const t_projectsearchpath& entry)
{
    FileIndex index(is_skipped_project_folder, most_folders_of_entry);
    index.add(entry.path, entry.is_recursive);
    return index.folders();
}

const t_projectsearchpath* SearchEntries::at(int32_t index) const
{
    return index >= 0 && size_t(index) < m_entries.size() ? &m_entries[size_t(index)] : nullptr;
}

t_projectsearchpath* SearchEntries::editable(int32_t index)
{
    return at(index) && !at(index)->is_fixed ? &m_entries[size_t(index)] : nullptr;
}

std::vector<t_projectsearchpath> SearchEntries::without_fixed() const
{
    auto others = m_entries;
    std::erase_if(others, &t_projectsearchpath::is_fixed);
    return others;
}

void SearchEntries::set_project_folder(t_pathid folder)
{
    m_project_folder = folder;
    std::erase_if(m_entries, &t_projectsearchpath::is_fixed);
    if (folder != 0)
        add(gensym(full_name_in(folder, "").c_str()), true, -1, true, nullptr);
}

int32_t SearchEntries::add(t_symbol* folder, bool is_recursive, int32_t index, bool is_enabled, t_symbol* label)
{
    t_projectsearchpath entry { sym::none_mark, 0, is_recursive, is_enabled, false, label ? label : sym::empty };
    if (folder && folder != sym::empty && folder != entry.folder) {
        auto found = project_globallookup(folder->name, std::array { folder_type });
        if (!found || found->type != folder_type || found->path >= 0)
            return -1;
        entry.folder = folder;
        entry.path = found->path;
        std::erase_if(m_entries, [&](auto& old) { return old.path == entry.path; });
        if (entry.path == m_project_folder)
            entry.is_fixed = entry.is_recursive = entry.is_enabled = true;
    }
    return insert(entry, index);
}

// Nothing comes before the fixed entry.
int32_t SearchEntries::insert(const t_projectsearchpath& entry, int32_t index)
{
    auto count = int32_t(m_entries.size());
    int32_t first = count > 0 && m_entries.front().is_fixed ? 1 : 0;
    int32_t place = entry.is_fixed ? 0 : index < 0 ? count : std::clamp(index, first, count);
    m_entries.insert(m_entries.begin() + place, entry);
    return place;
}

t_projectsearchpath SearchEntries::take(int32_t index)
{
    auto entry = m_entries[size_t(index)];
    m_entries.erase(m_entries.begin() + index);
    return entry;
}
