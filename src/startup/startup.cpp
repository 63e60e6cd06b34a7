// The steps of the start, in their order.
#include "startup/startup.h"

#include <kiv/eventcontext.h>
#include <kiv/itm.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/scheduler.h>
#include <kiv/sysinfo.h>

#include <clocale>

#include "app/kiv/kiv_menus.h"
#include "app/kiv/kiv_object.h"
#include "app/lifecycle/device_changes.h"
#include "app/lifecycle/engine.h"
#include "app/lifecycle/event_pump.h"
#include "app/lifecycle/startup_files.h"
#include "app/loading/loader.h"
#include "app/menus/menubar_box.h"
#include "app/services/clues.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/symbol.h"
#include "core/base/memory.h"
#include "core/base/post.h"
#include "core/base/thread_state.h"
#include "core/messages/message_stack.h"
#include "core/object/object.h"
#include "core/plugins/classic.h"
#include "core/text/charset.h"
#include "dataview/browsers/browsers.h"
#include "dataview/console/console.h"
#include "dataview/drawer/drawer_controller.h"
#include "dataview/inspector/start.h"
#include "dataview/model/test_boxes.h"
#include "dataview/tree/trees.h"
#include "dataview/windows/clue_window.h"
#include "dataview/windows/file_preferences.h"
#include "dataview/windows/midi_setup_window.h"
#include "dataview/windows/watchpoint_window.h"
#include "docs/project_files/default_folders.h"
#include "docs/project_window/view.h"
#include "docs/project_window/window.h"
#include "docs/project_window/workspace.h"
#include "docs/projects/project.h"
#include "docs/reference/reference.h"
#include "docs/web/device_window.h"
#include "docs/web/web.h"
#include "files/database/database.h"
#include "files/formats/collective.h"
#include "files/formats/file_formats.h"
#include "files/io/file_dialogs.h"
#include "files/io/obfile.h"
#include "files/markup/json.h"
#include "files/markup/xml_tree.h"
#include "files/paths/places.h"
#include "files/preferences/languages.h"
#include "files/preferences/preferences.h"
#include "files/preferences/saved_colors.h"
#include "files/search/class_reference.h"
#include "files/search/dependencies.h"
#include "files/search/path_cache.h"
#include "files/search/search_path.h"
#include "graphics/drawing/display.h"
#include "graphics/graphics.h"
#include "objects/control/loadbang.h"
#include "objects/data/regex.h"
#include "objects/dict/dict.h"
#include "objects/midi/midi_system.h"
#include "objects/objects.h"
#include "objects/visual/text_field.h"
#include "params/params.h"
#include "params/remote/remote.h"
#include "patcher/box/box.h"
#include "patcher/box/drag.h"
#include "patcher/classes/object_data.h"
#include "patcher/classes/pvar.h"
#include "patcher/cords/patchline.h"
#include "patcher/model/domain.h"
#include "patcher/settings/defaults.h"
#include "patcher/settings/labels.h"
#include "patcher/settings/prototypes.h"
#include "patcherview/patcherview.h"
#include "system/system.h"
#include "ui/dialogs/dialogs.h"
#include "ui/input/pointer.h"
#include "ui/markup/markup.h"
#include "ui/panels/panels.h"
#include "ui/sound/sound.h"
#include "ui/sound/sound_file_object.h"
#include "ui/ui.h"

