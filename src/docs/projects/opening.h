// Opening and closing a project's items, the files that the user adds through dialogs, and the open actions.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "docs/projects/project.h"

struct t_jed;

// Any item, and the project itself, may have been freed when these two return.
int32_t project_openitem(t_project* x, t_projectitem* item);      // 1 when something was opened
bool project_closeitem(t_project* x, t_projectitem* item);        // false when its patcher stays open

// A new patcher's file is empty, as the program writes no documents.
bool is_empty_file(const FoundFile& file);

void project_openitemlater(t_project* x, t_symbol* name);

// The text windows' editors for this file. One that belongs to a box is none of them.
std::vector<t_jed*> texts_of_file(const std::string& full_name);
std::vector<std::pair<t_symbol*, t_jed*>> open_texts(t_project* x);      // those of all items, with the items' names

// Makes the patcher the item's open one: it belongs to the project and keeps it alive. The second function hears of its end.
void project_adoptpatcher(t_project* x, t_projectitem* item, t_object* patcher);
void project_forgetpatcher(t_project* x, t_object* patcher);

// The project lets go of the item's patcher, also when that stays open.
void project_abandonpatcher(t_project* x, t_projectitem* item, bool closes = true);

void project_addexistingfile(t_project* x);
void project_addnewfile(t_project* x, const t_projectcategory* category);      // null: the dialog begins in the project folder

// The messages in the project folder's "openactions.txt".
void project_runopenactionslater(t_project* x);
void project_showopenactions(t_project* x);
