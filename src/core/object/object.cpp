#include "core/object/object.h"

#include <kiv/attribute.h>
#include <kiv/hashtab.h>
#include <kiv/outlet.h>
#include <kiv/thrown.h>

#include <atomic>
#include <cstring>
#include <optional>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "core/base/critical.h"
#include "core/base/post.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/classes/prototype.h"
#include "core/hooks.h"
#include "core/messages/dispatch.h"
#include "core/messages/outlet.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "core/object/registry.h"
#include "core/object/to_box.h"

bool object_box_is_waiting;

static std::atomic<int32_t> frees_in_progress;
int32_t object_frees_in_progress() { return frees_in_progress; }

// ---- making ------------------------------------------------------------------------------------------------------------

// While a superclass's constructor runs for a subclass, it asks for an object of its own and gets one of the subclass.
static Class* take_pending_subclass(t_class* c)
{
    auto* pending = static_cast<Class*>(this_thread.pending_subclass);
    for (auto* ancestor = pending ? pending->superclass : nullptr; ancestor; ancestor = ancestor->superclass)
        if (ancestor == c) {
            this_thread.pending_subclass = nullptr;
            return pending;
        }
    return nullptr;
}

// The object only borrows the prototype's values.
static void copy_obex_prototype(t_object* x)
{
    auto* prototype = (sym::obex_prototype)->thing;
    if (!prototype || !object_classname_compare(prototype, sym::hashtab))
        return;
    auto copy = [](t_hashtab_entry* entry, void* object) -> t_word {
        return object_obex_storeflags(object, entry->key, entry->value, entry->flags & OBJPTR_DATA ? OBJPTR_DATA : OBJPTR_KEEP);
    };
    hashtab_funall(reinterpret_cast<t_hashtab*>(prototype), copy, x);
}

// A box object belongs to the patcher that is being built, and to the object box that is making it.
static void give_surroundings(t_object* x, Class* c)
{
    copy_obex_prototype(x);
    if (auto* patcher = sym::hash_P->thing)
        object_obex_storeflags(x, sym::hash_P, patcher, OBJPTR_KEEP);
    if (object_box_is_waiting && !(c->flags & CLASS_FLAG_UI) && sym::hash_B->thing)
        object_obex_storeflags(x, sym::hash_B, sym::hash_B->thing, OBJPTR_KEEP);
    object_box_is_waiting = false;
}

t_object* object_alloc(t_class* given) noexcept
{
    if (!given)
        return nullptr;
    auto* subclass = take_pending_subclass(given);
    auto* c = subclass ? subclass : static_cast<Class*>(given);
    auto* x = take_object_memory(c->size);
    if (!x)
        return nullptr;
    if (subclass || !(c->flags & CLASS_FLAG_NO_CLEAR))
        std::memset(static_cast<void*>(x), 0, c->size);
    x->messages = c->messages->place();
    x->inlets = nullptr;
    x->outlets = nullptr;
    x->extra = nullptr;
    __atomic_store_n(&x->magic, OBJECT_MAGIC, __ATOMIC_RELEASE);

    if (!has_object_system) {
        cpost("trying to do this too early\n");
        return x;
    }
    if (c->obex_offset > 0)
        make_extra(x);
    if (c->flags & CLASS_FLAG_BOX)
        give_surroundings(x, c);
    if (c->flags & CLASS_FLAG_PARAMETER)
        hooks.set_up_parameter(x);
    return x;
}

void* object_new_imp(
    t_symbol* name_space, t_symbol* name, t_word a, t_word b, t_word c, t_word d, t_word e, t_word f, t_word g, t_word h) noexcept
{
    auto* found = static_cast<Class*>(class_findbyname(name_space, name));
    if (!found || !found->create.function)
        return nullptr;
    return launder<void* (*)(t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word)>(found->create.function)(
        a, b, c, d, e, f, g, h);
}

