#include "params/remote/client.h"

#include <kiv/box.h>

#include <cstring>
#include <initializer_list>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/to_value.h"
#include "params/remote/log.h"
#include "params/remote/protocol.h"
#include "params/remote/to_connection.h"

struct t_remoteobject : kiv::Object {
    // The constructor takes a pointer, so that no request can make a proxy.
    static t_remoteobject* create(void* url) { return remoteobject_new(static_cast<const char*>(url)); }
    void closed();

    t_symbol* url;
    int32_t id;
};

t_remoteobject* remoteobject_new(const char* url)
{
    auto* x = url ? kiv::make<t_remoteobject>() : nullptr;
    if (x)
        x->url = gensym(url);
    return x;
}

namespace {

// What the caller adds to a request, behind its leading atoms.
struct Payload {
    int32_t argc = 0;
    const t_atom* argv = nullptr;
    int32_t flags = 0;
    int32_t content_size = 0;
    const char* content = nullptr;
};

void* remoteobject_createconnection(const t_remoteobject* x)
{
    bool is_tcp = std::strstr(x->url->name, "kivremote://");
    void* connection = object_new(sym::nobox, is_tcp ? sym::tcpconnection : sym::namedpipeconnection);
    if (!connection)
        return nullptr;
    kivremote_log(0, "remoteobject_createconnection: calling connect\n");
    if (to_connection::connect(connection, x->url) == 0)
        return connection;
    object_free(connection);
    return nullptr;
}

// True when the response is the one to this request and begins with a result.
bool exchange(
    const t_remoteobject* x, t_symbol* request, std::span<const t_atom> leading, const Payload& payload, RemoteMessage& response)
{
    void* connection = remoteobject_createconnection(x);
    if (!connection)
        return false;
    AtomList atoms(int32_t(leading.size()), leading.data());
    atoms.append(payload.argc, payload.argv);
    bool is_answered = kivremote_sendmessage(
                           payload.flags, connection, request, atoms.size(), atoms.data(), payload.content_size, payload.content)
            == 0
        && response.read(connection) == 0;
    object_free(connection);
    return is_answered && response.selector->name == std::string(request->name) + "_response" && response.argc > 0
        && response.argv[0].type == ATOM_LONG;
}

// A request about the proxy's object, which begins with its id and the name of a method or attribute.
bool exchange_about(const t_remoteobject* x, t_symbol* request, t_symbol* name, const Payload& payload, RemoteMessage& response)
{
    return x && x->id != 0 && exchange(x, request, atoms_of(x->id, name), payload, response);
}

t_remoteobject* make_proxy(const char* url, t_symbol* request, std::span<const t_atom> leading, const Payload& payload)
{
    auto* x = remoteobject_new(url);
    if (!x)
        return nullptr;
    if (RemoteMessage response; exchange(x, request, leading, payload, response) && response.argc >= 2 && response.argv[0].l == 0)
        x->id = atom_getlong(&response.argv[1]);
    if (x->id != 0)
        return x;
    object_free(x);
    return nullptr;
}

// Makes the object that a response carries as its content.
int32_t rebuild_object(t_symbol* class_name, const RemoteMessage& response, t_atom& result)
{
    auto* c = class_findbyname(sym::nobox, class_name);
    void* made = c && class_mess(c, sym::deserializeblob) ? object_new(sym::nobox, class_name) : nullptr;
    if (!made)
        return -1;
    auto error = to_value::deserializeblob(made, response.content_size, response.content);
    if (error == 0)
        result = as_atom(static_cast<t_object*>(made));
    else
        object_free(made);
    return error;
}

}

void t_remoteobject::closed()
{
    if (RemoteMessage response; id != 0)
        exchange(this, sym::object_free, atoms_of(id), {}, response);
}

void remoteobject_initclass() { kiv::Class<t_remoteobject>("remoteobject", sym::nobox); }

// ---- the calls with flags --------------------------------------------------------------------------------------------------

