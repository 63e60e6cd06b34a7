#include "patcher/model/loadbang_queue.h"

#include <kiv/post.h>

#include <algorithm>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/debug.h"
#include "core/object/object_range.h"
#include "patcher/model/edit.h"
#include "patcher/model/patcher.h"

// The queue is a list linked through its objects, the newest first.
static t_object* newest;
static bool is_dequeuing;
static int32_t suspensions;

static t_object* next_of(t_object* x)
{
    t_object* next = nullptr;
    object_method(x, sym::getnextloadbang, &next);
    return next;
}

void loadbang_queueobject(void* word) noexcept
{
    auto* x = static_cast<t_object*>(word);
    object_method(x, sym::setnextloadbang, newest);
    newest = x;
}

static void take_out(t_object* x, t_object*& newest)
{
    t_object* previous = nullptr;
    auto* each = newest;
    while (each && each != x) {
        previous = each;
        each = next_of(each);
    }
    if (!each)
        return;
    if (previous)
        object_method(previous, sym::setnextloadbang, next_of(x));
    else
        newest = next_of(x);
}

void loadbang_unqueueobject(t_object* x)
{
    take_out(x, newest);
    for (auto* each = OwnLoadbangQueue::s_innermost; each; each = each->m_outer)
        take_out(x, each->m_newest);
}

void loadbang_clearqueue()
{
    if (is_dequeuing)
        return;
    if (is_debugging)
        post("loadbang_clearqueue");
    newest = nullptr;
}

static void send_loadbang(t_object* x)
{
    HoldUp starting;
    object_method(x, sym::loadbang);
    if (is_object(x))
        object_method(x, sym::clean);
}

std::vector<t_object*> take_loadbang_queue()
{
    std::vector<t_object*> waiting;
    for (auto* x = std::exchange(newest, nullptr); x; x = next_of(x))
        if (object_retain(x) == 0)
            waiting.push_back(x);
    std::reverse(waiting.begin(), waiting.end());
    return waiting;
}

void serve_loadbangs(const std::vector<t_object*>& waiting)
{
    EventContext context(EVENTCONTEXT_LOADING, nullptr, EVENTVARIANT_LOADBANG);
    bool is_inner = std::exchange(is_dequeuing, true);
    if (is_debugging)
        post("loadbang_dequeue...");
    for (auto* x : waiting)
        send_loadbang(x);
    is_dequeuing = is_inner;
    for (auto* x : waiting)
        object_release(x);
}

void loadbang_dequeue() noexcept { serve_loadbangs(take_loadbang_queue()); }

int32_t loadbang_sendtopatcher(t_jpatcher* p)
{
    if (!p)
        return 0;
    EventContext context(EVENTCONTEXT_LOADING, p, EVENTVARIANT_LOADBANG);
    auto visit = [](t_jpatcher* inner, void*) -> t_word {
        send_loadbang(inner);
        return 0;
    };
    p->traverse(visit, nullptr);
    if (is_object(p))
        send_loadbang(p);
    return 0;
}

void loadbang_suspend() noexcept
{
    if (suspensions++ == 0)
        loadbang_clearqueue();
}

void loadbang_resume() noexcept
{
    if (suspensions > 0 && --suspensions == 0 && !Loading::is_in_progress())
        loadbang_dequeue();
}

bool are_loadbangs_suspended() { return suspensions > 0; }

OwnLoadbangQueue::OwnLoadbangQueue()
    : m_outer(std::exchange(s_innermost, this))
    , m_newest(std::exchange(newest, nullptr))
    , m_suspensions(std::exchange(suspensions, 0))
    , m_is_dequeuing(std::exchange(is_dequeuing, false))
{
}

OwnLoadbangQueue::~OwnLoadbangQueue()
{
    s_innermost = m_outer;
    newest = m_newest;
    suspensions = m_suspensions;
    is_dequeuing = m_is_dequeuing;
}
