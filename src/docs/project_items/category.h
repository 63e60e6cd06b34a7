// The six categories under which a project lists its files. Each has a folder of its name in the project folder, and their order
// is the same in the view, in the document and in lookups.
#pragma once

#include <kiv/symbol.h>

#include <cstddef>
#include <span>
#include <string_view>

struct t_projectcategory {
    bool holds(t_symbol* kind) const;
    size_t index() const;      // in the table

    const char* folder_name;                    // in lower case
    std::span<const char* const> included;      // file kinds; empty: any
    std::span<const char* const> excluded;
};

constexpr size_t project_category_count = 6;

std::span<const t_projectcategory> project_categories();
const t_projectcategory& project_patchercategory();
const t_projectcategory* project_categoryforkind(t_symbol* kind);             // null for collectives
const t_projectcategory* project_categoryforname(std::string_view file);      // by the suffix; null without a known one
const t_projectcategory* project_categorynamed(std::string_view name);        // whatever its case; null for other names