t_remoteobject* remote_object_new_typed_flags(const char* url, t_symbol* name_space, t_symbol* class_name, int32_t argc,
    const t_atom* argv, int32_t flags, int32_t content_size, const char* content) noexcept
{
    return make_proxy(url, sym::object_new_typed, atoms_of(name_space, class_name), { argc, argv, flags, content_size, content });
}

t_remoteobject* remote_object_get_flags(
    const char* url, t_symbol* name, int32_t flags, int32_t content_size, const char* content) noexcept
{
    return make_proxy(url, sym::object_get, atoms_of(name), { 0, nullptr, flags, content_size, content });
}

int32_t remote_object_method_typed_flags(t_remoteobject* x, t_symbol* selector, int32_t argc, const t_atom* argv, t_atom* result,
    int32_t flags, int32_t content_size, const char* content) noexcept
{
    RemoteMessage response;
    bool is_answered =
        exchange_about(x, sym::object_method_typed, selector, { argc, argv, flags, content_size, content }, response);
    if (result)
        *result = {};
    if (!is_answered)
        return -1;
    if (result && response.argc >= 2) {
        if (!response.content)
            *result = response.argv[1];
        else if (auto* class_name = atom_getsym(&response.argv[1]); class_name != sym::empty)
            if (int32_t error = rebuild_object(class_name, response, *result))
                return error;
    }
    return response.argv[0].l;
}

int32_t remote_object_attr_setvalueof_flags(t_remoteobject* x, t_symbol* attribute, int32_t argc, const t_atom* argv,
    int32_t flags, int32_t content_size, const char* content) noexcept
{
    RemoteMessage response;
    bool is_answered =
        exchange_about(x, sym::object_attr_setvalueof, attribute, { argc, argv, flags, content_size, content }, response);
    return is_answered ? response.argv[0].l : -1;
}

int32_t remote_object_attr_getvalueof_flags(t_remoteobject* x, t_symbol* attribute, int32_t* argc, t_atom** argv, int32_t flags,
    int32_t content_size, const char* content) noexcept
{
    if (!argc || !argv)
        return -1;
    *argc = 0;
    *argv = nullptr;
    RemoteMessage response;
    if (!exchange_about(x, sym::object_attr_getvalueof, attribute, { 0, nullptr, flags, content_size, content }, response))
        return -1;
    if (response.argc > 1 && atoms_copyout(argc, argv, response.argc - 1, response.argv + 1) != 0)
        return -1;
    return response.argv[0].l;
}

// ---- the calls without flags -----------------------------------------------------------------------------------------------

t_remoteobject* remote_object_new_typed(const char* url, t_symbol* name_space, t_symbol* class_name, int32_t argc,
    const t_atom* argv, int32_t content_size, const char* content) noexcept
{
    return remote_object_new_typed_flags(url, name_space, class_name, argc, argv, 0, content_size, content);
}

t_remoteobject* remote_object_get(const char* url, t_symbol* name, int32_t content_size, const char* content) noexcept
{
    return remote_object_get_flags(url, name, 0, content_size, content);
}

int32_t remote_object_method_typed(t_remoteobject* x, t_symbol* selector, int32_t argc, const t_atom* argv, t_atom* result,
    int32_t content_size, const char* content) noexcept
{
    return remote_object_method_typed_flags(x, selector, argc, argv, result, 0, content_size, content);
}

int32_t remote_object_attr_setvalueof(
    t_remoteobject* x, t_symbol* attribute, int32_t argc, const t_atom* argv, int32_t content_size, const char* content) noexcept
{
    return remote_object_attr_setvalueof_flags(x, attribute, argc, argv, 0, content_size, content);
}

int32_t remote_object_attr_getvalueof(
    t_remoteobject* x, t_symbol* attribute, int32_t* argc, t_atom** argv, int32_t content_size, const char* content) noexcept
{
    return remote_object_attr_getvalueof_flags(x, attribute, argc, argv, 0, content_size, content);
}
