// The attributes that were changed last while they were inspected: one list for those that every box has, and one for each
// class. The lists are kept beside the preferences.
#pragma once

#include <kiv/path.h>

// A class name of null means the list of box attributes.
void add_recent_attribute(t_symbol* class_name, t_symbol* attribute);
bool is_recent_attribute(t_symbol* class_name, t_symbol* attribute);

void read_recent_attributes(t_pathid folder);
void write_recent_attributes(t_pathid folder);
