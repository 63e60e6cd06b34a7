// What the document of a project lists, whether that is open or not. A null dictionary counts as an empty one. For any thread.
#pragma once

#include <string>
#include <vector>

#include "core/containers/dictionary.h"
#include "docs/project_files/search_cache.h"
#include "docs/project_files/search_entries.h"
#include "docs/project_items/item_list.h"

SearchEntries search_entries_in(t_dictionary* document, t_pathid project_folder);      // with the fixed one
std::vector<ItemSettings> items_in(t_dictionary* document, t_pathid project_folder);

// A project that isn't open, as its document describes it.
struct ClosedProject {
    ClosedProject(t_pathid folder, const std::string& document);

    ItemList items;
    SearchCache search_cache;
};
