// How a project's folder gets in order, decided before anything is touched: nothing here looks at the disk.
//
// A name means the file beside the patcher that asks, or the first one that the project finds. So a file moves only when no other
// folder holds one that the same name may mean, and a patcher neither leaves such files nor comes beside one. Then it doesn't matter
// who asks, and from where.
#pragma once

#include <string>
#include <vector>

#include "docs/project_items/category.h"
#include "files/search/file_index.h"

struct ListedFile {
    std::string folder, name;                         // the first is a full name
    const t_projectcategory* category = nullptr;      // to whose folder it should move; null: it stays where it is

    std::string full_name() const { return folder + '/' + name; }
};

using FolderListing = std::vector<ListedFile>;      // a project folder's files, in the order in which look-ups meet them

struct FolderPlan {
    std::vector<const ListedFile*> moves;      // each to the folder of its category
    std::vector<const ListedFile*>
        namesakes;      // that stay, though they should move: the project finds another file of the name first
};

// `patchers_folder` is the full name of the folder to which patchers go.
FolderPlan plan_folder(const FolderListing& listing, const std::string& patchers_folder);
