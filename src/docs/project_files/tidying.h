// One pass that puts a project's folder in order: what look-ups meet there is listed, a plan is made of that, and only a sound
// plan is carried out. Whoever asks for it tells the project what has moved.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "docs/project_files/folder_plan.h"
#include "docs/project_files/own_folders.h"
#include "docs/project_files/search_cache.h"
#include "docs/project_items/item_list.h"

class Tidying {
public:
    // Looks and plans, and changes nothing yet.
    Tidying(const ItemList& items, SearchCache& cache, std::string project_folder, Organizing files);

    const FolderPlan& plan() const { return m_plan; }
    std::string new_name(const ListedFile& file);      // of one that moves to the folder of its category

    struct Result {
        std::vector<const ListedFile*> gone;            // from the folders that they lay in
        std::vector<const ListedFile*> duplicates;      // that stay, since they lie deeper and have other contents
    };
    Result carry_out();

private:
    void keep_page(const ListedFile& file);
    const t_projectcategory* category_for(const ListedFile& file);
    bool move(const ListedFile& file);
    void put_away(const ListedFile& duplicate, Result& result);
    bool set_apart(const std::string& file, const std::string& name);

    const ItemList& m_items;
    std::string m_root;
    Organizing m_files;
    ChangeableFolders m_changeable;
    CategoryFolders m_targets;
    std::unordered_set<std::string> m_staying;      // full names
    FolderListing m_listing;
    FolderPlan m_plan;
};
