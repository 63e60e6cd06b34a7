#include "params/remote/request_queue.h"

#include <kiv/queue.h>
#include <kiv/remote.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "app/lifecycle/event_pump.h"
#include "params/remote/log.h"
#include "params/remote/request.h"

namespace {

using Lock = std::unique_lock<std::mutex>;

// Never destroyed: connection threads may run until the process ends.
auto& mutex = *new std::mutex;
auto& changed = *new std::condition_variable;      // a request was queued, or a read for the main thread is over
auto& pending = *new std::deque<t_kivservercontext*>;
t_qelem* service;      // null while the queue is closed

// The caller holds the lock.
auto find_runnable(bool is_from_read)
{
    return std::ranges::find_if(
        pending, [=](auto* request) { return !is_from_read || !(request->message.flags & REMOTE_FLAG_NOT_WHILE_WAITING); });
}

t_kivservercontext* take_runnable(bool is_from_read)
{
    Lock lock(mutex);
    auto found = find_runnable(is_from_read);
    if (found == pending.end())
        return nullptr;
    auto* request = *found;
    pending.erase(found);
    return request;
}

}

void open_request_queue()
{
    Lock lock(mutex);
    service = qelem_new(nullptr, [](void*) { kivserver_serviceconnections(false); });
}

void close_request_queue()
{
    Lock lock(mutex);
    qelem_free(service);
    service = nullptr;
    for (auto* request : pending)
        kivservercontext_setdone(request);
    pending.clear();
}

void queue_request(t_kivservercontext* request)
{
    {
        Lock lock(mutex);
        if (!service) {
            kivservercontext_setdone(request);
            return;
        }
        pending.push_back(request);
        qelem_set(service);
    }
    changed.notify_one();
    request_event_service();
}

void kivserver_serviceconnections(bool is_from_read)
{
    static int32_t calls;
    kivremote_log(0, "kivserver_serviceconnections: fromread=%s entercount=%d\n", is_from_read ? "true" : "false", ++calls);
    while (auto* request = take_runnable(is_from_read))
        kivservercontext_run(request);
}

void serve_while_waiting(const bool& is_done)
{
    for (;;) {
        kivserver_serviceconnections(true);
        Lock lock(mutex);
        changed.wait(lock, [&] { return is_done || find_runnable(true) != pending.end(); });
        if (is_done)
            return;
    }
}

void end_serving_while_waiting(bool& is_done)
{
    Lock lock(mutex);
    is_done = true;
    changed.notify_one();
}
