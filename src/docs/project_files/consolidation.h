// Rebuilding a project's folder so that it holds its items and nothing else, as a plan says that was made before anything is touched. What
// the project has no use for goes to "_DeletedItems".
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "docs/project_files/consolidation_plan.h"
#include "docs/project_files/moved_files.h"

class Consolidator {
public:
    Consolidator(ConsolidationPlan& plan, const std::string& project_folder);

    // Changes nothing when a copy can't be made. What can't be moved stays. False, with errors, when an item didn't get its file.
    bool carry_out();
    const MovedFiles& moved() const { return m_moved; }

private:
    TargetFolder& target(const std::string& folder);
    bool deliver(const std::string& file, const std::string& folder, const std::string& name);
    bool make_copies();
    bool move_files();
    void change_items();
    bool put_aside(const std::string& file);
    bool clear(const std::string& folder);

    ConsolidationPlan& m_plan;
    const std::string m_root;
    std::unordered_set<std::string> m_leftovers;
    std::optional<WorkFolder> m_work;
    std::vector<std::pair<const PlannedCopy*, std::unique_ptr<PendingCopy>>> m_pending;
    std::unordered_map<std::string, TargetFolder> m_targets;
    std::unordered_set<std::string> m_failed;               // keys of names
    std::unordered_set<std::string> m_touched_folders;      // made for files, or left by them
    MovedFiles m_moved;
};
