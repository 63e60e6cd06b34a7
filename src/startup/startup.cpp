#include "startup/startup.h"

#include <kiv/post.h>

#include "core/classic.h"
#include "core/memory.h"
#include "core/object.h"
#include "core/symbol.h"
#include "core/threadstate.h"
#include "files/json.h"
#include "objects/dict.h"
#include "graphics/graphics.h"
#include "core/charset.h"
#include "patcher/box.h"
#include "patcher/patchline.h"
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
    { "dict", dict_initclass },
    { "graph", multigraph_initclass },
    { "through", through_initclass },
};

constexpr ClassSetup patcher_classes[] = {
    { "jpatcher_initclass", jpatcher_initclass },
    { "jpatchline_initclass", jpatchline_initclass },
    { "jbogus_initclass", jbogus_initclass },
    { "jnewobj_initclass", jnewobj_initclass },
    { "jinlet_initclass", jinlet_initclass },
    { "joutlet_initclass", joutlet_initclass },
};

bool jpatcher_api_init()
{
    for (auto& c : patcher_classes) {
        c.set_up();
        cpost("startup call: %s\n", c.name);
    }
    return true;
}

constexpr Step steps[] = {
    { "systhread_init", [] { return remember_main_thread(), true; } },
    { "mess_init", [] { return mess_init(), true; } },
    { "utils_init", [] { return utils_init(), true; } },
    { "obex_init", [] { return obex_init(classes) == 0; } },
    { "charset_init", [] { return charset_init(), true; } },
    { "m_obj_init", [] { return make_object_maker(), true; } },
    { "sched_init", [] { return sched_init(), true; } },
    { "eventreporter_init", [] { return eventreporter_init(), true; } },
    { "jgraphics_init", [] { return jgraphics_init(), true; } },
    { "mgraphics_initclass", [] { return mgraphics_initclass(), true; } },
    { "qd_initclass", [] { return qd_initclass(), true; } },
    { "jpatcher_api_init", jpatcher_api_init },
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
