// Labels that the user reads in the place of internal names, for example those of the steps that can be undone.
// The labels stand in the file "kivelements.json" of the folder "interfaces".
#pragma once

#include <kiv/path.h>

void localize_init();
int32_t localize_readfile(t_pathid folder);

// Without a label, gives the identifier itself and returns -1.
int32_t localize_lookup(t_symbol* class_name, t_symbol* identifier, const char** text);
