#include "params/remote/server.h"

#include <kiv/box.h>
#include <kiv/queue.h>
#include <kiv/thread.h>
#include <kiv/util.h>

#include <atomic>
#include <string>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "params/remote/listener.h"
#include "params/remote/log.h"
#include "params/remote/request.h"
#include "params/remote/request_queue.h"
#include "params/remote/to_connection.h"

namespace {

struct t_kivserver;

t_kivserver* instance;
std::atomic<t_symbol*> remote_url;

// The connection's thread stays in here until the client has left. Once the request is queued it doesn't touch the server
// any more, since that very request may free it.
int32_t kivserver_handleconnection(t_kivserver* x, t_object* connection);

struct t_kivserver : kiv::Object {
    // The constructor takes a pointer, so that no request can make a server.
    static t_kivserver* create(void*) { return instance ? nullptr : kiv::make<t_kivserver>(); }

    t_kivserver()
    {
        instance = this;
        sym::s_kivserver_instance->thing = this;
        open_request_queue();
    }

    // The requests that are running still get their responses; all other clients are cut off.
    void closed()
    {
        stop();
        close_request_queue();
        end_peer_threads(this, orphan_running_requests());
        sym::s_kivserver_instance->thing = nullptr;
        remote_url = nullptr;
        instance = nullptr;
    }

    // The peer's server is expected at the next port, or at the pipe that pairs with ours.
    int32_t start(t_symbol*, int32_t argc, t_atom* argv)
    {
        stop();
        bool has_port = argc > 0 && argv && argv->type == ATOM_LONG;
        start_parameter = has_port ? *argv : as_atom(sym::zud_613);
        remote_url = has_port ? gensym(("kivremote://127.0.0.1:" + std::to_string(argv->l + 1)).c_str()) : sym::zud_613_LS;
        listening = object_new(sym::nobox, has_port ? sym::tcpconnection : sym::namedpipeconnection);
        auto arguments = atoms_of(start_parameter, static_cast<t_object*>(this));
        if (listening)
            defer_low(listening, listen, sym::startlistening, int32_t(arguments.size()), arguments.data());
        return -1;
    }

    // A server that can't listen has said why, and may be started again.
    static void listen(void* x, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        if (int32_t(typedmess(x, selector, argc, argv)) != 0 && instance && instance->listening == x)
            instance->stop();
    }

    int32_t stop()
    {
        if (!listening)
            return -1;
        auto result = to_connection::stoplistening(listening);
        object_free(std::exchange(listening, nullptr));
        return result;
    }

    ServedObjects objects;
    void* listening = nullptr;
    t_atom start_parameter = as_atom(0);
};

int32_t kivserver_handleconnection(t_kivserver* x, t_object* connection)
{
    void *server = x, *client = connection;
    kivremote_log(0, "kivserver_handleconnection: x=%p connection=%p\n", server, client);
    auto* request = kiv::make<t_kivservercontext>();
    if (!request) {
        object_free(connection);
        return -1;
    }
    request->objects = &x->objects;
    request->connection = connection;
    if (request->message.read(connection) != 0) {
        object_free(request);
        return -1;
    }

    to_connection::deferwrites(connection);      // a client that doesn't read must not hold up the main thread
    queue_request(request);
    kivservercontext_waitdone(request);
    void* context = request;
    kivremote_log(0, "kivserver_handleconnection: x=%p connection=%p msc=%p waitcompletion returned\n", server, client, context);
    to_connection::flush(connection);
    to_connection::waitforclientdisconnect(connection);
    kivremote_log(
        0, "kivserver_handleconnection: x=%p connection=%p msc=%p waitforclientdisconnect returned\n", server, client, context);
    to_connection::disconnect(connection);
    object_free(request);
    return 0;
}

// Also ends the thread of a client that stopped an earlier server and is still connected. After a crash the quit tasks may
// run on any thread, and then nothing here is safe to touch.
void end_at_quit(void*)
{
    if (!systhread_ismainthread())
        return;
    kivserver_free();
    end_peer_threads(nullptr, orphan_running_requests());
}

}

t_object* kivserver_new()
{
    quittask_remove(end_at_quit);
    quittask_install(end_at_quit, nullptr);
    return instance && !instance->listening ? instance : t_kivserver::create(nullptr);
}

void kivserver_start(t_object* server, int32_t argc, t_atom* port_or_name)
{
    static_cast<t_kivserver*>(server)->start(sym::start, argc, port_or_name);
}

void kivserver_free()
{
    if (instance)
        object_free(instance);
}

t_symbol* kivserver_remoteurl() { return remote_url; }

void kivserver_initclass()
{
    kiv::Class<t_kivserver>("kivserver", sym::nobox)
        .raw<&t_kivserver::start>("start")
        .raw<&t_kivserver::stop>("stop")
        .on<kivserver_handleconnection>(to_connection_handler::handleconnection)
        .attribute<&t_kivserver::start_parameter>("startparam");
}
