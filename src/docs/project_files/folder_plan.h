// How a project's folder gets in order, decided before anything is touched: nothing here looks at the disk. A name stands for the
// first file that a look-up meets. So only that one may go to the folder of its category, where look-ups begin, and only what
// lies behind it there may be put away.
#pragma once

#include <string>
#include <vector>

#include "docs/project_items/category.h"

struct ListedFile {
    std::string folder, name;                         // the first is a full name
    const t_projectcategory* category = nullptr;      // whose folder it should lie in; null: it stays where it is
};

using FolderListing = std::vector<ListedFile>;      // a project folder's files, in the order in which look-ups meet them

struct FolderPlan {
    std::vector<const ListedFile*> moves;           // each to the folder of its category
    std::vector<const ListedFile*> duplicates;      // of what lies there then, so that no look-up meets them
};

FolderPlan plan_folder(const FolderListing& listing, const std::string& project_folder);

// Whether each name stands for the same file afterwards, all that has to stay does so, and no two files go to one place.
bool is_sound(const FolderPlan& plan, const FolderListing& listing);
