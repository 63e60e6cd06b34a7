// What the user reads in the place of a name that the program uses within: of the steps that can be undone, for example.
// The labels stand in the file "kivelements.json" of the folder "interfaces".
#pragma once

#include <kiv/path.h>

void localize_init();
int32_t localize_readfile(t_pathid folder);

// The identifier itself, and -1, when it has no label.
int32_t localize_lookup(t_symbol* class_name, t_symbol* identifier, const char** text);
