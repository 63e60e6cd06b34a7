// What a box in parameter mode shows of its parameter: the attribute "valueof", whose own attributes are the settings and are
// saved with the box, and a copy of the user's settings on the box itself, with an underscore before each name. They all
// forward to the parameter object and hold nothing, and their marks are shared by all boxes.
#pragma once

#include "params/model/parameter.h"

void parameter_attribute_initclass();

void add_box_attributes(t_param_object* p);
void refresh_box_attributes(t_param_object* p);      // after a change that decides which are shown, or can be edited
void remove_published_attributes(t_object* box_object);
t_symbol* published_name(t_symbol* setting);      // with the underscore; null for a setting that is never published

// Whether a setting takes only numbers. The values of an Enum have names.
bool is_numeric_setting(const t_param_object* p, t_symbol* setting);
// Puts the number of an Enum's item in the place of its name. False when no item has it.
bool read_item_name(t_param_object* p, t_symbol* setting, t_atom& value);

// Without atoms a box that has no scripting name gets one.
void set_scripting_name(t_param_object* p, kiv::Atoms atoms);
