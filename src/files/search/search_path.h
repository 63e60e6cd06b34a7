// Where files are looked for. There are five lists of folders; the search list is the one that names without a folder
// are found in, through an index of all its files.
#pragma once

#include <kiv/path.h>

#include <span>
#include <string>
#include <vector>

#include "files/search/file_index.h"

struct t_pathlist {
    std::vector<t_pathid> folders;
};

struct SearchPaths {
    t_pathlist startup, search, help, action, default_;
};

SearchPaths& search_paths();

// Adds a folder to a list; false when it is in the list already.
bool path_list_add(t_pathlist& list, t_pathid path);

void path_init();            // the path table and the program's own folders
void path_initprefs();       // the packages
void path_buildcache();      // from then on files are found

void path_build(t_pathid path, bool with_subfolders);      // adds to the search list
void path_searchlist_remove(t_pathid path, bool with_subfolders);
void path_poststartuppath();
void path_postlists();

void search_folder(t_symbol* folder, bool with_subfolders);      // by its full name, if it is there
void searchpath_setfrommessage(bool with_subfolders, int32_t argc, const t_atom* argv);
void helppath_set(t_symbol* folder);

// Looks for a file whoever asks, beside no document. A name may begin with folders, or be a full one. `renewals` is what
// take_folder_reports answered.
bool locatefile_globally(std::string_view name, Types types, FoundFile& found, uint32_t renewals);

// Looks only in the folders that belong to the program. For what no document may put something else in the place of.
bool locate_own_file(std::string_view name, Types types, FoundFile& found);

// For the program's icons, pages and help, which plug-ins may add to: the program's own file, else what the name means otherwise.
bool locate_own_file_first(std::string_view name, Types types, FoundFile& found);

std::vector<std::string> searchpath_basenames(Types types);      // by which files are found without a suffix; one may come twice

inline bool searches_thoroughly = false;      // reads all folders again before a file is given up
inline bool searches_for_missing = true;      // allows that second reading

// The folders of this name in all packages, as packages_getsubpathlist gives them.
std::vector<t_pathid> folders_of_packages(const char* name, t_pathid base);
