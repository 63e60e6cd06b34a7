#include "system/events/main_queue.h"

#include <kiv/box.h>
#include <kiv/classic.h>
#include <kiv/inputstate.h>
#include <kiv/thrown.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/hooks.h"
#include "core/messages/held_messages.h"
#include "core/object/extra.h"
#include "core/text/translation.h"
#include "system/events/event_context.h"
#include "system/events/stored_call.h"
#include "system/events/waiting_calls.h"
#include "system/scheduler/scheduler.h"
#include "system/scheduler/systimer.h"
#include "system/system.h"

struct ElementQueue {
    void insert(t_qelem* q, t_qelem* before)
    {
        q->queue = this;
        q->next = before;
        q->previous = before ? before->previous : last;
        (q->previous ? q->previous->next : first) = q;
        (before ? before->previous : last) = q;
        ++count;
    }
    void remove(t_qelem* q)
    {
        (q->previous ? q->previous->next : first) = q->next;
        (q->next ? q->next->previous : last) = q->previous;
        q->queue = nullptr;
        --count;
    }

    t_qelem* first = nullptr;
    t_qelem* last = nullptr;
    int32_t count = 0;
};

// One lock for all queues and for the lists of elements that objects own. Nothing is called while it is held.
static CriticalRegion& region = *new CriticalRegion;
static constinit ElementQueue main_queue;
static constinit ElementQueue redraw_queue;
static constinit ElementQueue question_queue;

// How many elements of the usual queue a pass calls at most. This number stands in every preferences file and limits nothing: then a pass
// goes on with all that waited when it began, for as long as windows can stand still.
static constexpr int32_t no_throttle = 10;
static constexpr double longest_pass = 5;      // milliseconds
static std::atomic<int32_t> queue_throttle = no_throttle;

static int32_t number_to_call(const ElementQueue& queue, int32_t most)
{
    Locked lock(region);
    return std::min(queue.count, most);
}

// ---- elements --------------------------------------------------------------------------------------------------------

static void take_out(t_qelem* q)
{
    if (q->queue)
        q->queue->remove(q);
}

// False when the owner is being freed: its elements wait for nothing any more.
static bool give_to(Extra* owner, t_qelem* q)
{
    q->owned.leave();
    if (owner)
        q->is_silent = owner->flags & Extra::DYING;
    if (owner && !q->is_silent) {
        q->owned.enter(owner->queue_elements, q);
        owner->flags |= Extra::OWNS_QUEUE_ELEMENTS;
    }
    return !q->is_silent;
}

t_qelem* qelem_new(void* x, void (*function)(void*)) noexcept
{
    auto* memory = sysmem_newptr(sizeof(t_qelem));
    return memory ? new (memory) t_qelem { x, function, nullptr, is_object(x), is_gone(x) } : nullptr;
}

void qelem_setowner(t_qelem* q, void* owner) noexcept
{
    auto* extra = make_extra(owner);
    Locked lock(region);
    give_to(extra, q);
}

void qelem_set(t_qelem* q) noexcept
{
    Locked lock(region);
    if (!q->queue && !q->is_silent)
        main_queue.insert(q, nullptr);
}

void qelem_front(t_qelem* q) noexcept
{
    Locked lock(region);
    take_out(q);
    if (!q->is_silent)
        main_queue.insert(q, main_queue.first);
}

void qelem_unset(t_qelem* q) noexcept
{
    Locked lock(region);
    take_out(q);
}

void qelem_free(t_qelem* q) noexcept
{
    if (!q)
        return;
    {
        Locked lock(region);
        take_out(q);
        q->owned.leave();
    }
    sysmem_freeptr(q);
}

void qelem_idleset(t_qelem* q) noexcept { qelem_set(q); }
void qelem_idlefront(t_qelem* q) noexcept { qelem_front(q); }
void qelem_idleunset(t_qelem* q) noexcept { qelem_unset(q); }
void qelem_idlefree(t_qelem* q) noexcept { qelem_free(q); }

void unset_queue_elements(t_object* owner)
{
    std::vector<t_qelem*> dropped;
    {
        Locked lock(region);
        for (auto* extra = extra_of(owner); auto* q = extra->queue_elements;) {
            q->owned.leave();
            q->is_silent = true;
            take_out(q);
            if (q->drop)
                dropped.push_back(q);
        }
    }
    for (auto* q : dropped)
        q->drop(q->argument);
}

// ---- calls with arguments --------------------------------------------------------------------------------------------

struct t_defer_element : StoredCall {
    t_qelem element;
    Extra* holding;      // whose messages wait for this call; null for most calls
};

static void end_holding(t_defer_element* call)
{
    if (auto* x = std::exchange(call->holding, nullptr))
        let_messages_pass(x);
}

static void drop_deferred(void* argument)
{
    end_holding(static_cast<t_defer_element*>(argument));
    sysmem_freeptr(argument);
}

