// One request of a client, from its arrival until the client has closed the connection. The connection's thread makes and
// frees it; between queue_request and the done flag it is the main thread's, which runs it and writes the response.
#pragma once

#include <kiv/box.h>

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "params/remote/protocol.h"
#include "params/remote/served_objects.h"

struct t_kivservercontext : kiv::Object {
    ~t_kivservercontext() { object_free(connection); }

    ServedObjects* objects;      // the server's; null when that was freed while the request ran
    t_object* connection;
    RemoteMessage message;
    std::thread::id thread = std::this_thread::get_id();
    t_kivservercontext* outer;      // the request that was running when this one began

    std::mutex lock;
    std::condition_variable became_done;
    bool is_done;
};

void kivservercontext_run(t_kivservercontext* x);
void kivservercontext_setdone(t_kivservercontext* x);      // x may be freed at once
void kivservercontext_waitdone(t_kivservercontext* x);

// For a server that is being freed: the running requests forget it. Answers their connections' threads.
std::vector<std::thread::id> orphan_running_requests();

void kivservercontext_initclass();
