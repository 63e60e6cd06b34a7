#include "system/events/event_context.h"

#include <kiv/memory.h>

#include <atomic>
#include <iterator>
#include <utility>

constinit thread_local t_eventcontext* current_eventcontext = nullptr;

namespace {

t_eventcontext pool[32];      // for the contexts that plug-ins open, on any thread

// Whether the thread has been made busy by contexts that were set here. One raise serves them all, since plug-ins may set
// back what they never end.
constinit thread_local bool is_in_context = false;

t_eventcontext* take_record()
{
    for (auto& context : pool)
        if (std::atomic_ref(context.in_use).exchange(1) == 0)
            return &context;
    auto* context = static_cast<t_eventcontext*>(sysmem_newptr(sizeof(t_eventcontext)));
    if (context)
        context->in_use = 1;
    return context;
}

void give_back_record(t_eventcontext* context)
{
    if (context >= pool && context < std::end(pool))
        std::atomic_ref(context->in_use) = 0;
    else
        sysmem_freeptr(context);
}

}

t_eventcontext* eventcontext_get() noexcept { return current_eventcontext; }

t_eventcontext* eventcontext_new(int32_t kind, int32_t variant, int32_t value, void* object) noexcept
{
    auto* context = take_record();
    if (context) {
        context->kind = kind;
        context->variant = variant;
        context->value = value;
        context->object = object;
        context->previous = nullptr;
    }
    return context;
}

t_eventcontext* eventcontext_set(t_eventcontext* context) noexcept
{
    bool is_needed = context && (is_in_context || !current_eventcontext);
    if (is_needed && !is_in_context) {
        list_this_thread();
        become_busy(this_thread.contexts);
    } else if (!is_needed && is_in_context)
        end_being_busy(this_thread.contexts);
    is_in_context = is_needed;
    return std::exchange(current_eventcontext, context);
}

t_eventcontext* eventcontext_begin(int32_t kind, int32_t variant, int32_t value, void* object) noexcept
{
    auto* context = eventcontext_new(kind, variant, value, object);
    if (context)
        context->previous = eventcontext_set(context);
    return context;
}

void eventcontext_end(t_word) noexcept
{
    auto* context = current_eventcontext;
    if (!context || !context->in_use)      // the program's own contexts end by themselves
        return;
    eventcontext_set(context->previous);
    give_back_record(context);
}
