// What code may ask of the running program. The texts are UTF-8 and last as long as it runs.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

const char* main_get_appname(void) noexcept;
const char* main_get_appfilename(void) noexcept;      // the program's full name
const char* main_get_commandline(void) noexcept;      // all of it, with a blank between the arguments
void* main_get_instance(void) noexcept;               // a handle for dlsym

// The system's window behind the active one, for whoever shows something of his own above it; null without one. Both are
// the same.
void* main_get_frame(void) noexcept;
void* main_get_client(void) noexcept;

// Kept for old plug-ins; they do nothing.
void milf_init(void) noexcept;
void plug_init(void) noexcept;
void plug_free(void) noexcept;

KIV_END
