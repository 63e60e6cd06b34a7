#include <kiv/connection.h>

#include <kiv/box.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "core/class.h"
#include "core/symbols.h"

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
    void add(void* client)
    {
        auto all = clients();
        if (std::find(all.begin(), all.end(), client) == all.end())
            (all.empty() ? first : *link_behind(all.back())) = client;
    }
    void remove(void* client)
    {
        void** link = &first;
        while (*link && *link != client)
            link = link_behind(*link);
        if (*link)
            *link = std::exchange(*link_behind(client), nullptr);
    }
    void tell_all(t_symbol* message, t_word argument) const
    {
        void* sender = server;      // a client may do away with the connection
        for (void* client : clients())
            kiv::call(getfn(client, message), client, sender, argument);
    }

    t_symbol* name;
    void* server = nullptr;
    void* first = nullptr;
    t_connection_chain chain = nullptr;
};

static t_symbol* symbol_for(t_symbol* name) { return gensym((std::string(name->name).substr(0, 246) + ".connect").c_str()); }

static t_connection* find(t_symbol* name)
{
    auto* thing = symbol_for(name)->thing;
    return kiv::class_of<t_connection> && object_class(thing) == kiv::class_of<t_connection> ? static_cast<t_connection*>(thing) : nullptr;
}

static t_connection* find_or_make(t_symbol* name)
{
    if (!kiv::class_of<t_connection>)
        static_cast<Class*>(kiv::Class<t_connection>("connection", sym::nobox).get())->is_old_style = true;
    auto* x = find(name);
    return x ? x : kiv::make<t_connection>(symbol_for(name));
}

void connection_server(void* server, t_symbol* name) noexcept
{
    auto* x = find_or_make(name);
    if (x->server)
        x->tell_all(sym::freeserver, 0);
    x->server = server;
    x->tell_all(sym::newserver, 0);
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
        x->tell_all(message, argument);
}

void connection_delete(void* who, t_symbol* name) noexcept
{
    auto* x = find(name);
    if (!x)
        return;
    if (x->server != who) {
        x->remove(who);
    } else if (x->first) {
        x->tell_all(sym::freeserver, 0);
        x->server = nullptr;
    } else
        object_free(x);
}