static void call_deferred(void* argument)
{
    auto* call = static_cast<t_defer_element*>(argument);
    if (auto* context = eventcontext_get(); context && context->object == call)
        context->object = call->x;
    call->call();
    drop_deferred(call);
}

void let_messages_pass_while_waiting(void* argument, void (*function)(void*))
{
    if (function == call_deferred)
        end_holding(static_cast<t_defer_element*>(argument));
}

enum class Place { FRONT, END };

static t_defer_element* defer_to(ElementQueue& queue, Place place, void* x, t_gimme_function function, t_symbol* selector,
    int32_t argc, const t_atom* argv, bool is_holding = false)
{
    auto* call = store_call<t_defer_element>(x, function, selector, argc, argv);
    if (!call)
        return nullptr;
    call->element = { call, call_deferred, drop_deferred };
    auto* owner = selector == sym::idlepriority ? nullptr : make_extra(x);
    if (is_holding && owner)
        hold_messages(call->holding = owner);
    {
        Locked lock(region);
        if (give_to(owner, &call->element)) {
            queue.insert(&call->element, place == Place::FRONT ? queue.first : nullptr);
            return call;
        }
    }
    drop_deferred(call);
    return nullptr;
}

t_defer_element* defer_low(void* x, t_gimme_function function, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    return defer_to(main_queue, Place::END, x, function, s, argc, argv);
}

t_defer_element* defer_front(void* x, t_gimme_function function, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    return defer_to(main_queue, Place::FRONT, x, function, s, argc, argv);
}

t_defer_element* defer_sys_low(void* x, t_gimme_function function, t_symbol* s, int32_t argc, const t_atom* argv) noexcept
{
    return defer_to(redraw_queue, Place::END, x, function, s, argc, argv);
}

t_defer_element* defer(void* x, t_gimme_function function, t_symbol* s, int32_t argc, t_atom* argv) noexcept
{
    if (!on_main_thread())
        return defer_low(x, function, s, argc, argv);
    function(x, s, argc, argv);
    return nullptr;
}

t_defer_element* defer_medium(void* x, t_gimme_function function, t_symbol* s, int32_t argc, t_atom* argv) noexcept
{
    return defer(x, function, s, argc, argv);
}

t_defer_element* defer_inorder(void* x, t_gimme_function function, t_symbol* s, int32_t argc, t_atom* argv) noexcept
{
    if (!on_main_thread())
        return defer_to(main_queue, Place::END, x, function, s, argc, argv, true);
    function(x, s, argc, argv);
    return nullptr;
}

// ---- what follows from a change --------------------------------------------------------------------------------------

static bool is_waiting(const Extra* owner, t_gimme_function function, const t_symbol* what)
{
    for (auto* q = owner->queue_elements; q; q = q->owned.next())
        if (q->function == call_deferred) {
            auto* call = static_cast<t_defer_element*>(q->argument);
            if (call->function == function && call->selector == what)
                return true;
        }
    return false;
}

void follow(t_object* x, t_gimme_function function, t_symbol* what)
{
    if (on_main_thread())
        return function(x, what, 0, nullptr);
    if (auto* owner = make_extra(x)) {
        Locked lock(region);
        if (is_waiting(owner, function, what))
            return;
    }
    defer_to(redraw_queue, Place::END, x, function, what, 0, nullptr);
}

// ---- questions -------------------------------------------------------------------------------------------------------

namespace {

// A call that asks the user. While it lives, the same call has no need to wait for its turn to ask once more.
class Asking {
public:
    Asking(void* x, t_gimme_function function, t_symbol* selector)
        : m_x(x)
        , m_function(function)
        , m_selector(selector)
    {
        Locked lock(region);
        m_outer = std::exchange(s_innermost, this);
    }
    ~Asking()
    {
        {
            Locked lock(region);
            s_innermost = m_outer;
        }
        system_hooks.question_is_over();
    }
    Asking(const Asking&) = delete;
    Asking& operator=(const Asking&) = delete;

    static bool is_any() { return s_innermost != nullptr; }
    // The caller holds the lock.
    static bool has(void* x, t_gimme_function function, t_symbol* selector)
    {
        auto* each = s_innermost;
        while (each && (each->m_x != x || each->m_function != function || each->m_selector != selector))
            each = each->m_outer;
        return each != nullptr;
    }

private:
    void* m_x;
    t_gimme_function m_function;
    t_symbol* m_selector;
    const Asking* m_outer;
    static inline const Asking* s_innermost = nullptr;
};

}

bool is_asking() { return Asking::is_any() && waits_for_user == 0; }

t_defer_element* defer_question(void* x, t_gimme_function function, t_symbol* s, int32_t argc, t_atom* argv) noexcept
{
    if (on_main_thread() && !is_in_tick && waits_for_user == 0 && number_to_call(question_queue, 1) == 0) {
        Asking asking(x, function, s);
        function(x, s, argc, argv);
        return nullptr;
    }
    if (auto* owner = make_extra(x)) {
        Locked lock(region);
        if (is_waiting(owner, function, s) || Asking::has(x, function, s))
            return nullptr;
    }
    return defer_to(question_queue, Place::END, x, function, s, argc, argv);
}

