// What the document of a project lists, whether that is open or not. A null dictionary counts as an empty one. For any thread.
#pragma once

#include <vector>

#include "core/containers/dictionary.h"
#include "docs/project_files/search_entries.h"
#include "docs/project_items/item_list.h"

SearchEntries search_entries_in(t_dictionary* document, t_pathid project_folder);      // with the fixed one
std::vector<ItemSettings> items_in(t_dictionary* document, t_pathid project_folder);
