// What the user does to an inspector's attributes beside changing their values.
#pragma once

#include "dataview/inspector/inspector.h"

void jinspector_freeze(t_attreditor* row, bool is_frozen);

// Instance attributes are those that the user has added to an object. They hold any atoms.
void add_instance_attribute(t_inspector* x);
void remove_instance_attribute(t_attreditor* row);
void rename_instance_attribute(t_attreditor* row, t_symbol* name);      // a name in use is refused, with an error

void copy_attribute(t_attreditor* row);
void paste_attribute(t_attreditor* row);