// ---- elements for redraws, which are objects ---------------------------------------------------------------------------

struct t_sysqelem : t_object {
    using Function = void (*)(void* x, void* element);

    static t_sysqelem* create(void* x, Function function) { return kiv::make<t_sysqelem>(x, function); }
    t_sysqelem(void* x, Function function)
        : element { this, call, nullptr, true }
        , x(x)
        , function(function)
        , is_for_object(is_object(x))
    {
    }
    void closed() { unset(); }

    void set()
    {
        Locked lock(region);
        if (!element.queue)
            redraw_queue.insert(&element, nullptr);
    }
    void unset()
    {
        Locked lock(region);
        take_out(&element);
    }
    static void call(void* self)
    {
        auto* q = static_cast<t_sysqelem*>(self);
        if (!q->is_for_object || is_object(q->x))
            q->function(q->x, q);
    }

    t_qelem element;
    void* x;
    Function function;
    bool is_for_object;
};

void sysqelem_set(t_object* element)
{
    if (is_object(element))
        static_cast<t_sysqelem*>(element)->set();
}

// ---- service -----------------------------------------------------------------------------------------------------------

namespace {

// A copy of what an element's call needs, since the element may be freed meanwhile.
struct ElementCall {
    void* argument;
    void (*function)(void* argument);
    bool is_for_object;

    void operator()() const
    {
        CallInProgress call(argument, function);
        if (!is_for_object || is_object(argument))
            kiv::call_watched([this] { return object_classname(argument); }, [this] { function(argument); });
    }
};

std::optional<ElementCall> take_first(ElementQueue& queue)
{
    Locked lock(region);
    auto* q = queue.first;
    while (q && call_waits(q->argument, q->function))
        q = q->next;
    if (!q)
        return std::nullopt;
    queue.remove(q);
    if (q->drop)
        q->owned.leave();      // from here on the call frees it
    return ElementCall { q->argument, q->function, q->is_for_object };
}

void call_first(ElementQueue& queue)
{
    if (auto call = take_first(queue)) {
        EventContext context(EVENTCONTEXT_QUEUE, call->argument);
        (*call)();
    }
}

void call_all_that_wait()
{
    int32_t throttle = queue_throttle, count = number_to_call(main_queue, throttle == no_throttle ? INT32_MAX : throttle);
    double end = raw_time() + longest_pass;
    for (int32_t i = 0; i < count && (i < throttle || raw_time() < end); ++i)
        call_first(main_queue);
}

void ask_next()
{
    auto next = waits_for_user == 0 ? take_first(question_queue) : std::nullopt;
    if (!next)
        return;
    auto* call = static_cast<t_defer_element*>(next->argument);
    Asking asking(call->x, call->function, call->selector);
    EventContext context(EVENTCONTEXT_QUEUE, call);
    (*next)();
}

void stop_when_asked()
{
    if (is_scheduler_suspended || is_scheduler_stopped || is_stopping_disabled || !stopkeys_down())
        return;
    scheduler_stop();      // before the alert, which waits for the user
    hooks.alert(str_tr("Choose Resume to restart the scheduler."));
}

}

void sched_servicequeue()
{
    if (std::atomic_ref(scheduler_globals.queue_disabled))
        return;
    stop_when_asked();
    list_this_thread();
    Busy calling(this_thread.contexts);      // boxes whose elements leave the queue stay readable
    is_in_queue = true;
    evnum_incr();
    call_all_that_wait();
    ask_next();
    is_in_queue = false;
}

void sysqelem_service()
{
    static double last_time = -INFINITY;
    if (raw_time() - last_time <= redraw_interval)
        return;
    list_this_thread();
    Busy calling(this_thread.contexts);
    for (int32_t i = number_to_call(redraw_queue, redraw_throttle); i > 0; --i)
        if (auto call = take_first(redraw_queue))
            (*call)();
    last_time = raw_time();
}

int32_t sched_idledequeue() noexcept
{
    evnum_incr();
    return number_to_call(main_queue, queue_throttle) < 10;
}

int32_t sched_isinqueue() noexcept { return on_main_thread() && is_in_queue; }

void sched_setqueuethrottle(int32_t value, int32_t* old_value) noexcept
{
    *old_value = queue_throttle;
    if (value != -1)
        queue_throttle = value;
}

void set_up_queues()
{
    kiv::Class<t_sysqelem>("sysqelem", sym::nobox).raw<&t_sysqelem::set>("set").raw<&t_sysqelem::unset>("unset");
    gensym("qelem_setowner")->thing = reinterpret_cast<t_object*>(qelem_setowner);
}
