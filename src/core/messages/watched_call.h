// Where the program itself calls a box, as to paint it or for the pointer, the method may be a stranger's. One that throws ends the
// program, which then says whose it was (kiv/thrown.h). Outlets, typed messages, clocks and queues do the same.
#pragma once

#include <kiv/object.h>
#include <kiv/thrown.h>

template<class... Args> t_word call_watched_method(void* x, t_symbol* selector, Args... args)
{
    return kiv::call_watched([x] { return object_classname(x); }, [&] { return object_method(x, selector, args...); });
}
