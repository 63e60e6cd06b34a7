// File watchers notify their owner when a file, or anything in a folder, has changed on disk: one second after the last
// of a burst of changes, on the main thread. The owner's class answers "filechanged" (owner, const char* name, int32_t
// path), declared ATOM_CANT. Make, start and stop them on the main thread.
#pragma once

#include <kiv/api.h>

typedef struct t_filewatcher t_filewatcher;

KIV_BEGIN

// An empty name, or that of a folder in the path, watches the folder. Free a watcher with object_free.
t_filewatcher* filewatcher_new(void* owner, int16_t path, const char* name) noexcept;

// Answers 0 also when there is no such file: the attribute "started" says whether it is watched. Inside a collective nothing
// changes, and the answer is the collective's path.
int32_t filewatcher_start(t_filewatcher* x) noexcept;
void filewatcher_stop(t_filewatcher* x) noexcept;

KIV_END
