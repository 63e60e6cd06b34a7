// Global symbols: one record for each name and class that is referred to or bound. Referrers are attached to the record, so its
// notifications reach them all.
#include <kiv/box.h>
#include <kiv/globalsymbol.h>
#include <kiv/post.h>

#include <algorithm>
#include <map>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/object/object_range.h"
#include "system/system.h"

namespace {

struct GlobalSymbol : t_object {
    GlobalSymbol(t_symbol* name, t_symbol* class_name)
        : name(name)
        , class_name(class_name)
    {
    }
    t_symbol* get_name() { return name; }
    t_object* bound() const { return is_object(object) && object_classname(object) == class_name ? object : nullptr; }

    t_symbol* name;
    t_symbol* class_name;
    std::map<void*, int32_t> referrers;      // how often each refers to it
    t_object* object = nullptr;
};

using Key = std::pair<t_symbol*, t_symbol*>;

CriticalRegion& region = *new CriticalRegion;      // for the table and the records
auto& table = *new std::map<Key, GlobalSymbol*>;

Key key_of(void* x, const char* name) { return { gensym(name), object_classname(x) }; }

GlobalSymbol* find(const Key& key)
{
    auto found = table.find(key);
    return found == table.end() ? nullptr : found->second;
}

GlobalSymbol* find_or_make(const Key& key)
{
    auto*& record = table[key];
    if (!record) {
        record = kiv::make<GlobalSymbol>(key.first, key.second);
        object_register(sym::nobox, symbol_unique(), record);
    }
    return record;
}

void free_when_unused(const Key& key)
{
    GlobalSymbol* record;
    {
        Locked lock(region);
        record = find(key);
        if (!record || record->object || !record->referrers.empty())
            return;
        table.erase(key);
    }
    object_free(record);
}

bool is_name(const char* name) { return name && *name; }

}

void* globalsymbol_reference(void* x, const char* name, const char* class_name) noexcept
{
    if (!is_name(name) || !class_name)
        return nullptr;
    GlobalSymbol* record;
    {
        Locked lock(region);
        record = find_or_make({ gensym(name), gensym(class_name) });
        ++record->referrers[x];
    }
    object_attach_byptr(x, record);
    return record->bound();
}

void globalsymbol_dereference(void* x, const char* name, const char* class_name) noexcept
{
    if (!is_name(name) || !class_name)
        return;
    Key key = { gensym(name), gensym(class_name) };
    GlobalSymbol* record;
    {
        Locked lock(region);
        record = find(key);
        if (!record)
            return;
        auto own = record->referrers.find(x);
        if (own == record->referrers.end() || --own->second > 0)
            return;
        record->referrers.erase(own);
    }
    object_detach_byptr(x, record);
    free_when_unused(key);
}

int32_t globalsymbol_bind(void* x, const char* name, int32_t) noexcept
{
    if (!is_name(name) || !is_object(x))
        return -1;
    GlobalSymbol* record;
    {
        Locked lock(region);
        record = find_or_make(key_of(x, name));
        record->object = static_cast<t_object*>(x);
    }
    object_notify(record, sym::globalsymbol_binding, x);
    return 0;
}

// A later object may have taken the name over, and keeps it.
void globalsymbol_unbind(void* x, const char* name, int32_t) noexcept
{
    if (!is_name(name))
        return;
    Key key = key_of(x, name);
    GlobalSymbol* record;
    {
        Locked lock(region);
        record = find(key);
        if (!record || record->object != x)
            return;
    }
    object_notify(record, sym::globalsymbol_unbinding, x);
    {
        Locked lock(region);
        if (record->object == x)
            record->object = nullptr;
    }
    free_when_unused(key);
}

void globalsymbol_notify(void* x, const char* name, t_symbol* message, void* data) noexcept
{
    if (!is_name(name))
        return;
    GlobalSymbol* record;
    {
        Locked lock(region);
        record = find(key_of(x, name));
    }
    if (record)
        object_notify(record, message, data);
}

void globalsymbol_initclass() { kiv::Class<GlobalSymbol>("globalsymbol", sym::nobox).raw<&GlobalSymbol::get_name>("getname"); }
