// For whoever goes through a folder and all folders in it. Links can form a circle, so each folder is entered once on a way down. A
// stranger's folder may lead anywhere: no link is followed to the home folder, /tmp or /var/tmp, to a folder that holds one of these, or into
// /proc.
#pragma once

#include <kiv/path.h>

#include <string>
#include <utility>
#include <vector>

struct FolderEntry {
    std::string name;
    uint32_t type;
    bool is_folder;
};

std::vector<FolderEntry> entries_of_folder(t_pathid folder);      // as path_foldernextfile gives them
t_pathid folder_on_walk(
    t_pathid folder, const std::string& name);      // the folder of this name in it; 0 when no id is left for a search

bool may_walk_into(const std::string& folder);      // false for a link that leads too far

// One step on the way down, which lives on the stack while its folder is gone through.
class FolderStep {
public:
    FolderStep(t_pathid folder, const FolderStep* above);

    bool may_enter() const
    {
        return m_may_enter;
    }      // false for a folder that is on the way already, too deep, or out of bounds

private:
    const FolderStep* m_above;
    std::pair<uint64_t, uint64_t> m_identity {};      // the device, and the folder's number on it
    bool m_may_enter = false;
};