void* object_new_typed_ex(t_symbol* name, t_symbol* name_space, int32_t argc, t_atom* argv, int32_t flag)
{
    auto* c = static_cast<Class*>(class_findbyname(name_space, name));
    if (!c || !c->create.function)
        return nullptr;
    if (c->flags & CLASS_FLAG_DICTIONARY)
        return reinterpret_cast<void*>(construct_from_dictionary(c, argc, argv, flag));
    return reinterpret_cast<void*>(call_constructor(c, argc, argv));
}

void* object_new_typed(t_symbol* name_space, t_symbol* name, int32_t argc, t_atom* argv) noexcept
{
    return object_new_typed_ex(name, name_space, argc, argv, 0);
}

void* object_clone(void* x) noexcept { return reinterpret_cast<void*>(object_method(x, sym::object_clone)); }

void* object_clone_generic(void* word) noexcept
{
    auto* x = static_cast<t_object*>(word);
    auto* c = class_of(x);
    auto* copy = object_alloc(c);
    if (!copy)
        return nullptr;
    std::memcpy(reinterpret_cast<char*>(copy) + sizeof(t_object), reinterpret_cast<char*>(x) + sizeof(t_object),
        c->size - sizeof(t_object));
    if (c->obex_offset > 0)
        *reinterpret_cast<void**>(reinterpret_cast<char*>(copy) + c->obex_offset) = copy->extra;
    if (auto* extra = extra_of(x); extra && extra->attributes)
        object_attrhash_apply(copy, extra->attributes);
    return copy;
}

int32_t object_clonable(void* x) noexcept { return x ? class_clonable(object_class(x)) : 0; }
void object_zero(void*) noexcept { }

t_dictionary* object_dictionaryarg(int32_t argc, const t_atom* argv) noexcept
{
    return argc > 0 && atomisdictionary(argv) ? reinterpret_cast<t_dictionary*>(argv->o) : nullptr;
}

// ---- freeing -----------------------------------------------------------------------------------------------------------
// Everything that others can see of an object ends at once, in the order of end_life. Its destructor and its memory follow:
// at once, too, but for a box, which may be answering a message at this moment. It waits until no thread can be in it.

int32_t object_retain(void* x) noexcept
{
    auto* extra = make_extra(x);
    int32_t count = extra ? extra->references.load() : 0;
    while (count > 0 && !extra->references.compare_exchange_weak(count, count + 1)) { }
    return count > 0 ? 0 : -1;      // an object that has lost its last reference can't be retained
}

static bool has_other_references(t_object* x)
{
    auto* extra = extra_of(x);
    return extra && extra->references.fetch_sub(1) > 1;
}

static bool is_kept(const t_object* x)
{
    auto* extra = extra_of(x);
    return extra && extra->keepers > 0;
}

// Runs the free functions of the object's classes. One that a subclass took over from its superclass runs once.
static void run_free_functions(t_object* x)
{
    for (auto* c = class_of(x); c; c = c->superclass) {
        if (c->destroy) {
            if (c->closed)
                c->closed(x);
            return;      // its destructor takes care of the whole chain
        }
        if (c->free)
            c->free(x);
    }
}

static void call_free_functions(t_object* x)
{
    kiv::call_watched([x] { return class_of(x)->name; }, [x] { run_free_functions(x); });
}

static void destroy(t_object* x)
{
    auto* c = class_of(x);
    for (auto* ancestor = c; ancestor; ancestor = ancestor->superclass)
        if (ancestor->destroy) {
            ancestor->destroy(x);
            break;
        }
    give_back_object_memory(x, c->size);
}

static void unset_clocks(t_object* x)
{
    if (extra_flags(x) & Extra::OWNS_CLOCKS)
        hooks.unset_clocks(x);
}

// An object may free itself, or be freed by a stranger, while its box goes on.
static void tell_box(t_object* x)
{
    auto* extra = extra_of(x);
    auto* box = extra ? extra->box.load() : nullptr;
    if (is_object(box) && box != x && !is_dying(box))
        to_box::objectended(box, x);
}

