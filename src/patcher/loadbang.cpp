#include "patcher/loadbang.h"

#include <kiv/post.h>

#include <algorithm>

#include "core/debug.h"
#include "core/objectrange.h"
#include "core/symbols.h"
#include "patcher/patcher.h"

// The queue runs through the objects in it, the newest first.
static t_object* newest;
static bool is_dequeuing;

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

void loadbang_unqueueobject(t_object* x)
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
    object_method(x, sym::loadbang);
    if (is_object(x))
        object_method(x, sym::clean);
}

// A patcher may free others that wait: each is kept for the length of the pass.
void loadbang_dequeue() noexcept
{
    std::vector<t_object*> waiting;
    for (auto* x = std::exchange(newest, nullptr); x; x = next_of(x))
        if (object_retain(x) == 0)
            waiting.push_back(x);
    std::reverse(waiting.begin(), waiting.end());
    EventContext context(EVENTCONTEXT_LOADING, nullptr, EVENTVARIANT_LOADBANG);
    is_dequeuing = true;
    if (is_debugging)
        post("loadbang_dequeue...");
    for (auto* x : waiting)
        send_loadbang(x);
    is_dequeuing = false;
    for (auto* x : waiting)
        object_release(x);
}

int32_t loadbang_sendtopatcher(t_jpatcher* p)
{
    if (!p)
        return 0;
    EventContext context(EVENTCONTEXT_LOADING, p, EVENTVARIANT_LOADBANG);
    p->traverse([](t_jpatcher* inner, void*) -> t_word { return send_loadbang(inner), 0; }, nullptr);
    if (is_object(p))
        send_loadbang(p);
    return 0;
}
