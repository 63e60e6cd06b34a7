// The running program: its file name, command line and window. The texts are UTF-8 and last as long as the program runs.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

const char* main_get_appname(void) noexcept;
const char* main_get_appfilename(void) noexcept;      // the program's full name
const char* main_get_commandline(void) noexcept;      // the whole command line, with a blank between the arguments
void* main_get_instance(void) noexcept;               // a handle for dlsym

// The native window of the active window, for a plug-in that shows a window of its own above it; null without one. The two
// functions answer the same.
void* main_get_frame(void) noexcept;
void* main_get_client(void) noexcept;

// Kept for old plug-ins; they do nothing.
void milf_init(void) noexcept;
void plug_init(void) noexcept;
void plug_free(void) noexcept;

KIV_END
