#include "params/remote/served_objects.h"

#include <kiv/box.h>

#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/atoms/symbol.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "params/remote/log.h"

struct t_serverobject : kiv::Object {
    void closed()
    {
        if (!is_owned)
            return;
        if (auto* x = std::exchange(symbol->thing, nullptr); is_object(x))
            object_free(x);
        release_unique_name(symbol);
    }

    t_symbol* symbol;
    int32_t id;
    bool is_owned;
};

namespace {

// Lies in the extra data of an object that the server made, and so is freed with it: then it unbinds the object's symbol.
// Attaching to the object would not do, because its clients are dropped when it is registered under another name.
struct Binding : kiv::Object {
    void closed()
    {
        if (symbol->thing == object)
            symbol->thing = nullptr;
    }

    t_symbol* symbol;
    t_object* object;
};

void bind_for_life(t_symbol* symbol, t_object* x)
{
    symbol->thing = x;
    if (auto* binding = make_extra(x) ? kiv::make<Binding>() : nullptr) {
        binding->symbol = symbol;
        binding->object = x;
        object_obex_store(x, symbol, binding);
    }
}

}

ServedObjects::~ServedObjects()
{
    for (auto [id, entry] : m_entries) {
        entry->is_owned = false;
        object_free(entry);
    }
}

int32_t ServedObjects::add_named(t_symbol* name)
{
    auto* entry = kiv::make<t_serverobject>();
    if (!entry)
        return 0;
    entry->symbol = name;
    entry->id = m_next_id++;
    m_entries[entry->id] = entry;
    return entry->id;
}

int32_t ServedObjects::add_owned(t_object* x)
{
    auto* symbol = symbol_unique();
    int32_t id = add_named(symbol);
    if (id != 0) {
        m_entries[id]->is_owned = true;
        bind_for_life(symbol, x);
    }
    return id;
}

bool ServedObjects::remove(int32_t id)
{
    auto removed = m_entries.extract(id);
    if (removed)
        object_free(removed.mapped());
    return bool(removed);
}

t_object* ServedObjects::kivserver_getobjectfromid(int32_t id) const
{
    auto found = m_entries.find(id);
    auto* entry = found == m_entries.end() ? nullptr : found->second;
    if (entry && is_object(entry->symbol->thing))
        return entry->symbol->thing;
    kivremote_log(0, "kivserver_getobjectfromid: NULL object: so=%p bound_symbol=%s\n", static_cast<void*>(entry),
        entry ? entry->symbol->name : "");
    return nullptr;
}

void served_objects_initclasses()
{
    kiv::Class<t_serverobject>("serverobject", sym::nobox);
    kiv::Class<Binding>("serverobject_binding", sym::nobox);
}
