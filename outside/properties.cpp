// What every plug-in that comes with the program says of itself.
#include <kiv/plugin.h>

KIV_PLUGIN_PROPERTIES(R"({ "vandrelfactoryexternal" : "yes", "version" : [ )" KIV_VERSION " ] }")