namespace {

struct Step {
    const char* name;
    void (*take)();
    bool (*is_needed)() = nullptr;      // null: the step is always taken
};

// A step that is only logged: its tables are constants here, are made when they are first used, or come with another step.
void done_elsewhere() { }

// A step that sets up several modules, in this order.
template<auto... functions> void in_turn() { (functions(), ...); }

constexpr ClassSetup classes[] = {
    { "scheduler", scheduler_init },
    { "sketch", sketch_initclass },
    { "obfile", obfile_initclass },
    { "jsonreader", jsonreader_initclass },
    { "jsonwriter", jsonwriter_initclass },
    { "xmltree", xmltree_init },
    { "refpage", object_refpage_init },
    { "pathcache_fast", pathcache_initclass },
    { "dependencylist", dependencylist_initclass },
    { "dependency", dependency_initclass },
    { "param_object", param_object_initclass },
    { "dict", dict_initclass },
    { "loadbang", loadbang_initclass },
    { "pvar", pvar_initclass },
    { "graph", multigraph_initclass },
    { "through", through_initclass },
    { "project", project_initclass },
};

constexpr Step patcher_steps[] = {
    { "jpatcher_syms_init", done_elsewhere },
    { "jgraphics_init", jgraphics_init },
    { "mgraphics_initclass", mgraphics_initclass },
    { "jpatcher_initclass", in_turn<jpatcher_initclass, classfactory_initclass> },
    { "patcherview_initclass", patcherview_initclass },
    { "jwind_initclass", in_turn<jwind_initclass, patchermenus_init> },
    { "jpatchline_initclass", jpatchline_initclass },
    { "jpatchercontroller_initclass", jpatchercontroller_initclass },
    { "jundo_initclass", jundo_initclass },
    { "jsoundfile_initclass", jsoundfile_initclass },
    { "localize_init", localize_init },
    { "jnewobj_initclass", jnewobj_initclass },
    { "textfield_initclass", textfield_initclass },
    { "jinlet_initclass", jinlet_initclass },
    { "joutlet_initclass", joutlet_initclass },
    { "clipboard_initclass", in_turn<clipboard_initclass, patcher_text_initclass> },
    { "jkivwindow_initclass", jkivwindow_initclass },
    { "jweb_initclass", jweb_initclass },
    { "jglbox_initclass", done_elsewhere },
    { "qd_initclass", qd_initclass },
    { "jbpatcher_initclass", jbpatcher_initclass },
    { "jpatcherholder_initclass", in_turn<jpatcherholder_initclass, magnifier_init> },
    { "jpopupholder_initclass", jpopupholder_initclass },
    { "jgraphics_tester_initclass", jgraphics_tester_initclass },
    { "jdatatest_initclass", jdatatest_initclass },
    { "indexmap_initclass", done_elsewhere },
    { "jdataview_initclass", in_turn<jdataview_initclass, pathviewer_initclass> },
    { "jdatatree_initclass", in_turn<jdatatree_initclass, jdatatreetest_initclass> },
    { "jinspector_initclass", jinspector_initclass },
    { "jdrag_initclass", jdrag_initclass },
    { "wiretap_initclass", wiretap_initclass },
    { "jbogus_initclass", jbogus_initclass },
    { "jclue_initclass", in_turn<clues_init, cluewindow_init> },
    { "docwindow_initclass", docwindow_initclass },
    { "refbarwindow_initclass", refbarwindow_initclass },
    { "jed_initclass", jed_initclass },
    { "drawercontroller_initclass", drawercontroller_initclass },
    { "jpreset_initclass", jpreset_initclass },
    { "boxlayer_initclass", boxlayer_initclass },
    { "ostrinwind_initclass", ostrinwind_initclass },
    { "jdevicechangedetector_initclass", jdevicechangedetector_initclass },
    { "dependencylist_initclass", dependencylist_initclass },
    { "dependency_initclass", dependency_initclass },
    { "objectpalette_definepreferences", done_elsewhere },
    { "objdata_init", [] { objdata_init(); } },
    { "explorer_initclass", explorer_initclass },
    { "details_initclass", details_initclass },
    { "obc_initclass", obc_initclass },
    { "iconpalette_initclass", iconpalette_initclass },
    { "querykind_initclass", querykind_initclass },
    { "querylist_initclass", querylist_initclass },
    { "refbar_initclass", refbar_initclass },
    { "rolodex_initclass", rolodex_initclass },
    { "projectview_initclass", in_turn<projectview_initclass, workspace_initclass, projectwindow_initclass> },
    { "jpluginwrapper_initclass", jpluginwrapper_initclass },
    { "jaudiowrapper_initclass", jaudiowrapper_initclass },
    { "colorpanel_initclass", in_turn<colorpanel_initclass, fontpanel_init> },
    { "markup_initclass", markup_initclass },
    { "dictionaryview_initclass", dictionaryview_initclass },
    { "helpover_initclass", helpover_initclass },
    { "jpatcher_registerfileformats", done_elsewhere },
};

void (*before_step)(const char* name);

// The start-up log goes to the debugger output only: on a terminal a start says nothing when all is well.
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
    object_register(sym::nobox, symbol_unique(), sym::kiv->thing);      // so that others can attach to `kiv`
    kivremote_initclasses();
    loader_init();
    dialogs_init();
    pointer_init();
}

