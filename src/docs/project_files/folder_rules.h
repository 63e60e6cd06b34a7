// What the names in a project's folder mean, and so in which order files are looked for: first in the folder of their category,
// then in the project folder itself, then in its other subfolders, and last in those of inner projects. Whatever is tidied goes
// to where look-ups begin, so a name that has found a file keeps finding it.
#pragma once

#include <string_view>

#include "files/search/file_index.h"

inline constexpr const char* project_suffix = ".kivproj";
inline constexpr const char* open_actions_name = "openactions.txt";
bool is_project_document(std::string_view file);
bool is_projects_own_file(std::string_view name);      // the document, or the open actions

// Whether lookups and scans pass over a subfolder of this name: it belongs to version control, or holds what was set aside.
bool is_skipped_project_folder(std::string_view name);

// Whether look-ups for the file begin in this subfolder of a project folder.
bool is_category_folder_of(std::string_view subfolder, std::string_view file);

inline constexpr FolderOrder project_folder_order { is_category_folder_of, is_project_document };
