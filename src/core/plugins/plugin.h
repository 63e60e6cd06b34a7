// Loading the file of a plug-in. Finding the file, and remembering which files failed, is the caller's job.
#pragma once

#include <kiv/api.h>
#include <setjmp.h>

#include <string>

// Runs the plug-in's main, which describes its classes; false when there is none, and the reason is posted. The path names
// the folder too, or the loader would search the system's libraries. A path id other than 0 tells where the file came from.
// When the plug-in's own code crashes meanwhile, the program goes on without it.
bool load_plugin(const char* path, t_symbol* class_name, int16_t path_id = 0);

// A folder with libraries that plug-ins may need, besides those of the system.
void look_for_libraries_in(const std::string& folder);

// Where a crash of this thread goes, instead of ending the program; null: it ends.
inline constinit thread_local sigjmp_buf* crash_exit = nullptr;
