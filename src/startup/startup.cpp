#include "startup/startup.h"

#include <kiv/eventcontext.h>
#include <kiv/itm.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/scheduler.h>
#include <kiv/sysinfo.h>

#include "app/clues.h"
#include "app/devicechanges.h"
#include "app/engine.h"
#include "app/eventpump.h"
#include "app/kivmenus.h"
#include "app/kivobject.h"
#include "app/loader.h"
#include "app/menubarbox.h"
#include "app/startupfiles.h"
#include "core/atom.h"
#include "core/charset.h"
#include "core/classic.h"
#include "core/memory.h"
#include "core/messagestack.h"
#include "core/object.h"
#include "core/post.h"
#include "core/symbol.h"
#include "core/threadstate.h"
#include "dataview/cluewindow.h"
#include "dataview/console.h"
#include "dataview/filepreferences.h"
#include "dataview/midisetupwindow.h"
#include "dataview/testboxes.h"
#include "files/boxcolors.h"
#include "files/collective.h"
#include "files/database.h"
#include "files/dependencies.h"
#include "files/filedialogs.h"
#include "files/fileformats.h"
#include "files/json.h"
#include "files/languages.h"
#include "files/pathcache.h"
#include "files/places.h"
#include "files/preferences.h"
#include "files/searchpath.h"
#include "files/xmltree.h"
#include "graphics/display.h"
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
#include "patcher/drag.h"
#include "patcher/labels.h"
#include "patcher/patchline.h"
#include "patcher/pvar.h"
#include "patcherview/patcherview.h"
#include "system/system.h"
#include "ui/dialogs.h"
#include "ui/pointer.h"
#include "ui/ui.h"

