// The folders that a project looks in, in their order.
#pragma once

#include <kiv/path.h>

#include <cstddef>
#include <cstdint>
#include <vector>

struct t_projectsearchpath {
    t_symbol* folder;      // as it was given; "<none>" for a placeholder
    t_pathid path;         // 0 for a placeholder
    bool is_recursive;
    bool is_enabled;
    bool is_fixed;      // the project folder's own entry, which is always the first
    t_symbol* label;
};

// A document may name the root of the disk, whose folders would keep the program busy and use up all path ids.
constexpr size_t most_folders_of_entry = 10000;
void warn_of_many_folders(const char* folder);

// The entry's folder, and its subfolders when it is recursive.
std::vector<t_pathid> folders_of(const t_projectsearchpath& entry);

class SearchEntries {
public:
    const std::vector<t_projectsearchpath>& all() const { return m_entries; }
    const t_projectsearchpath* at(int32_t index) const;      // null beyond the ends
    t_projectsearchpath* editable(int32_t index);            // null for the fixed one, too
    std::vector<t_projectsearchpath> without_fixed() const;

    // Makes this folder's entry the fixed one; 0: there is none.
    void set_project_folder(t_pathid folder);

    // Adds an entry at the index, or at the end, and answers its place; -1 when the name is no folder's. A folder that is listed
    // already leaves its former place.
    int32_t add(t_symbol* folder, bool is_recursive, int32_t index, bool is_enabled, t_symbol* label);
    int32_t insert(const t_projectsearchpath& entry, int32_t index);      // as it is
    t_projectsearchpath take(int32_t index);
    void clear() { m_entries.clear(); }

    bool are_edited = false;      // by their window, and nobody looks there yet

private:
    std::vector<t_projectsearchpath> m_entries;
    t_pathid m_project_folder = 0;
};
