#include "core/object/extra.h"

#include <kiv/lowlevel.h>

#include <cstring>
#include <mutex>
#include <new>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "core/object/registry.h"

// Stands in the place of the extra data of a dying object that never had any. Nobody writes to it.
static Extra gone;

static std::atomic<void*>& extra_word(const void* x)
{
    static_assert(sizeof(std::atomic<void*>) == sizeof(void*));
    return reinterpret_cast<std::atomic<void*>&>(const_cast<t_object*>(static_cast<const t_object*>(x))->extra);
}

Extra* extra_of(const void* x)
{
    if (!is_object(x))
        return nullptr;
    auto* extra = static_cast<Extra*>(extra_word(x).load(std::memory_order_acquire));
    return extra == &gone ? nullptr : extra;
}

static bool can_have_extra(const t_object* x)
{
    auto* c = class_of(x);
    return !c->is_old_style && c->obex_offset >= 0;
}

Extra* make_extra(void* word)
{
    if (auto* extra = extra_of(word))
        return extra;
    auto* x = static_cast<t_object*>(word);
    if (!is_object(x) || !can_have_extra(x))
        return nullptr;
    auto* made = new (std::nothrow) Extra;
    void* expected = nullptr;
    if (!made || !extra_word(x).compare_exchange_strong(expected, made)) {
        delete made;
        return expected == &gone ? nullptr : static_cast<Extra*>(expected);
    }
    if (auto offset = class_of(x)->obex_offset; offset > 0)
        *reinterpret_cast<void**>(reinterpret_cast<char*>(x) + offset) = made;
    return made;
}

bool begin_dying(t_object* x)
{
    void* none = nullptr;
    if (extra_word(x).compare_exchange_strong(none, &gone))
        return true;
    return none != &gone && !(static_cast<Extra*>(none)->flags.fetch_or(Extra::DYING) & Extra::DYING);
}

bool is_dying(const t_object* x)
{
    auto* extra = static_cast<Extra*>(extra_word(x).load());
    return extra == &gone || (extra && extra->flags & Extra::DYING);
}

std::atomic<t_object*>* Extra::quick_slot(t_symbol* key)
{
    if (key == sym::hash_P)
        return &patcher;
    if (key == sym::hash_B)
        return &box;
    if (key == sym::hash_S)
        return &scheduler;
    if (key == sym::time)
        return &time;
    if (key == sym::attributes)
        return reinterpret_cast<std::atomic<t_object*>*>(&attributes);
    return nullptr;
}

t_object* patcher_around(const void* x)
{
    auto* extra = extra_of(x);
    return extra ? extra->patcher.load(std::memory_order_relaxed) : nullptr;
}

uint32_t extra_flags(const void* x)
{
    auto* extra = extra_of(x);
    return extra ? extra->flags.load(std::memory_order_relaxed) : 0;
}

void set_extra_flags(void* x, uint32_t flags)
{
    if (auto* extra = make_extra(x))
        extra->flags |= flags;
}

void clear_extra_flags(void* x, uint32_t flags)
{
    if (auto* extra = extra_of(x))
        extra->flags &= ~flags;
}

void release_extra(t_object* x, Extra* extra)
{
    detach_from_all(x, extra);
    extra->attributes = nullptr;
    extra->time = nullptr;
    while (auto* table = extra->table.exchange(nullptr)) {      // a value being freed may read from the object or store more
        if (!is_object(table)) {
            cpost("object_obex_free: %lx: bad obex object\n", reinterpret_cast<uintptr_t>(table));
            break;
        }
        hashtab_chuckkey(table, sym::dumpout);
        object_free(table);
    }
}

t_hashtab* object_obex_get(void* x) noexcept
{
    auto* extra = extra_of(x);
    if (!extra)
        return nullptr;
    t_hashtab* table = extra->table;
    if (table)
        return table;
    auto* made = hashtab_new(3);
    if (extra->table.compare_exchange_strong(table, made))
        return made;
    object_free(made);      // another thread was quicker
    return table;
}

t_hashtab* object_obex_enforce(void* x) noexcept { return make_extra(x) ? object_obex_get(x) : nullptr; }

