// For whom a thread works: the object whose method runs for a message with atoms, or the one that an event context stands for,
// whichever began last. From this follows which file a name means (files/search/asking.h).
#pragma once

#include <vector>

#include "core/base/thread_state.h"

// As long as this lives the thread works for the object; for null it works for nobody, whoever waits further out.
class WorkingFor {
public:
    explicit WorkingFor(t_object* x)
        : m_object(x)
        , m_context(current_eventcontext)
        , m_outer(s_innermost)
    {
        s_innermost = this;
    }
    ~WorkingFor() { s_innermost = m_outer; }
    WorkingFor(const WorkingFor&) = delete;
    WorkingFor& operator=(const WorkingFor&) = delete;

private:
    template<class IsLast> friend void visit_those_at_work(IsLast is_last);
    t_object* m_object;
    t_eventcontext* m_context;      // that was open then
    const WorkingFor* m_outer;
    [[gnu::tls_model("local-exec")]] static constinit thread_local const WorkingFor* s_innermost;
};

// The nearest one that is in a patcher, or is a patcher or a project; null for nobody. What has no place of its own, such as an
// object that several boxes share, works for whoever called it.
t_object* working_for();

// All for whom it works, the innermost first, whoever waits further out included.
std::vector<t_object*> all_at_work();

// Whom a later call of x will be for: x, or when that has no place whoever asks for the call.
t_object* working_for_later(void* x);