void log_language()
{
    auto language = translation_getpreferredlanguage();
    write_log("code: %s, name %s\n", language.code, language.name ? language.name : "");
}

void load_extensions()
{
    sysmenu_init();
    interface_init();      // or the patchers that open now would have no toolbars
    startup_load("extensions");
    if (auto* thing = sym::setplugpath->thing)      // a function that an extension left to be called now
        reinterpret_cast<void (*)()>(thing)();
}

// Whether the preference asks for a window, and it can be shown now.
bool wants_window(const char* preference)
{
    if (preferences_getlong(preference) == 0)
        return false;
    display_init();
    return has_display();
}

void show_clue_window()
{
    auto no_arguments = atoms_of(0, 0, 0);
    typedmess(sym::kiv->thing, sym::showclue, int32_t(no_arguments.size()), no_arguments.data());
}

constexpr Step steps[] = {
    { "main_initsupportfolder", main_initsupportfolder },
    { "path_getappfileref", done_elsewhere },
    { "sysinfo_acquire", sysinfo_acquire },
    { "systhread_init", remember_main_thread },
    { "mess_init", mess_init },
    { "utils_init", utils_init },
    { "defer_init", done_elsewhere },
    { "obex_init", [] { obex_init(classes); } },
    { "charset_init", charset_init },
    { "filepreferences_initclass", filepreferences_initclass },
    { "jsonreader_initclass", jsonreader_initclass },
    { "jsonwriter_initclass", jsonwriter_initclass },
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
    { "get_kivversion", done_elsewhere },
    { "xpcoll_init", xpcoll_init },
    { "fontinfo_init", done_elsewhere },
    { "fontmap_init", done_elsewhere },
    { "kivpcre_init", kivpcre_init },
    { "eventcontext_startup", done_elsewhere },
    { "eventcontext_begin", [] { eventcontext_begin(EVENTCONTEXT_STARTUP, 0, 0, nullptr); } },
    { "sched_init", sched_init },
    { "fileutils_init", fileutils_init },
    { "boxcolor_init", boxcolor_init },
    { "jpatcher_api_init", [] { take(patcher_steps); } },
    { "preferences_startup", in_turn<translation_definepreferences, project_definepreferences, preferences_startup> },
    { "onecopy_init", onecopy_init },
    { "key_initclass", key_initclass },
    { "keyup_initclass", keyup_initclass },
    { "itm_initclass", itm_initclass },
    { "startup_load(init)", [] { startup_load("init"); } },
    { "sched_midiinit", in_turn<sysmidi_init, midisetupwindow_init> },
    { "ad_load", ad_load },
    { "path_buildcache", path_buildcache },
    { "startup_load(extensions)", load_extensions },
    { "defaults_startup", [] { defaults_startup(); } },
    { "init_windowanimation", done_elsewhere },
    { "sched_start", sched_start },
    { "sysmenu_init", done_elsewhere },
    { "interface_init", done_elsewhere },
    { "prototype_init5", prototype_init5 },
    { "post_init", done_elsewhere },
    { "bitwrap_init", done_elsewhere },
    { "internals_initclass", in_turn<internals_initclass, menubar_initclass> },
    { "globalsymbol_initclass", globalsymbol_initclass },
    { "single_open", single_open, [] { return is_standalone; } },
    { "path_setdefault", [] { path_setdefault(path_application()); } },
    { "kernel_init", kernel_init },
    { "showclue", show_clue_window, [] { return wants_window("cluewindow_startup"); } },
    { "showexplorer", [] { show_floating_explorer(nullptr, 0, 0); }, [] { return wants_window("explorer_startup"); } },
    { "pathcache_new", pathcache_new },
    { "translation_getpreferredlanguage", log_language },
    { "eventreporter_init", eventreporter_init },
    { "eventcontext_end", [] { eventcontext_end(0); } },
};

}

void start_up(void (*before_each)(const char* name))
{
    std::setlocale(LC_CTYPE, "C.UTF-8");      // which JUCE asks for the case of a letter, and whether it is one
    before_step = before_each;
    take(steps);
    kivapplication_initclass();
    kivremote_watchsearchpath();
}
