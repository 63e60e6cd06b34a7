// The part of kiv/thread.h that is the program's own.
#pragma once

#include <kiv/thread.h>

#include <thread>
#include <utility>

// What every thread of the program begins with: it flushes denormals, and has a stack on which a crash can be reported.
void prepare_thread();

// A thread that somebody owns and joins. systhread_create starts the others.
template<class Function> std::thread start_thread(Function function)
{
    return std::thread([function = std::move(function)]() mutable {
        prepare_thread();
        function();
    });
}

// Marks the calling thread as one that runs a scheduler; the main thread is never marked.
void mark_scheduler_thread();
