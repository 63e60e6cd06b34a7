// For whoever goes through a folder and all folders in it. Links can form a circle, so each folder is entered once on a way down.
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

// One step on the way down, which lives on the stack while its folder is gone through.
class FolderStep {
public:
    FolderStep(t_pathid folder, const FolderStep* above);

    bool may_enter() const { return m_may_enter; }      // false for a folder that is on the way already, or too deep

private:
    const FolderStep* m_above;
    std::pair<uint64_t, uint64_t> m_identity {};      // the device, and the folder's number on it
    bool m_may_enter = false;
};
