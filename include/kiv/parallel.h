// Parallel tasks: one function runs on up to 64 threads at once, each with a worker record of its own, and executing
// ends when all of them have. Tasks share their threads, one task at a time, unless their priority gives them threads
// of their own.
#pragma once

#include <kiv/object.h>

typedef struct t_sysparallel_task t_sysparallel_task;
typedef struct t_sysparallel_worker t_sysparallel_worker;
typedef void (*t_sysparallel_function)(t_sysparallel_worker* worker);

// Values of `priority`. Each of them gives the task threads of its own.
enum {
    SYSPARALLEL_HIGH = 4,
    SYSPARALLEL_TIMECRITICAL = 8,
    SYSPARALLEL_OWNTHREADS = 0x20      // at the usual priority
};

struct t_sysparallel_worker {
    t_object ob;
    void* data;
    t_sysparallel_function function;
    t_sysparallel_task* task;
    int32_t index;          // from 0; the last one runs on the thread that called
    double begin_time;      // 0 unless the task takes times
    double end_time;
};

// The system's own state of a task lies behind these fields, so only sysparallel_task_new makes one.
struct t_sysparallel_task {
    t_object ob;
    void* data;
    t_sysparallel_function function;
    int32_t worker_count;
    t_sysparallel_worker** workers;
    uint8_t priority;
    char benchmark;         // not 0: takes the times
    int32_t iteration;      // for the caller's own use
    double begin_time;
    double end_time;
    volatile int32_t cancelled;      // cancelling stops no thread: a long function checks this flag
    int32_t no_dispatch;             // 1: executing runs only the last worker, on the thread that called
};

KIV_BEGIN

// Free a task with object_free. A maximum below 1 means as many as there are processors; so does a worker count of 0.
t_sysparallel_task* sysparallel_task_new(void* data, t_sysparallel_function function, int32_t maximum) noexcept;
void sysparallel_task_data(t_sysparallel_task* x, void* data) noexcept;
void sysparallel_task_workerproc(t_sysparallel_task* x, t_sysparallel_function function) noexcept;
int32_t sysparallel_task_workercount(t_sysparallel_task* x, int32_t count) noexcept;
int32_t sysparallel_task_execute(t_sysparallel_task* x) noexcept;      // -1 while its threads are busy
int32_t sysparallel_task_cancel(t_sysparallel_task* x) noexcept;
void sysparallel_task_benchprint(t_sysparallel_task* x) noexcept;

int32_t sysparallel_processorcount(void) noexcept;

// The workers of a task are made with it. One made here runs on the calling thread only.
t_sysparallel_worker* sysparallel_worker_new(void* data, t_sysparallel_function function, t_sysparallel_task* task) noexcept;
int32_t sysparallel_worker_execute(t_sysparallel_worker* x) noexcept;

// What the two classes do when object_free frees one: nobody else calls these.
void sysparallel_task_free(t_sysparallel_task* x) noexcept;
void sysparallel_worker_free(t_sysparallel_worker* x) noexcept;

KIV_END
