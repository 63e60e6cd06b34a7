// The plug-in whose main is running: the classes that it registers bear the name of its file.
#pragma once

#include <kiv/api.h>

struct PluginContext {
    t_symbol* class_name;      // the class that was asked for
    t_symbol* file_name;       // without its suffix
    int16_t path;
};

extern PluginContext* plugin_context;      // null while none is being loaded
