#include "core/messages/working_for.h"

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"

constinit thread_local const WorkingFor* WorkingFor::s_innermost = nullptr;

static bool has_place(void* x)
{
    t_object* patcher = nullptr;
    if (!is_object(x))
        return false;
    object_obex_lookup(x, sym::hash_P, &patcher);
    return patcher || object_classname(x) == sym::jpatcher || object_classname(x) == sym::project;
}

t_object* working_for()
{
    auto* context = current_eventcontext;
    for (auto* work = WorkingFor::s_innermost;; work = work->m_outer) {
        for (auto* end = work ? work->m_context : nullptr; context && context != end; context = context->previous)
            if (has_place(context->object))
                return static_cast<t_object*>(context->object);
        if (!work || !work->m_object)
            return nullptr;
        if (has_place(work->m_object))
            return work->m_object;
        context = work->m_context;
    }
}

t_object* working_for_later(void* x) { return has_place(x) ? static_cast<t_object*>(x) : working_for(); }
