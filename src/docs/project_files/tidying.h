// One pass that puts a project's folder in order: what look-ups meet there is listed, a plan is made of that, and only a plan after
// which every patcher gets the same files is carried out. Whoever asks for it tells the project what has moved.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "docs/project_files/folder_plan.h"
#include "docs/project_files/name_check.h"
#include "docs/project_files/own_folders.h"

// The files that a project finds in its folder.
FolderListing list_project_folder(SearchCache& cache, const std::string& project_folder);

// Where these files lie once a plan is carried out.
std::vector<FileMove> moves_of(const FolderPlan& plan, const std::string& project_folder);

class Tidying {
public:
    // Looks and plans, and changes nothing yet.
    Tidying(const ProjectFiles& files, t_pathid project_folder, Organizing which);

    const FolderPlan& plan() const { return m_plan; }
    std::string new_name(const ListedFile& file) const;
    std::vector<const ListedFile*> carry_out();      // answers what has moved

private:
    void keep_page(const ListedFile& file);
    const t_projectcategory* category_for(const ListedFile& file);
    void make_plan(t_pathid project_folder);
    bool move(const ListedFile& file);

    const ProjectFiles m_files;
    const std::string m_root;
    const Organizing m_which;
    ChangeableFolders m_changeable;
    CategoryFolders m_targets;
    std::unordered_set<std::string> m_staying;      // full names
    FolderListing m_listing;
    FolderPlan m_plan;
};
