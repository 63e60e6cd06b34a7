// In which folders a project may move files. The user's other files must not become part of one.
#pragma once

#include "docs/project_files/default_folders.h"

// What a folder is that holds more than one project's files; null for any other. For any thread.
const char* shared_folder_kind(t_pathid folder);

// Whether the folder is all of a disk or memory stick, which may as a whole be one project.
bool is_users_volume(t_pathid folder);

// Whether a project's document alone may have files moved there: in the folder for projects, unless that lies among the user's music,
// pictures or videos. Anywhere else only the user does that.
bool may_tidy_unasked(t_pathid folder, DefaultFolder which);
