// Stops messages that go round in a loop of cords. A send that finds little stack left silences its thread until the
// outermost send has returned; then the top patcher is marked once, and its outlets stay silent on every thread until the
// user has dismissed the message about it.
#pragma once

#include <kiv/lowlevel.h>

#include "core/base/thread_state.h"
#include "core/messages/outlet.h"

constexpr const char* overflow_text = "stack overflow -- outlets are disabled until this message is cleared";

inline uintptr_t stack_pointer()
{
    uintptr_t here;
    asm("mov %%rsp, %0" : "=r"(here));
    return here;
}

void find_stack_limit();                   // of this thread
void begin_overflow(t_object* owner);      // silences this thread
void end_overflow();                       // as its outermost send returns; does nothing further in

bool is_silenced(t_object* owner);      // while `attention` is not 0
t_object* object_gettoppatcher(t_object* x);

void set_up_overflow_listener();

// For code that hands messages on without an outlet: the call is guarded and silenced like a send of the owner's.
template<class Call> void call_guarded(t_object* owner, Call call)
{
    if (this_thread.stack_limit == 0)
        find_stack_limit();
    Busy sending(this_thread.depth);
    if (attention != 0 && is_silenced(owner))
        return;
    if (stack_pointer() > this_thread.stack_limit)
        call();
    else
        begin_overflow(owner);
    if (this_thread.is_overflowing)
        end_overflow();
}
