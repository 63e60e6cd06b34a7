// A project's document, NAME.kivproj in its folder. The program reads it and never saves it.
#pragma once

#include <kiv/dictionary.h>

#include <string>

#include "docs/project_files/folder_rules.h"
#include "docs/projects/project.h"

std::string project_documentname(t_symbol* name);

t_dictionary* project_serialize(t_project* x);      // the caller's
void project_deserialize(t_project* x, t_dictionary* d);

// Reads the document from the project folder. One that can't be read changes nothing.
void project_load(t_project* x);
