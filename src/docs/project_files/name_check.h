// Whether the patchers of a project still get the same files for their names when its folder has changed. Each is asked from where it
// lies and will lie, by the very look-ups that it uses itself; the planned folder is only listed.
#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "docs/project_files/lookup.h"

// Folders in which patchers lie, and will lie.
struct PatcherPlace {
    t_pathid before, after;
    auto operator<=>(const PatcherPlace&) const = default;
};

struct AskedName {
    std::string name;
    uint32_t type = 0;      // 0: the name has its suffix
    auto operator<=>(const AskedName&) const = default;
};

bool may_mean(const AskedName& asked, const std::string& file);      // by its own name

// From where a patcher in this folder asks. One of an inner project has that one's files, and then what the project itself finds.
t_pathid asking_place(const std::string& project_folder, const std::string& folder);

class NameCheck {
public:
    // The items are those of the planned folder.
    NameCheck(const ProjectFiles& present, const ItemList& items, t_pathid project_folder, const std::vector<FileMove>& moves);

    // A file that somebody would no longer get for the name; empty: all do. Documents ask, and patchers that stand in one of them,
    // which have the files beside themselves first. The place 0 stands for the project itself.
    std::string lost_file(
        const AskedName& asked, const std::vector<PatcherPlace>& documents, const std::vector<PatcherPlace>& parts);

private:
    std::string file_for(const AskedName& asked, t_pathid document, t_pathid part, bool is_planned);
    std::string present_name(const FoundFile& file, bool is_planned) const;

    ProjectFiles m_present;
    SearchCache m_planned_cache;
    ProjectFiles m_planned;
    t_pathid m_project_folder;
    std::unordered_map<std::string, std::string> m_sources;      // of what will lie elsewhere
    std::unordered_set<std::string> m_touched;                   // keys of the names that move, with and without their suffixes
};
