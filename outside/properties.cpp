// The properties that every plug-in shipped with the program exports.
#include <kiv/plugin.h>

KIV_PLUGIN_PROPERTIES(R"({ "vandrelfactoryexternal" : "yes", "version" : [ )" KIV_VERSION " ] }")
