// Which class lives in which file, where the names differ: the operators, and what the message "objectfile" says.
#pragma once

#include <kiv/path.h>

#include <vector>

// Records that a class lives in a file. An empty help name stands for the file's name.
void nametab_add(t_symbol* help_name, t_symbol* object_name, t_symbol* file_name);

// Writes the name of the file in which a class is looked for into a buffer of 512 bytes: the class's own name unless the
// table has another. Returns whether the table has one.
int32_t nametab_filename(char* file_name, t_symbol* class_name);

// The class that a file serves: its name without the suffix of a plug-in or patcher.
void nametab_namefromfilename(const char* file_name, t_symbol** class_name);

int32_t nametab_helpname(t_symbol* name, char* help_name);      // 0 and an empty text when none is recorded
int32_t nametab_namesforfile(t_symbol* file_name);              // how many classes it serves
std::vector<t_symbol*> nametab_objectnames();                   // all that are recorded

// Loads a plug-in's file for the sake of a class, unless it is loaded. 0 when its main was called, now or before.
int32_t loader_loadexternal(const char* file_name, t_pathid path, t_symbol* class_name);

// Finds and loads the plug-in of a class that nobody has registered.
bool load_class_from_file(t_symbol* class_name);
