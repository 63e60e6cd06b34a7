// The files of projects that are being edited.
#pragma once

#include <set>
#include <string>
#include <unordered_map>

#include "docs/projects/project.h"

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

std::string listed_names(const std::set<std::string>& names);      // the first twenty, and how many more there are

// Offers to save each changed text of the project's files. False when the user cancels, or when one can't be saved.
bool offer_to_save_texts(t_project* x);
