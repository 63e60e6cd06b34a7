// Other processes: finding them, starting them, and hearing when they end.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

int32_t sysprocess_getcurrentid(void) noexcept;
int32_t sysprocess_isrunning(int32_t id) noexcept;
int32_t sysprocess_activate(int32_t id) noexcept;                  // brings its window to the front
int32_t sysprocess_getpath(int32_t id, char** path) noexcept;      // a new text, freed with sysmem_freeptr
int32_t sysprocess_getid(const char* path) noexcept;               // 0 when nobody runs that program
int32_t sysprocess_fitsarch(int32_t id) noexcept;      // whether it can run here; waits for a process that is starting

// Answers the new process's id, or 0. No shell reads the arguments: they are split at blanks outside of double quotes.
int32_t sysprocess_launch(const char* path, const char* arguments) noexcept;

// Calls the function on a thread of its own when the process ends. Free the watcher with object_free, which waits for a
// call that is under way.
t_object* sysprocesswatcher_new(int32_t id, void (*function)(void* argument), void* argument) noexcept;

KIV_END
