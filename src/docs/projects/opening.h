// The files of projects that are being edited.
#pragma once

#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "docs/projects/project.h"

struct t_jed;

bool is_empty_file(const FoundFile& file);      // as that of a new patcher, since the program writes no documents

void open_chosen_item(t_project* x, t_projectitem* item);      // for a person, who is told why nothing opens

// The files that come with a project: those of its items, wherever they lie, and all in its folder.
class FilesOfProject {
public:
    explicit FilesOfProject(t_project* x);
    bool contains(const char* full_name) const;
    t_symbol* item_of(const char* full_name) const;      // its name, or null

private:
    std::string m_folder;
    std::unordered_map<std::string, t_symbol*> m_items;      // by the real names of their files
};

// While one lives, an item may get a file of its own in the place of one from elsewhere, or give that up. At the end its texts, and the
// project's patchers that come from it, belong to the file that the project then uses. That has to say the same.
class OpenItems {
public:
    explicit OpenItems(t_project* x);
    ~OpenItems();
    OpenItems(const OpenItems&) = delete;
    OpenItems& operator=(const OpenItems&) = delete;

private:
    t_project* m_project;
    std::vector<std::pair<t_symbol*, t_jed*>> m_texts;      // with the items' names
    std::vector<std::pair<t_symbol*, t_jpatcher*>> m_patchers;
};

std::string listed_names(const std::set<std::string>& names);      // the first twenty, and how many more there are

std::set<std::string> changed_patchers(t_project* x);      // the names of the project's patchers whose changes no file has
bool has_unsaved_work(t_project* x);                       // such patchers, or changed texts of the project's files

// Offers to save each changed text of the project's files. False when the user cancels, or when one can't be saved.
bool offer_to_save_texts(t_project* x);
