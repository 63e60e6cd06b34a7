#include "startup/startup.h"

#include <kiv/post.h>

#include "core/charset.h"
#include "core/classic.h"
#include "core/memory.h"
#include "core/object.h"
#include "core/symbol.h"
#include "core/threadstate.h"
#include "files/collective.h"
#include "files/dependencies.h"
#include "files/fileformats.h"
#include "files/json.h"
#include "files/pathcache.h"
#include "files/searchpath.h"
#include "files/xmltree.h"
#include "graphics/graphics.h"
#include "objects/dict.h"
#include "system/system.h"

namespace {

struct Step {
    const char* name;
    bool (*take)();
};

constexpr ClassSetup classes[] = {
    { "scheduler", scheduler_init },
    { "jsonreader", jsonreader_initclass },
    { "jsonwriter", jsonwriter_initclass },
    { "xmltree", xmltree_init },
    { "pathcache_fast", pathcache_initclass },
    { "dependencylist", dependencylist_initclass },
    { "dependency", dependency_initclass },
    { "dict", dict_initclass },
    { "graph", multigraph_initclass },
    { "through", through_initclass },
};

constexpr Step steps[] = {
    { "systhread_init", [] { return remember_main_thread(), true; } },
    { "mess_init", [] { return mess_init(), true; } },
    { "utils_init", [] { return utils_init(), true; } },
    { "obex_init", [] { return obex_init(classes) == 0; } },
    { "charset_init", [] { return charset_init(), true; } },
    { "fileformat_init", [] { return fileformat_init(), true; } },
    { "path_init", [] { return path_init(), true; } },
    { "m_obj_init", [] { return make_object_maker(), true; } },
    { "path_initprefs", [] { return path_initprefs(), true; } },
    { "xpcoll_init", [] { return xpcoll_init(), true; } },
    { "sched_init", [] { return sched_init(), true; } },
    { "path_buildcache", [] { return path_buildcache(), true; } },
    { "eventreporter_init", [] { return eventreporter_init(), true; } },
    { "jgraphics_init", [] { return jgraphics_init(), true; } },
    { "mgraphics_initclass", [] { return mgraphics_initclass(), true; } },
    { "qd_initclass", [] { return qd_initclass(), true; } },
    { "bitwrap_init", [] { return true; } },      // the resampling filters need no preparation
};

}

bool start_up()
{
    for (auto& step : steps) {
        if (!step.take())
            return false;
        cpost("startup call: %s\n", step.name);
    }
    return true;
}
