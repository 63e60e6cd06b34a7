// YAML files are read and written by a class that a plug-in brings. Main thread only.
#pragma once

#include <kiv/dictionary.h>

// 0, or an error; -1 when there is no such plug-in. The caller owns the dictionary read.
int32_t yaml_bridge_read(const char* name, int16_t path, t_dictionary** d);
int32_t yaml_bridge_write(t_dictionary* d, const char* name, int16_t path);
