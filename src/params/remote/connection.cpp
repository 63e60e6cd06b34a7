#include "params/remote/connection.h"

#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <bit>
#include <cerrno>
#include <cstring>
#include <optional>

#include "core/atoms/known_symbols.h"
#include "core/atoms/symbol.h"
#include "core/base/number.h"
#include "params/remote/listener.h"
#include "params/remote/log.h"
#include "params/remote/socket_stream.h"
#include "params/remote/to_connection.h"

ParsedUrl kivremote_parseurl(t_symbol* url)
{
    std::string_view text = url->name;
    if (size_t scheme_end = text.find("://"); scheme_end != text.npos)
        text.remove_prefix(scheme_end + 3);
    text = text.substr(0, 2047);
    size_t colon = text.find(':');
    if (colon == text.npos)
        return { sym::empty, 0, gensym(text) };
    return { gensym(text.substr(0, colon)), leading_int(text.substr(colon + 1)).value_or(0), sym::empty };
}

namespace {

// What both kinds of connections share.
class Connection : public kiv::Object {
public:
    int32_t attach(SharedSocket socket)
    {
        m_stream = socket ? std::make_unique<SocketStream>(std::move(socket)) : nullptr;
        return m_stream ? 0 : -1;
    }

    template<class Kind> static void set_up(const char* name)
    {
        kiv::Class<Kind>(name, sym::nobox)
            .template on<&Kind::connect>(to_connection::connect)
            .template on<&Connection::disconnect>(to_connection::disconnect)
            .template on<&Kind::start_listening>("startlistening")
            .template on<&Connection::stop_listening>(to_connection::stoplistening)
            .template raw<&Connection::is_connected>("isconnected")
            .template on<&Connection::write>(to_connection::write)
            .template on<&Connection::defer_writes>(to_connection::deferwrites)
            .template on<&Connection::flush>(to_connection::flush)
            .template on<&Kind::read>(to_connection::read)
            .template on<&Connection::read_line>(to_connection::readline)
            .template on<&Connection::wait_for_disconnect>(to_connection::waitforclientdisconnect);
    }

protected:
    int32_t read(char* bytes, int32_t count)
    {
        return m_stream && bytes && count >= 0 ? int32_t(m_stream->read(bytes, size_t(count))) : -1;
    }

    int32_t listen(SharedSocket socket, Listener::Job job)
    {
        if (m_listener.emplace(std::move(socket), std::move(job)).has_started())
            return 0;
        m_listener.reset();
        return -1;
    }

    int32_t stop_listening()
    {
        m_listener.reset();
        return 0;
    }

private:
    int32_t disconnect()
    {
        m_stream.reset();
        return 0;
    }

    bool is_connected() const { return m_stream != nullptr; }

    int32_t write(const char* bytes, int32_t count)
    {
        return m_stream && bytes && count >= 0 && m_stream->write({ bytes, size_t(count) }) ? count : -1;
    }

    // Until "flush", writing never waits for the peer.
    void defer_writes()
    {
        if (m_stream)
            m_stream->defer_writes();
    }

    int32_t flush() { return m_stream && m_stream->flush() ? 0 : -1; }

    // The caller frees the text, also after a failure.
    int32_t read_line(char** text, int32_t* length)
    {
        if (!m_stream || !text || !length)
            return -1;
        std::string line;
        bool is_whole = m_stream->read_line(line);
        *text = static_cast<char*>(sysmem_newptr(std::bit_ceil(std::max<size_t>(line.size() + 1, 256))));
        *length = *text ? int32_t(line.size()) : 0;
        if (*text)
            std::memcpy(*text, line.c_str(), line.size() + 1);
        return is_whole && *text ? 0 : -1;
    }

    void wait_for_disconnect()
    {
        if (m_stream)
            m_stream->wait_for_end();
    }

    std::unique_ptr<SocketStream> m_stream;
    std::optional<Listener> m_listener;
};

template<class Kind> void connection_handleconnection_thread(t_object* handler, SharedSocket peer)
{
    auto* connection = to_connection_handler::handleconnection.is_answered_by(handler) ? kiv::make<Kind>() : nullptr;
    if (!connection)
        return;
    connection->attach(std::move(peer));
    to_connection_handler::handleconnection(handler, connection);
}

t_object* handler_in(const t_atom& atom) { return atom.type == ATOM_OBJECT ? atom.o : nullptr; }

// The constructors of both classes take a pointer, so that only code can make a connection, never a peer's request.
struct t_tcpconnection : Connection {
    static t_tcpconnection* create(void*) { return kiv::make<t_tcpconnection>(); }

    using Connection::read;

    int32_t connect(t_symbol* url)
    {
        auto parsed = kivremote_parseurl(url ? url : sym::empty);
        return attach(connect_to_port(parsed.host->name, parsed.port));
    }

    int32_t start_listening(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.size() < 2)
            return -1;
        stop_listening();
        int32_t port = atom_getlong(&atoms[0]);
        auto socket = listen_on_port(port);
        if (!socket)
            error(errno == EADDRINUSE ? "port %d is taken" : "port %d can't be listened on", port);
        auto* handler = handler_in(atoms[1]);
        auto serve = [handler](SharedSocket peer) { tcpconnection_listenthread(handler, std::move(peer)); };
        return socket ? listen(std::move(socket), { handler, nullptr, serve, log_thread_failure }) : -1;
    }

    static void tcpconnection_listenthread(t_object* handler, SharedSocket peer)
    {
        kivremote_log(0, "tcpconnection_listenthread: returned %p from waitForNextConnection\n", static_cast<void*>(peer.get()));
        kivremote_log(0, "tcpconnection_listenthread: calling systhread_create\n");
        connection_handleconnection_thread<t_tcpconnection>(handler, std::move(peer));
    }

    static void log_thread_failure(int error)
    {
        kivremote_log(0, "tcpconnection_listenthread: systhread_create returned error %x\n", unsigned(error));
    }
};

struct t_namedpipeconnection : Connection {
    static t_namedpipeconnection* create(void*) { return kiv::make<t_namedpipeconnection>(); }

    // Unlike on TCP, the end of the stream is a failure.
    int32_t read(char* bytes, int32_t count)
    {
        if (!bytes || count == 0)
            return 0;
        int32_t done = Connection::read(bytes, count);
        return done > 0 ? done : -1;
    }

    int32_t connect(t_symbol* name) { return attach(name ? connect_to_pipe(pipe_address(name->name)) : nullptr); }

    // A pipe that is in use now is tried again until it is free.
    int32_t start_listening(t_symbol*, kiv::Atoms atoms)
    {
        if (atoms.size() < 2 || atoms[0].type != ATOM_SYMBOL)
            return -1;
        stop_listening();
        auto address = pipe_address(atom_getsym(&atoms[0])->name);
        auto* handler = handler_in(atoms[1]);
        auto open = [address] { return listen_on_pipe(address); };
        auto serve = [handler](SharedSocket peer) {
            connection_handleconnection_thread<t_namedpipeconnection>(handler, std::move(peer));
        };
        return address.is_good ? listen(open(), { handler, open, serve, [](int) {} }) : -1;
    }
};

}

void tcpconnection_initclass() { Connection::set_up<t_tcpconnection>("tcpconnection"); }
void namedpipeconnection_initclass() { Connection::set_up<t_namedpipeconnection>("namedpipeconnection"); }
