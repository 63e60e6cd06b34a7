// Rebuilding a project's folder so that it holds its items and nothing else. All is planned first, and only a plan after which every
// patcher gets the same files is carried out. What the project has no use for goes to "_DeletedItems".
#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "docs/project_files/folder_plan.h"
#include "docs/project_files/lookup.h"
#include "docs/project_files/needed_files.h"
#include "docs/project_files/own_folders.h"
#include "docs/project_files/search_entries.h"

enum class Consolidation {
    LOCAL,      // every item gets its file in its category folder
    GLOBAL      // only those that can't be found elsewhere keep one
};

// An item with its file, and how it is looked for afterwards.
struct PlannedItem {
    t_projectitem* item;
    LocatedFile file;
    bool is_local;
    t_pathid path;      // to which it is pinned, or 0
};

class Consolidator {
public:
    // Looks and plans, and changes nothing yet.
    Consolidator(const ProjectFiles& files, t_pathid project_folder, std::vector<PlannedItem> items);
    void plan_local();
    void plan_global(const SearchEntries& entries);

    // Changes nothing when names would stand for other files, or when a copy can't be made. What can't be moved stays. False, with errors,
    // when anything of this has happened.
    bool carry_out();

    const std::vector<const ListedFile*>& namesakes() const { return m_plan.namesakes; }

private:
    // A file that comes from elsewhere.
    struct Copy {
        std::string name;
        const t_projectcategory* category;
        t_pathid collective;      // or 0
        std::string source;       // a full name without links, or the name in the collective
        std::string folder;       // the full name of the one to which it goes
    };
    using Places = std::vector<PatcherPlace>;

    std::string own_name(const std::string& full_name) const;
    void place(PlannedItem& item);
    bool add_copy(const std::string& name, const t_projectcategory* category, t_pathid collective, const std::string& source,
        const std::string& subfolder = {});
    void bring_page(const std::string& page, const t_projectcategory* category);
    void keep_page(const std::string& page);
    void give_up(const FoundFile& file, const std::string& other);
    void keep_needed();
    void keep(const std::string& file);
    void find_leftovers(const std::string& folder);
    void plan_moves();
    void plan_rest();

    std::vector<FileMove> all_moves() const;
    Places places_of(const std::unordered_set<std::string>& patchers, const std::vector<FileMove>& moves) const;
    bool mend_names(bool& has_changed);
    bool give_up_copy(const AskedName& name, const std::string& lost);
    void refuse(Copy first);
    bool is_blocked(const Copy& copy) const;
    bool keep_own(const std::string& lost);
    void keep_links();
    bool is_sound();

    TargetFolder& target(const std::string& folder);
    bool deliver(const std::string& file, const std::string& folder, const std::string& name);
    bool make_copies();
    bool move_files();
    bool clear(const std::string& folder);

    const ProjectFiles m_files;
    const t_pathid m_folder;
    const std::string m_root;
    std::vector<PlannedItem> m_items;
    ChangeableFolders m_changeable;
    FolderListing m_listing;
    NeededFiles m_needed;

    std::unordered_set<std::string> m_kept;                       // full names
    std::unordered_set<std::string> m_staying;                    // of these: pages, and what they name
    std::unordered_map<std::string, std::string> m_given_up;      // own files of items, and those elsewhere that do instead
    std::unordered_map<std::string, const t_projectcategory*> m_wanted;      // the items' own files, with their categories
    std::unordered_map<std::string, std::string> m_reached;                  // by which folders, for what lies behind a link
    std::vector<Copy> m_copies;
    std::unordered_set<std::string> m_leftovers;
    FolderPlan m_plan;
    std::vector<std::pair<const Copy*, std::unique_ptr<PendingCopy>>> m_pending;
    std::unordered_map<std::string, TargetFolder> m_targets;
    std::unordered_set<std::string> m_refused;      // sources of copies that must not be made
    std::unordered_set<std::string> m_failed;       // keys of names
};
