// The files of projects that are being edited.
#pragma once

#include <string>
#include <vector>

#include "docs/projects/project.h"

bool is_empty_file(const FoundFile& file);      // as that of a new patcher, since the program writes no documents

void open_chosen_item(t_project* x, t_projectitem* item);      // for a person, who is told why nothing opens

// The text windows' editors for this file. One that belongs to a box is none of them.
std::vector<t_jed*> texts_of_file(const std::string& full_name);
