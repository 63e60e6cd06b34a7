#include "app/engine.h"
#include "app/overdrive.h"
#include "core/util.h"
#include "files/filedialogs.h"
#include "files/places.h"
#include "files/preferences.h"
#include "patcher/defaults.h"
#include "patcher/userhistory.h"
#include "startup/startup.h"
#include "system/system.h"

// First what the user has set is written; the engine goes before the scheduler that it drives. Plug-ins stay loaded: the
// libraries' own ends, which are still to come, may call them.
static constexpr void (*steps[])() = {
    overdrive_forgetlocks,
    [] { preferences_write(); },
    defaults_save,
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