// The run lock under which a box ends, with the boxes in it. Each thread knows its own, the innermost first.
class EndingLock {
public:
    explicit EndingLock(t_critical region)
        : m_region(region)
        , m_outer(std::exchange(s_innermost, this))
    {
        critical_enter(m_region);
    }
    ~EndingLock()
    {
        critical_exit(m_region);
        s_innermost = m_outer;
    }
    EndingLock(const EndingLock&) = delete;
    EndingLock& operator=(const EndingLock&) = delete;

private:
    friend class EndingLocksLeft;
    t_critical m_region;
    const EndingLock* m_outer;
    static inline constinit thread_local const EndingLock* s_innermost = nullptr;
};

EndingLocksLeft::EndingLocksLeft()
    : m_innermost(std::exchange(EndingLock::s_innermost, nullptr))
{
    for (auto* lock = m_innermost; lock; lock = lock->m_outer)
        critical_exit(lock->m_region);
}

EndingLocksLeft::~EndingLocksLeft()
{
    enter_again(m_innermost);
    EndingLock::s_innermost = m_innermost;
}

void EndingLocksLeft::enter_again(const EndingLock* lock)
{
    if (!lock)
        return;
    enter_again(lock->m_outer);
    critical_enter(lock->m_region);
}

static void end_life(t_object* x, Class* c)
{
    object_notify(x, sym::willfree, nullptr);
    tell_box(x);

    std::optional<EndingLock> run_lock;
    bool is_box = c->flags & CLASS_FLAG_BOX;
    if (is_box)
        run_lock.emplace(hooks.run_lock(x));
    ++frees_in_progress;
    end_registration(x);
    if (!is_box)      // without the lock a clock could still call what has been closed
        unset_clocks(x);
    call_free_functions(x);
    unset_clocks(x);
    if (extra_flags(x) & Extra::OWNS_QUEUE_ELEMENTS)
        hooks.unset_queue_elements(x);
    end_connections(x);
    auto* extra = extra_of(x);
    if (extra)
        release_extra(x, extra);
    --frees_in_progress;
    run_lock.reset();

    hooks.free_own_scheduler(x);      // last, since the run lock may belong to that scheduler
    __atomic_store_n(&x->magic, 0, __ATOMIC_RELEASE);
    forget_posting_object(x);
    if (extra)
        discard(extra, [](void* extra) { delete static_cast<Extra*>(extra); });
}

static void end(t_object* x)
{
    if (!begin_dying(x))
        return;
    auto* c = class_of(x);
    end_life(x, c);
    if (c->flags & CLASS_FLAG_BOX || c->is_kept_for_senders)
        discard(x, [](void* x) { destroy(static_cast<t_object*>(x)); });
    else
        destroy(x);
}

void freeobject(void* word) noexcept
{
    if (!is_object(word)) {
        post("freeobject: %lx: bad object", reinterpret_cast<unsigned long>(word));
        return;
    }
    auto* x = static_cast<t_object*>(word);
    if (!has_other_references(x) && !is_kept(x))
        end(x);
}

KeptObject::KeptObject(t_object* x)
    : m_object(is_object(x) && !is_dying(x) && make_extra(x) ? x : nullptr)
{
    if (m_object)
        ++extra_of(m_object)->keepers;
}

KeptObject::~KeptObject()
{
    auto* extra = extra_of(m_object);
    if (extra && --extra->keepers == 0 && extra->references <= 0)
        end(m_object);
}

bool has_ended(const t_object* x)
{
    auto* extra = extra_of(x);
    return !is_object(x) || (extra && extra->references <= 0);
}

int32_t object_free(void* x) noexcept
{
    if (!x || (is_object(x) && !static_cast<t_object*>(x)->messages))
        return -2;
    freeobject(x);
    return 0;
}

int32_t object_release(void* x) noexcept
{
    freeobject(x);
    return 0;
}

// ---- classes of objects --------------------------------------------------------------------------------------------------

t_class* object_class(const void* x) noexcept { return is_object(x) ? class_of(static_cast<const t_object*>(x)) : nullptr; }

t_symbol* object_classname(const void* x) noexcept
{
    auto* c = object_class(x);
    return c && c->name ? c->name : sym::empty;
}

int32_t object_classname_compare(const void* x, t_symbol* name) noexcept { return name && object_classname(x) == name; }
t_symbol* object_namespace(const void* x) noexcept { return class_namespace(object_class(x)); }
