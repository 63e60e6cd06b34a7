#include "startup/startup.h"

#include <kiv/itm.h>
#include <kiv/post.h>
#include <kiv/sysinfo.h>

#include "app/devicechanges.h"
#include "app/eventpump.h"
#include "app/kivmenus.h"
#include "app/kivobject.h"
#include "app/loader.h"
#include "app/menubarbox.h"
#include "core/charset.h"
#include "core/classic.h"
#include "core/memory.h"
#include "core/object.h"
#include "core/symbol.h"
#include "core/threadstate.h"
#include "dataview/console.h"
#include "files/boxcolors.h"
#include "files/collective.h"
#include "files/database.h"
#include "files/dependencies.h"
#include "files/filedialogs.h"
#include "files/fileformats.h"
#include "files/json.h"
#include "files/pathcache.h"
#include "files/preferences.h"
#include "files/searchpath.h"
#include "files/xmltree.h"
#include "graphics/graphics.h"
#include "objects/dict.h"
#include "objects/kivpcre.h"
#include "objects/loadbang.h"
#include "objects/midisystem.h"
#include "objects/objects.h"
#include "objects/textfield.h"
#include "patcher/box.h"
#include "patcher/defaults.h"
#include "patcher/domain.h"
#include "patcher/labels.h"
#include "patcher/patchline.h"
#include "patcher/pvar.h"
#include "system/system.h"
#include "ui/dialogs.h"
#include "ui/pointer.h"
#include "ui/ui.h"

namespace {

struct Step {
    const char* name;
    bool (*take)();
};

// For a step that can't fail.
template<void (*Function)()> bool done()
{
    Function();
    return true;
}

constexpr ClassSetup classes[] = {
    { "scheduler", scheduler_init },
    { "jsonreader", jsonreader_initclass },
    { "jsonwriter", jsonwriter_initclass },
    { "xmltree", xmltree_init },
    { "pathcache_fast", pathcache_initclass },
    { "dependencylist", dependencylist_initclass },
    { "dependency", dependency_initclass },
    { "dict", dict_initclass },
    { "loadbang", loadbang_initclass },
    { "pvar", pvar_initclass },
    { "graph", multigraph_initclass },
    { "through", through_initclass },
};

constexpr ClassSetup patcher_classes[] = {
    { "jpatcher_initclass", jpatcher_initclass },
    { "jpatcher_classfactory", classfactory_initclass },
    { "jwind_initclass", jwind_initclass },
    { "jpatchline_initclass", jpatchline_initclass },
    { "localize_init", localize_init },
    { "jbogus_initclass", jbogus_initclass },
    { "jnewobj_initclass", jnewobj_initclass },
    { "textfield_initclass", textfield_initclass },
    { "jinlet_initclass", jinlet_initclass },
    { "jbpatcher_initclass", jbpatcher_initclass },
    { "joutlet_initclass", joutlet_initclass },
    { "jpreset_initclass", jpreset_initclass },
    { "jkivwindow_initclass", jkivwindow_initclass },
    { "jdataview_initclass", jdataview_initclass },
};

bool jpatcher_api_init()
{
    for (auto& c : patcher_classes) {
        c.set_up();
        cpost("startup call: %s\n", c.name);
    }
    return true;
}

void m_obj_init()
{
    make_object_maker();
    kiv_initclass();
    loader_init();
    dialogs_init();
    pointer_init();
}

constexpr Step steps[] = {
    { "sysinfo_acquire", done<sysinfo_acquire> },
    { "systhread_init", done<remember_main_thread> },
    { "mess_init", done<mess_init> },
    { "utils_init", done<utils_init> },
    { "obex_init", [] { return obex_init(classes) == 0; } },
    { "charset_init", done<charset_init> },
    { "sysinfo_getappname", done<sysinfo_getappname> },
    { "fileformat_init", done<fileformat_init> },
    { "path_init", done<path_init> },
    { "m_obj_init", done<m_obj_init> },
    { "preferences_preload", done<preferences_preload> },
    { "path_initprefs", done<path_initprefs> },
    { "xpcoll_init", done<xpcoll_init> },
    { "kivpcre_init", done<kivpcre_init> },
    { "sched_init", done<sched_init> },
    { "fileutils_init", done<fileutils_init> },
    { "boxcolor_init", done<boxcolor_init> },
    { "itm_initclass", done<itm_initclass> },
    { "path_buildcache", done<path_buildcache> },
    { "globalsymbol_initclass", done<globalsymbol_initclass> },
    { "sched_midiinit", done<sysmidi_init> },
    { "pathcache_new", done<pathcache_new> },
    { "eventreporter_init", done<eventreporter_init> },
    { "jgraphics_init", done<jgraphics_init> },
    { "mgraphics_initclass", done<mgraphics_initclass> },
    { "qd_initclass", done<qd_initclass> },
    { "obj2_init", done<operators_initclass> },
    { "jpatcher_api_init", jpatcher_api_init },
    { "preferences_startup", done<preferences_startup> },
    { "jdevicechangedetector_initclass", done<jdevicechangedetector_initclass> },
    { "internals_initclass", done<internals_initclass> },
    { "menubar_initclass", done<menubar_initclass> },
    { "defaults_startup", defaults_startup },
    { "sysmenu_init", done<sysmenu_init> },
    { "interface_init", done<interface_init> },
    { "kivapplication_initclass", done<kivapplication_initclass> },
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
