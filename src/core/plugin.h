// Loading the file of a plug-in. Where it is found, and which files failed a moment ago, is known to whoever asks.
#pragma once

#include <kiv/api.h>

// Runs the plug-in's main, which describes its classes; false when there is none, and the reason is posted. The path names
// the folder too, or the loader would search the system's libraries. A path id other than 0 tells where the file came from.
bool load_plugin(const char* path, t_symbol* class_name, int16_t path_id = 0);
