// A method call for later, with its own copy of the atoms. Records that begin with it are made by store_call, which puts the
// atoms behind them in the same block, and freed with sysmem_freeptr.
#pragma once

#include <kiv/memory.h>
#include <kiv/queue.h>

#include <algorithm>
#include <new>

#include "core/messages/working_for.h"
#include "core/object/object_range.h"

struct StoredCall {
    void* x;
    t_gimme_function function;
    t_symbol* selector;
    int32_t argc;
    t_atom* argv;
    t_object* asker;      // whom it is for

    void call() const
    {
        if (!function || (x && !is_object(x)))
            return;
        WorkingFor work(asker);
        function(x, selector, argc, argv);
    }
};

template<class T> T* store_call(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, const t_atom* argv)
{
    static_assert(std::is_base_of_v<StoredCall, T> && sizeof(T) % alignof(t_atom) == 0);
    size_t count = argv ? std::max(argc, 0) : 0;
    void* memory = sysmem_newptr(sizeof(T) + count * sizeof(t_atom));
    if (!memory)
        return nullptr;
    auto* call = new (memory) T {};
    auto* atoms = reinterpret_cast<t_atom*>(call + 1);
    std::copy_n(argv, count, atoms);
    static_cast<StoredCall&>(*call) = { x, function, selector, int32_t(count), atoms, working_for_later(x) };
    return call;
}
