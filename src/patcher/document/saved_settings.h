// The settings of a box's attributes in its document, such as the name and range of a parameter: attributes of an attribute.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jbox.h>

#include <vector>

void write_settings(t_jbox* b, t_dictionary* d);

// They are kept with a new box until the object in it is there, and then given to that.
void keep_settings(t_jbox* b, t_dictionary* d);
void settle_settings(t_jbox* b);
void take_saved_settings(t_jbox* b, t_dictionary* d);      // both at once

// A setting of the box's value, such as the name of a parameter: what the box's own document says of it, also with "#1".
std::vector<t_atom> setting_in_file(t_jbox* b, t_symbol* setting);

// The document around an abstraction has given the setting another value, which the abstraction's file doesn't take over.
void set_from_outside(t_jbox* b, t_symbol* setting, const t_atom& in_file, const t_atom& present);
