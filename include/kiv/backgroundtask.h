// Background tasks run off the main thread, up to four at once, in the order in which they were queued. Both functions
// of a task run on the same worker thread; what must happen on the main thread goes through queue.h. Before an object
// is freed, backgroundtask_purge_object ends what concerns it.
#pragma once

#include <kiv/atom.h>

typedef struct t_backgroundtask t_backgroundtask;      // frees itself when it has run
typedef void (*t_backgroundtask_function)(void* x, void* argument, t_backgroundtask* task);

KIV_BEGIN

// `completion` and `task` may be null; nothing reads the flags. -1: there is no memory, or the program is quitting.
int32_t backgroundtask_execute(void* x, void* argument, t_backgroundtask_function function, t_backgroundtask_function completion,
    t_backgroundtask** task, int32_t flags) noexcept;

// Sends the first message on a worker thread, then the completion message when `completion_x` is not null. Atoms are copied.
int32_t backgroundtask_execute_method(void* x, t_symbol* selector, int32_t argc, const t_atom* argv, void* completion_x,
    t_symbol* completion_selector, int32_t completion_argc, const t_atom* completion_argv, t_backgroundtask** task,
    int32_t flags) noexcept;

int32_t backgroundtask_join(t_backgroundtask* task) noexcept;        // 0 when it waited, -1 when there was no such task
int32_t backgroundtask_cancel(t_backgroundtask* task) noexcept;      // 0 when it will never run, 1 when it has run
void backgroundtask_join_object(void* x) noexcept;
void backgroundtask_purge_object(void* x) noexcept;      // cancels each of the object's tasks

KIV_END
