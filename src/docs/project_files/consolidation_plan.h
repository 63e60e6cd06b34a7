// How a project's folder would hold its items and nothing else: which files move, come from elsewhere, or go. Nothing is touched.
//
// Every patcher is asked whether it would still get the same files (name_check.h). What somebody would lose stays as it is, and the plan is
// made anew without it. So a plan always holds, and where too much hangs together it is an empty one.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "docs/project_files/folder_plan.h"
#include "docs/project_files/lookup.h"
#include "docs/project_files/name_check.h"
#include "docs/project_files/named_files.h"
#include "docs/project_files/own_folders.h"
#include "docs/project_files/search_entries.h"

enum class Consolidation {
    LOCAL,        // every item gets its file in its category folder
    GLOBAL,       // only those that can't be found elsewhere keep one
    SNAPSHOT      // as LOCAL, for a copy that is packed: what isn't needed gives way only to what is
};

using FileNames = std::unordered_set<std::string>;      // full ones

// An item with its file, and how it is looked for afterwards.
struct PlannedItem {
    t_projectitem* item;
    LocatedFile file;
    bool is_local = false;
    t_pathid path = 0;                            // to which it is pinned, or 0
    std::optional<LocatedFile> elsewhere {};      // the same file, which will do as well
};

// A file that comes from elsewhere.
struct PlannedCopy {
    std::string name;
    t_pathid collective;      // or 0
    std::string source;       // a full name without links, or the name in the collective
    std::string folder;       // the full name of the one to which it goes
};

class ConsolidationPlan {
public:
    // Of what the project doesn't need, only these files may be set aside; without a value all of it.
    ConsolidationPlan(const ProjectFiles& files, t_pathid project_folder, const SearchEntries& entries,
        std::vector<PlannedItem> items, Consolidation aim, std::optional<FileNames> may_go);

    const std::vector<PlannedItem>& items() const { return m_items; }
    const std::vector<PlannedCopy>& copies() const { return m_draft.copies; }
    const std::vector<const ListedFile*>& moves() const { return m_draft.plan.moves; }
    const std::vector<const ListedFile*>& namesakes() const { return m_draft.plan.namesakes; }
    const FileNames& leftovers() const { return m_draft.leftovers; }      // also links
    FileNames unneeded() const;                                           // of these, those that nothing takes the place of
    bool clears_folders() const { return m_clears_folders; }              // also of hidden files, when nothing else is left
    const std::set<std::string>& refused() const { return m_draft.refused; }      // that the project should get, and doesn't

    // A listed patcher that can't be found: nobody knows what it needs, so nothing goes. Null without any.
    const t_projectitem* missing_patcher() const { return m_missing_patcher; }

    bool is_refused() const { return m_held.has_all(); }      // nothing can change

    std::string category_folder(const t_projectcategory& category) const;
    const std::string& own_name(const std::string& full_name);      // in the project folder, or empty
    bool may_change(const std::string& folder) { return m_changeable.contains(folder); }

private:
    using Copies = std::vector<PlannedCopy>;

    struct Draft {                                                             // made anew until everybody gets the same files
        std::unordered_set<std::string> kept;                                  // full names
        std::unordered_set<std::string> staying;                               // of these: pages, and what they name
        std::unordered_set<std::string> first_pages;                           // of the pages: those that lead to the others
        std::unordered_set<std::string> given_up;                              // nobody needs them, as others do in their place
        std::unordered_map<std::string, const t_projectcategory*> wanted;      // the items' own files, with their categories
        std::unordered_set<std::string> replaced_links;      // by the files that are needed of what they lead to
        std::unordered_set<std::string> rivals;              // names of files that would come to one place
        Copies copies;
        std::unordered_map<std::string, std::string> copy_sources;      // by the keys of their new names
        std::set<std::string> refused;
        std::unordered_set<std::string> leftovers;
        FolderListing listing;
        FolderPlan plan;
    };

    bool may_go(const std::string& file) const;
    bool gives_way(const std::string& file);
    void find_elsewhere(const SearchEntries& entries);
    void make_plan();
    void place(PlannedItem& item);
    std::string link_to(const std::string& file) const;
    void leave(const std::string& file);
    void replace_link(const std::string& file);
    void give_up(const FoundFile& file);
    void keep(const std::string& file);
    void keep_used();
    void keep_for_scripts();
    PlannedCopy copy_of(const std::string& file, const t_projectcategory* category, const std::string& subfolder = {}) const;
    Copies copies_for(const std::string& file, const t_projectcategory* category);
    bool bring(const Copies& copies);
    void find_own_files(const std::string& folder);
    void find_lasting_links(const SearchEntries& entries);
    const PageFiles& files_of(const std::string& page);
    void choose_pins();
    std::vector<FileMove> all_moves() const;
    bool hold_blocked();
    bool hold_lost();
    bool bring_lost(const std::vector<LostName>& lost);

    const ProjectFiles m_files;
    const std::string m_root;
    const Consolidation m_aim;
    std::optional<FileNames> m_may_go;
    const bool m_clears_folders;
    std::vector<PlannedItem> m_items;
    const t_projectitem* m_missing_patcher = nullptr;
    ChangeableFolders m_changeable;
    const FolderListing m_present;
    const std::shared_ptr<FileIndex> m_index;      // of the folders in which the project looks
    NameCheck m_names;
    const std::unordered_set<std::string> m_used;
    std::vector<std::string> m_own_files;      // that may change
    std::unordered_set<std::string> m_lasting_links;
    std::unordered_map<std::string, std::string> m_own_names;
    std::unordered_map<std::string, PageFiles> m_pages;

    HeldFiles m_held;
    std::unordered_set<std::string> m_brought;      // for patchers that come from elsewhere: what lies beside them there

    Draft m_draft;
};