namespace {

struct Step {
    const char* name;
    void (*take)();
    bool (*is_needed)() = nullptr;      // always, without it
};

// For a step whose subsystem has yet to come, or which another one has made needless.
void nothing() { }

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

constexpr Step patcher_steps[] = {
    { "jpatcher_syms_init", nothing },
    { "jgraphics_init", jgraphics_init },
    { "mgraphics_initclass", mgraphics_initclass },
    { "jpatcher_initclass", [] { jpatcher_initclass(), classfactory_initclass(); } },
    { "patcherview_initclass", patcherview_initclass },
    { "jwind_initclass", [] { jwind_initclass(), patchermenus_init(); } },
    { "jpatchline_initclass", jpatchline_initclass },
    { "jpatchercontroller_initclass", jpatchercontroller_initclass },
    { "jundo_initclass", jundo_initclass },
    { "jsoundfile_initclass", nothing },
    { "localize_init", localize_init },
    { "jnewobj_initclass", jnewobj_initclass },
    { "textfield_initclass", textfield_initclass },
    { "jinlet_initclass", jinlet_initclass },
    { "joutlet_initclass", joutlet_initclass },
    { "clipboard_initclass", clipboard_initclass },
    { "jkivwindow_initclass", jkivwindow_initclass },
    { "jweb_initclass", nothing },
    { "jglbox_initclass", nothing },
    { "qd_initclass", qd_initclass },
    { "jbpatcher_initclass", jbpatcher_initclass },
    { "jpatcherholder_initclass", nothing },
    { "jpopupholder_initclass", jpopupholder_initclass },
    { "jgraphics_tester_initclass", nothing },
    { "jdatatest_initclass", jdatatest_initclass },
    { "indexmap_initclass", nothing },
    { "jdataview_initclass", [] { jdataview_initclass(), filepreferences_initclass(); } },
    { "jdatatree_initclass", nothing },
    { "jinspector_initclass", nothing },
    { "jdrag_initclass", jdrag_initclass },
    { "wiretap_initclass", nothing },
    { "jbogus_initclass", jbogus_initclass },
    { "jclue_initclass", [] { clues_init(), cluewindow_init(); } },
    { "docwindow_initclass", nothing },
    { "refbarwindow_initclass", nothing },
    { "jed_initclass", jed_initclass },
    { "drawercontroller_initclass", nothing },
    { "jpreset_initclass", jpreset_initclass },
    { "boxlayer_initclass", boxlayer_initclass },
    { "ostrinwind_initclass", nothing },
    { "jdevicechangedetector_initclass", jdevicechangedetector_initclass },
    { "dependencylist_initclass", nothing },
    { "dependency_initclass", nothing },
    { "objectpalette_definepreferences", nothing },
    { "objdata_init", nothing },
    { "explorer_initclass", nothing },
    { "details_initclass", nothing },
    { "obc_initclass", nothing },
    { "iconpalette_initclass", nothing },
    { "querykind_initclass", nothing },
    { "querylist_initclass", nothing },
    { "refbar_initclass", nothing },
    { "rolodex_initclass", nothing },
    { "projectview_initclass", nothing },
    { "jpluginwrapper_initclass", nothing },
    { "jaudiowrapper_initclass", nothing },
    { "colorpanel_initclass", nothing },
    { "markup_initclass", nothing },
    { "dictionaryview_initclass", nothing },
    { "helpover_initclass", nothing },
    { "jpatcher_registerfileformats", nothing },
};

void (*before_step)(const char* name);

// On a terminal a start says nothing when all is well; what it posts is mirrored there.
template<class... Args> void write_log(const char* format, Args... args)
{
    if (has_debugger_output)
        cpost(format, args...);
}

template<size_t Count> void take(const Step (&steps)[Count])
{
    for (auto& step : steps) {
        if (step.is_needed && !step.is_needed())
            continue;
        before_step(step.name);
        write_log("startup call: %s\n", step.name);
        step.take();
    }
}

void m_obj_init()
{
    make_object_maker();
    kiv_initclass();
    object_register(sym::nobox, symbol_unique(), sym::kiv->thing);      // others attach to it
    loader_init();
    dialogs_init();
    pointer_init();
}

void tell_language()
{
    auto language = translation_getpreferredlanguage();
    write_log("code: %s, name %s\n", language.code, language.name ? language.name : "");
}

void load_extensions()
{
    startup_load("extensions");
    if (auto* thing = gensym("##setplugpath##")->thing)      // a function that one of them left to be called now
        reinterpret_cast<void (*)()>(thing)();
}

// It was open when the program ended.
bool had_clue_window()
{
    if (preferences_getlong("cluewindow_startup") == 0)
        return false;
    display_init();
    return has_display();
}

void show_clue_window()
{
    auto no_arguments = atoms_of(0, 0, 0);
    typedmess(sym::kiv->thing, gensym("showclue"), int32_t(no_arguments.size()), no_arguments.data());
}

constexpr Step steps[] = {
    { "main_initsupportfolder", main_initsupportfolder },
    { "path_getappfileref", nothing },
    { "sysinfo_acquire", sysinfo_acquire },
    { "systhread_init", remember_main_thread },
    { "mess_init", mess_init },
    { "utils_init", utils_init },
    { "defer_init", nothing },
    { "obex_init", [] { obex_init(classes); } },
    { "charset_init", charset_init },
    { "filepreferences_initclass", nothing },
    { "jsonreader_initclass", nothing },
    { "jsonwriter_initclass", nothing },
    { "msg_stack_init", msg_stack_init },
    { "obj2_init", operators_initclass },
    { "sysinfo_getappname", sysinfo_getappname },
    { "fileformat_init", fileformat_init },
    { "path_init", path_init },
    { "translation_init", translation_init },
    { "m_obj_init", m_obj_init },
    { "preferences_preload", preferences_preload },
    { "path_initprefs", path_initprefs },
    { "translation_initpaths", translation_initpaths },
    { "get_kivversion", nothing },
    { "xpcoll_init", xpcoll_init },
    { "fontinfo_init", nothing },
    { "fontmap_init", nothing },
    { "kivpcre_init", kivpcre_init },
    { "eventcontext_startup", nothing },
    { "eventcontext_begin", [] { eventcontext_begin(EVENTCONTEXT_STARTUP, 0, 0, nullptr); } },
    { "sched_init", sched_init },
    { "fileutils_init", fileutils_init },
    { "boxcolor_init", boxcolor_init },
    { "jpatcher_api_init", [] { take(patcher_steps); } },
    { "preferences_startup", [] { translation_definepreferences(), preferences_startup(); } },
    { "onecopy_init", onecopy_init },
    { "key_initclass", nothing },
    { "keyup_initclass", nothing },
    { "itm_initclass", itm_initclass },
    { "startup_load(init)", [] { startup_load("init"); } },
    { "sched_midiinit", [] { sysmidi_init(), midisetupwindow_init(); } },
    { "ad_load", ad_load },
    { "path_buildcache", path_buildcache },
    { "startup_load(extensions)", load_extensions },
    { "defaults_startup", [] { defaults_startup(); } },
    { "init_windowanimation", nothing },
    { "sched_start", sched_start },
    { "sysmenu_init", sysmenu_init },
    { "interface_init", interface_init },
    { "prototype_init5", nothing },
    { "post_init", nothing },
    { "bitwrap_init", nothing },
    { "internals_initclass", [] { internals_initclass(), menubar_initclass(); } },
    { "globalsymbol_initclass", globalsymbol_initclass },
    { "single_open", single_open, [] { return is_standalone; } },
    { "path_setdefault", [] { path_setdefault(path_application()); } },
    { "kernel_init", kernel_init },
    { "showclue", show_clue_window, had_clue_window },
    { "pathcache_new", pathcache_new },
    { "translation_getpreferredlanguage", tell_language },
    { "eventreporter_init", eventreporter_init },
    { "eventcontext_end", [] { eventcontext_end(0); } },
};

}

void start_up(void (*before_each)(const char* name))
{
    before_step = before_each;
    take(steps);
    kivapplication_initclass();
}