int32_t object_obex_set(void* x, t_hashtab* obex) noexcept
{
    if (!is_object(x) || !can_have_extra(static_cast<t_object*>(x)))
        return -1;
    auto* extra = obex ? make_extra(x) : extra_of(x);
    if (!extra)
        return obex ? -1 : 0;
    t_hashtab* former = extra->table;
    if (obex && former && former != obex && class_of(static_cast<t_object*>(x))->obex_offset == 0) {
        error("object_obex_set_sneaky: already existing outlet object %s for %s", object_classname(former)->name,
            object_classname(x)->name);
        return -1;
    }
    extra->table = obex;
    return 0;
}

int32_t object_obex_storeflags(void* x, t_symbol* key, void* value, int32_t flags) noexcept
{
    auto* extra = make_extra(x);
    if (!extra)
        return 0;
    int32_t result = 0;
    if (key != sym::hash_P && key != sym::hash_B && key != sym::hash_S)
        result = hashtab_storeflags(object_obex_get(x), key, value, flags);
    if (auto* slot = extra->quick_slot(key))
        *slot = static_cast<t_object*>(value);
    return result;
}

int32_t object_obex_store(void* x, t_symbol* key, void* value) noexcept { return object_obex_storeflags(x, key, value, 0); }

int32_t object_obex_storesym(void* x, t_symbol* key, t_symbol* value) noexcept
{
    return object_obex_storeflags(x, key, value, OBJPTR_DATA);
}

int32_t object_obex_storelong(void* x, t_symbol* key, int32_t value) noexcept
{
    return object_obex_storeflags(x, key, reinterpret_cast<void*>(t_word(value)), OBJPTR_DATA);
}

int32_t object_obex_lookup(void* x, t_symbol* key, void* value) noexcept
{
    if (!value)
        return -1;
    std::memset(value, 0, sizeof(void*));
    auto* extra = extra_of(x);
    if (!extra)
        return -1;
    if (auto* slot = extra->quick_slot(key)) {
        void* found = slot->load(std::memory_order_relaxed);
        std::memcpy(value, &found, sizeof found);
        return 0;
    }
    return extra->table ? hashtab_lookup(extra->table, key, value) : -1;
}

int32_t object_obex_lookupsym(void* x, t_symbol* key, t_symbol** value) noexcept { return object_obex_lookup(x, key, value); }

int32_t object_obex_lookuplong(void* x, t_symbol* key, int32_t* value) noexcept
{
    if (!value)
        return -1;
    t_word word = 0;
    int32_t result = object_obex_lookup(x, key, &word);
    *value = static_cast<int32_t>(word);
    return result;
}

int32_t object_obex_chuck(void* x, t_symbol* key) noexcept
{
    auto* extra = extra_of(x);
    return extra && extra->table ? hashtab_chuckkey(extra->table, key) : -1;
}

t_word object_obex_dumpout(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept
{
    t_outlet* outlet = nullptr;
    object_obex_lookup(x, sym::dumpout, &outlet);
    return outlet ? outlet_anything(outlet, selector, argc, argv) : 0;
}

void object_obex_free(void*) noexcept { }
void object_obex_quickref(void*) noexcept { post_warn("object_obex_quickref obsolete"); }

t_hashtab* table_in_extra(void* x, t_symbol* key, int32_t flags)
{
    t_hashtab* table = nullptr;
    object_obex_lookup(x, key, &table);
    if (table || !make_extra(x))
        return table;
    static auto& making = *new std::mutex;      // another thread may miss the same one
    std::lock_guard lock(making);
    object_obex_lookup(x, key, &table);
    if (!table && (table = hashtab_new(3))) {
        hashtab_flags(table, flags);
        object_obex_store(x, key, table);
    }
    return table;
}

int32_t object_sticky(void* x, t_symbol* key, t_symbol* name, void* value) noexcept
{
    if (!x || !key || !name || !value)
        return -2;
    auto* table = table_in_extra(x, key);
    if (!table)
        return -1;
    hashtab_store(table, name, value);
    return 0;
}

int32_t object_sticky_clear(void* x, t_symbol* key, t_symbol* name) noexcept
{
    auto* extra = extra_of(x);
    t_hashtab* table = nullptr;
    object_obex_lookup(x, key, &table);
    if (!extra || !extra->table || !table)
        return -1;
    if (name && name != sym::all)
        return hashtab_delete(table, name);
    if (auto* slot = extra->quick_slot(key))
        *slot = nullptr;
    return hashtab_delete(extra->table, key);
}
