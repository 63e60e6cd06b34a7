// What the program does before it ends, in order.
#include <kiv/lowlevel.h>

#include "app/lifecycle/engine.h"
#include "app/lifecycle/overdrive.h"
#include "core/base/post.h"
#include "docs/projects/project.h"
#include "files/io/file_dialogs.h"
#include "files/paths/places.h"
#include "files/preferences/preferences.h"
#include "files/search/class_reference.h"
#include "params/params.h"
#include "patcher/settings/defaults.h"
#include "patcher/settings/user_history.h"
#include "startup/startup.h"
#include "system/system.h"
#include "ui/panels/panels.h"

// First what the user has set is written; the engine goes before the scheduler that it drives. Plug-ins stay loaded: the
// exit handlers of JUCE and the C library, which run later, may call them.
static constexpr void (*steps[])() = {
    [] { is_console_mirrored = true; },      // its window has gone, and what can't be written must be told
    object_refpage_shutdown,
    overdrive_forgetlocks,
    parameter_colors_free,
    project_shutdown,
    [] { preferences_write(); },
    defaults_save,
    colorpanel_saveswatches,
    fontpanel_savelists,
    fileutils_write,
    userhistory_write,
    stop_engine,
    sched_stop,
    path_deletetempfiles,
    quittask_runall,
};

void tear_down()
{
    for (auto* step : steps)
        step();
}
