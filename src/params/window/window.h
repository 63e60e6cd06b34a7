// The parameters window: a locked patcher with one table, which has a row for each parameter of a hub and a column for each
// setting. The hub owns the window until the user closes it.
#pragma once

#include "params/hub/hub.h"

void show_parameters_window(t_param_hub* hub);      // opens it, or brings it to the front

// ---- table.cpp ------------------------------------------------------------------------------------------------------
void param_hub_windata_initclass();
void add_parameter_rows(t_jbox* table, const std::vector<t_param_object*>& parameters);
