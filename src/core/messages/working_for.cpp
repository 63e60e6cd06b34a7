#include "core/messages/working_for.h"

#include <kiv/held_writes.h>
#include <kiv/thrown.h>

#include "core/atoms/known_symbols.h"
#include "core/object/extra.h"
#include "core/object/object.h"
#include "core/object/object_range.h"

constinit thread_local const WorkingFor* WorkingFor::s_innermost = nullptr;

static bool has_place(void* x)
{
    return is_object(x) && (patcher_around(x) || object_classname(x) == sym::jpatcher || object_classname(x) == sym::project);
}

// The innermost first; null stands for nobody.
template<class IsLast> void visit_those_at_work(IsLast is_last)
{
    auto* context = current_eventcontext;
    for (auto* work = WorkingFor::s_innermost;; work = work->m_outer) {
        for (auto* end = work ? work->m_context : nullptr; context && context != end; context = context->previous)
            if (context->object && is_last(context->object))
                return;
        if (!work || is_last(work->m_object))
            return;
        context = work->m_context;
    }
}

t_object* working_for()
{
    t_object* found = nullptr;
    visit_those_at_work([&](void* x) {
        if (has_place(x))
            found = static_cast<t_object*>(x);
        return found || !x;
    });
    return found;
}

std::vector<t_object*> all_at_work()
{
    std::vector<t_object*> all;
    visit_those_at_work([&](void* x) {
        if (is_object(x))
            all.push_back(static_cast<t_object*>(x));
        return false;
    });
    return all;
}

t_object* working_for_later(void* x) { return has_place(x) ? static_cast<t_object*>(x) : working_for(); }

void finish_work(void* x, void (*function)(void* argument), void* argument) noexcept
{
    EndingLocksLeft clocks_go_on;
    WorkingFor work(static_cast<t_object*>(x));
    kiv::call_watched([x] { return object_classname(x); }, [=] { function(argument); });
}
