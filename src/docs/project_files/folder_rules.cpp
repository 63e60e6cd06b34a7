#include "docs/project_files/folder_rules.h"

#include <string>

#include "docs/project_items/category.h"
#include "files/paths/names.h"

bool is_project_document(std::string_view file) { return name_key(suffix_of(file)) == project_suffix; }

bool is_projects_own_file(std::string_view name)
{
    auto key = name_key(name);
    return key == open_actions_name || key.find(project_suffix) != key.npos;
}

bool is_skipped_project_folder(std::string_view name)
{
    return name.starts_with('.') || name == "_DeletedItems" || name.starts_with("discarded") || name.starts_with("duplicates");
}

bool is_category_folder_of(std::string_view subfolder, std::string_view file)
{
    auto* category = project_categorynamed(subfolder);
    return category && category == project_categoryforname(file);
}
