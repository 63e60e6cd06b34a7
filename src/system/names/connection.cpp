#include <kiv/connection.h>

#include <kiv/box.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"

struct t_connection : t_object {
    explicit t_connection(t_symbol* name)
        : name(name)
    {
        name->thing = this;
    }
    void closed() { name->thing = nullptr; }

    void** link_behind(void* client) const
    {
        void** link = nullptr;
        chain(client, &link);
        return link;
    }
    std::vector<void*> clients() const
    {
        std::vector<void*> all;
        for (void* client = first; client; client = *link_behind(client))
            all.push_back(client);
        return all;
    }
    bool has(void* client) const
    {
        auto all = clients();
        return std::find(all.begin(), all.end(), client) != all.end();
    }
    void add(void* client)
    {
        if (!has(client))
            (first ? *link_behind(clients().back()) : first) = client;
    }
    void remove(void* client)
    {
        void** link = &first;
        while (*link && *link != client)
            link = link_behind(*link);
        if (*link)
            *link = std::exchange(*link_behind(client), nullptr);
    }
    t_symbol* name;
    void* server = nullptr;
    void* first = nullptr;
    t_connection_chain chain = nullptr;
};

static t_symbol* symbol_for(t_symbol* name) { return gensym((std::string(name->name).substr(0, 246) + ".connect").c_str()); }

static t_connection* find_under(t_symbol* symbol)
{
    auto* thing = symbol->thing;
    return kiv::class_of<t_connection> && object_class(thing) == kiv::class_of<t_connection> ? static_cast<t_connection*>(thing)
                                                                                             : nullptr;
}

static t_connection* find(t_symbol* name) { return find_under(symbol_for(name)); }

static t_connection* find_or_make(t_symbol* name)
{
    if (!kiv::class_of<t_connection>)
        static_cast<Class*>(kiv::Class<t_connection>("connection", sym::nobox).get())->is_old_style = true;
    auto* x = find(name);
    return x ? x : kiv::make<t_connection>(symbol_for(name));
}

// A client may free other clients, or the connection, while it is notified.
static void notify_clients(const t_connection* x, t_symbol* message, t_word argument)
{
    auto* symbol = x->name;
    void* server = x->server;
    for (void* client : x->clients())
        if (auto* present = find_under(symbol); present && present->has(client))
            kiv::call(getfn(client, message), client, server, argument);
}

void connection_server(void* server, t_symbol* name) noexcept
{
    if (auto* x = find(name); x && x->server)
        notify_clients(x, sym::freeserver, 0);
    auto* x = find_or_make(name);
    x->server = server;
    notify_clients(x, sym::newserver, 0);
}

void* connection_client(void* client, t_symbol* name, t_symbol* server_class, t_connection_chain chain) noexcept
{
    auto* x = find_or_make(name);
    if (x->server && object_classname(x->server) != server_class)
        return reinterpret_cast<void*>(-1);
    x->chain = chain;
    x->add(client);
    return x->server;
}

void connection_send(void* server, t_symbol* name, t_symbol* message, t_word argument) noexcept
{
    if (auto* x = find(name); x && x->server == server)
        notify_clients(x, message, argument);
}

void connection_delete(void* who, t_symbol* name) noexcept
{
    auto* x = find(name);
    if (!x)
        return;
    if (x->server != who) {
        x->remove(who);
    } else if (x->first) {
        notify_clients(x, sym::freeserver, 0);
        if (auto* left = find(name); left && left->server == who)
            left->server = nullptr;
    } else
        object_free(x);
}
