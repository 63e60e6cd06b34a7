// Inlets beyond the leftmost, and the proxies that let one method serve several of them.
#include <kiv/box.h>
#include <kiv/lowlevel.h>
#include <kiv/post.h>

#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/number.h"
#include "core/base/post.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/messages/dispatch.h"
#include "core/messages/outlet.h"
#include "core/messages/proxy.h"
#include "core/messages/to_inlet.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"

// ---- making ------------------------------------------------------------------------------------------------------------------

static t_inlet* make_inlet(t_symbol* selector, void* owner, void* receiver, t_symbol* type)
{
    auto* i = kiv::make<t_inlet>();
    if (!i)
        return nullptr;
    i->owner = static_cast<t_object*>(owner);
    i->receiver = static_cast<t_object*>(receiver);
    i->type = type;
    if (selector) {
        i->entry = is_object(i->receiver) ? class_of(i->receiver)->messages->find(selector) : nullptr;
        if (!i->entry)
            object_error(i->receiver, "doesn't understand \"%s\"", selector->name);
    }
    return i;
}

t_inlet* inlet_alloc(t_symbol* selector, void* owner, void* receiver, t_symbol* type) noexcept
{
    auto* i = make_inlet(selector, owner, receiver, type);
    if (i)
        i->next = std::exchange(i->owner->inlets, i);
    return i;
}

t_inlet* inlet_append(void* owner, void* receiver, t_symbol* type, t_symbol* selector) noexcept
{
    auto* i = make_inlet(selector, owner, receiver, type);
    if (!i)
        return nullptr;
    auto** last = &i->owner->inlets;
    while (*last)
        last = &(*last)->next;
    return *last = i;
}

t_inlet* inlet_new(void* owner, const char* message) noexcept
{
    auto* name = message ? gensym(message) : nullptr;
    return inlet_alloc(name, owner, owner, name);
}

t_inlet* inlet4(void* owner, void* receiver, const char* accepted, const char* selector) noexcept
{
    return inlet_alloc(selector ? gensym(selector) : nullptr, owner, receiver, accepted ? gensym(accepted) : nullptr);
}

static t_inlet* numbered_inlet(void* owner, t_symbol* type, const char* prefix, int32_t index)
{
    if (index < 1 || index > 9) {
        post("- external object error:");
        post("inlet %d out of range", index);
        return nullptr;
    }
    const char selector[] { prefix[0], prefix[1], char('0' + index), 0 };
    return inlet_alloc(gensym(selector), owner, owner, type);
}

t_inlet* intin(void* owner, int32_t index) noexcept { return numbered_inlet(owner, sym::int_, "in", index); }
t_inlet* floatin(void* owner, int32_t index) noexcept { return numbered_inlet(owner, sym::float_, "ft", index); }

void* inlet_to(t_inlet* i, void* receiver) noexcept { return i->receiver = static_cast<t_object*>(receiver); }

// ---- asking -------------------------------------------------------------------------------------------------------------

// An object that carries extra data but has no inlet of its own beyond the leftmost answers as if it had none at all, unless its class
// keeps that data in a field.
static bool reports_no_inlets(const t_object* x) { return !x->inlets && extra_of(x) && class_of(x)->obex_offset == 0; }

void* inlet_nth(void* word, int32_t index) noexcept
{
    auto* x = is_object(word) ? static_cast<t_object*>(word) : nullptr;
    if (!x || reports_no_inlets(x))
        return nullptr;
    if (index == 0)
        return x;
    auto* i = x->inlets;
    while (i && --index > 0)
        i = i->next;
    return i;
}

int32_t inlet_count(void* word) noexcept
{
    auto* x = is_object(word) ? static_cast<t_object*>(word) : nullptr;
    if (!x || reports_no_inlets(x))
        return 0;
    int32_t count = class_of(x)->has_no_first_inlet ? 0 : 1;
    for (auto* i = x->inlets; i; i = i->next)
        ++count;
    return count;
}

void inlet_delete(t_inlet* i) noexcept
{
    if (!is_inlet(i))
        return;
    free_cords(i->owner, i);
    freeobject(i);
}

// ---- passing on ---------------------------------------------------------------------------------------------------------

namespace {

t_word refuse(t_inlet* i, const char* what)
{
    object_error(i->owner, "inlet: %s: wrong message or type %s", what, i->type->name);
    return 0;
}

// Calls the method that the inlet is bound to with what it declares.
t_word call_bound(t_inlet* i, t_object* receiver, t_symbol* selector, int32_t argc, t_atom* argv)
{
    if (!i->entry)
        return 0;
    if (i->entry->types[0] == ATOM_CANT)
        return kiv::call(i->entry->function, receiver, selector, t_word(argc), argv);
    return typedmess_callmethod(argv, argc, i->entry, selector, receiver);
}

t_word pass_int(t_inlet* i, t_word value);

t_word pass_float(t_inlet* i, double value)
{
    t_object* receiver = i->receiver;
    if (!is_object(receiver))
        return 0;
    if (!i->type)
        return launder<t_word (*)(t_object*, double)>(direct_methods(receiver).float_)(receiver, value);
    if (i->type == sym::int_)
        return pass_int(i, to_int(value));
    if (i->type != sym::float_)
        return refuse(i, "float");
    if (i->entry && takes_directly(*i->entry, ATOM_FLOAT))
        return launder<t_word (*)(t_object*, double)>(i->entry->function)(receiver, value);
    t_atom atom { ATOM_FLOAT, { .f = static_cast<float>(value) } };
    return call_bound(i, receiver, sym::float_, 1, &atom);
}

t_word pass_int(t_inlet* i, t_word value)
{
    t_object* receiver = i->receiver;
    if (!is_object(receiver))
        return 0;
    if (!i->type)
        return launder<t_word (*)(t_object*, t_word)>(direct_methods(receiver).int_)(receiver, value);
    if (i->type == sym::float_)
        return pass_float(i, double(int32_t(value)));
    if (i->type != sym::int_)
        return refuse(i, "int");
    if (i->entry && takes_directly(*i->entry, ATOM_LONG))
        return launder<t_word (*)(t_object*, t_word)>(i->entry->function)(receiver, value);
    t_atom atom { ATOM_LONG, { .l = int32_t(value) } };
    return call_bound(i, receiver, sym::int_, 1, &atom);
}

t_word pass_bang(t_inlet* i)
{
    t_object* receiver = i->receiver;
    if (!is_object(receiver))
        return 0;
    if (!i->type)
        return launder<t_word (*)(t_object*)>(direct_methods(receiver).bang)(receiver);
    if (i->type == sym::bang)
        return call_bound(i, receiver, sym::bang, 0, nullptr);
    object_error(i->owner, "inlet: bang: wrong message %s", i->type->name);
    return 0;
}

t_word pass_fixfix(t_inlet* i, t_word a, t_word b)
{
    t_object* receiver = i->receiver;
    if (!is_object(receiver))
        return 0;
    if (!i->type)
        return kiv::call(getfn(receiver, sym::fixfix), receiver, a, b);
    if (i->type != sym::fixfix)
        return refuse(i, "fixfix");
    return i->entry ? kiv::call(i->entry->function, receiver, a, b) : 0;
}

t_word pass_list(t_inlet* i, t_symbol*, int32_t argc, t_atom* argv)
{
    t_object* receiver = i->receiver;
    if (!is_object(receiver))
        return 0;
    if (!i->type)
        return typedmess(receiver, sym::list, argc, argv);
    if (i->type == sym::list)
        return call_bound(i, receiver, sym::list, argc, argv);
    object_error(i->owner, "inlet: list: wrong message or type");
    return 0;
}

t_word pass_anything(t_inlet* i, t_symbol* selector, int32_t argc, t_atom* argv)
{
    t_object* receiver = i->receiver;
    if (!is_object(receiver))
        return 0;
    if (!i->type)
        return typedmess(receiver, selector, argc, argv);
    if (i->type == selector)
        return call_bound(i, receiver, selector, argc, argv);
    object_error(i->owner, "inlet: wrong message or type");
    return 0;
}

// 0 when an outlet of this type may be connected.
t_word check_in(t_inlet* i, t_symbol* outlet_type)
{
    auto is_number = [](t_symbol* type) { return type == sym::int_ || type == sym::float_; };
    if (!i->type || i->type == outlet_type)
        return 0;
    return !(is_number(i->type) && (is_number(outlet_type) || outlet_type == sym::list));
}

}

void set_up_inlets()
{
    auto* c = kiv::Class<t_inlet>("inlet", sym::nobox)
                  .on<pass_bang>("bang")
                  .on<pass_int, int32_t>("int")
                  .on<pass_float>("float")
                  .on<pass_fixfix, int32_t, int32_t>("fixfix")
                  .on<pass_list>("list")
                  .on<pass_anything>("anything")
                  .on<check_in>(to_inlet::checkin)
                  .get();
    static_cast<Class*>(c)->is_old_style = true;
    static_cast<Class*>(c)->is_kept_for_senders = true;
}

// ---- proxies ------------------------------------------------------------------------------------------------------------

namespace {

struct Proxy : kiv::Object {
    int32_t* slot;      // a field of the owner that receives the inlet's number (the older interface)
    t_object* owner;
    int32_t number;
    t_symbol* anything_map;      // the owner's message for all that has no method
    t_inlet* inlet;

    void bang();
    void int_(int32_t value);
    void float_(double value);
    void list(t_symbol* s, kiv::Atoms atoms);
    void anything(t_symbol* s, kiv::Atoms atoms);
    void map_anything(t_symbol* selector) { anything_map = selector; }
    void closed();

    // The proxy's inlet, or null when it was deleted or now has another receiver.
    t_inlet* present_inlet() const { return is_inlet(inlet) && inlet->receiver == this ? inlet : nullptr; }
};

}

// Records which inlet a message came by, while the owner handles it. Deliveries may be nested: the outer value is restored
// from this thread's own chain of deliveries, since another thread may be using the same slot.
struct Delivery {
    explicit Delivery(Proxy* proxy)
        : owner(proxy->owner)
        , slot(proxy->slot)
        , number(proxy->number)
    {
        if (slot)
            *slot = number;
        this_thread.delivery = this;
        set_current(proxy);
    }
    ~Delivery()
    {
        this_thread.delivery = outer;
        set_current(former);
        if (slot && is_object(owner))
            *slot = number_in_slot();
    }
    Delivery(const Delivery&) = delete;
    Delivery& operator=(const Delivery&) = delete;

    int32_t number_in_slot() const
    {
        for (auto* each = outer; each; each = each->outer)
            if (each->slot == slot)
                return each->number;
        return 0;
    }

    static void set_current(t_object* proxy)
    {
        this_thread.proxy = proxy;
        this_thread.look_after_sends();
    }

    t_object* owner;
    int32_t* slot;
    int32_t number;
    t_object* former = this_thread.proxy;
    Delivery* outer = this_thread.delivery;
};

namespace {

bool answers(t_object* owner, t_symbol* selector)
{
    if (class_of(owner)->messages->find(selector))
        return true;
    error("%s doesn't understand \"%s\"", object_classname(owner)->name, selector->name);
    return false;
}

void Proxy::bang()
{
    Delivery delivery(this);
    if (answers(owner, sym::bang))
        launder<t_word (*)(t_object*)>(direct_methods(owner).bang)(owner);
}

void Proxy::int_(int32_t value)
{
    Delivery delivery(this);
    if (answers(owner, sym::int_))
        launder<t_word (*)(t_object*, t_word)>(direct_methods(owner).int_)(owner, value);
}

void Proxy::float_(double value)
{
    Delivery delivery(this);
    if (answers(owner, sym::float_))
        launder<t_word (*)(t_object*, double)>(direct_methods(owner).float_)(owner, value);
}

void Proxy::list(t_symbol* s, kiv::Atoms atoms)
{
    Delivery delivery(this);
    typedmess(owner, s, int32_t(atoms.size()), atoms.data());
}

void Proxy::anything(t_symbol* s, kiv::Atoms atoms)
{
    Delivery delivery(this);
    if (anything_map)
        object_method(owner, anything_map, s, int32_t(atoms.size()), atoms.data());
    else
        typedmess(owner, s, int32_t(atoms.size()), atoms.data());
}

void Proxy::closed()
{
    if (auto* i = present_inlet())
        i->receiver = nullptr;
}

}

void* proxy_alloc(void* owner, int32_t number, int32_t* slot) noexcept
{
    auto* proxy = kiv::make<Proxy>();
    if (!proxy)
        return nullptr;
    proxy->owner = static_cast<t_object*>(owner);
    proxy->number = number;
    proxy->slot = slot;
    if (slot)
        *slot = 0;
    return proxy;
}

void* proxy_new(void* owner, int32_t number, int32_t* slot) noexcept
{
    auto* proxy = static_cast<Proxy*>(proxy_alloc(owner, number, slot));
    if (proxy)
        proxy->inlet = inlet_alloc(nullptr, owner, proxy, nullptr);
    return proxy;
}

void* proxy_append(void* owner, int32_t number, int32_t* slot) noexcept
{
    auto* proxy = static_cast<Proxy*>(proxy_alloc(owner, number, slot));
    if (proxy)
        proxy->inlet = inlet_append(owner, proxy, nullptr, nullptr);
    return proxy;
}

void* proxy_new_forinlet(void* owner, int32_t number, int32_t* slot, t_inlet* i) noexcept
{
    auto* proxy = static_cast<Proxy*>(proxy_alloc(owner, number, slot));
    if (proxy)
        proxy_setinletptr(proxy, i);
    return proxy;
}

int32_t proxy_getinlet(void* x) noexcept
{
    auto* proxy = static_cast<Proxy*>(this_thread.proxy);
    return proxy && proxy->inlet && proxy->inlet->owner == x ? proxy->number : 0;
}

t_inlet* proxy_getinletptr(void* proxy) noexcept { return static_cast<Proxy*>(proxy)->inlet; }

void proxy_setinletptr(void* word, t_inlet* i) noexcept
{
    auto* proxy = static_cast<Proxy*>(word);
    if (auto* former = proxy->present_inlet())
        former->receiver = proxy->owner;
    proxy->inlet = i;
    if (i)
        i->receiver = proxy;
}

void proxy_delete(void* word) noexcept
{
    if (!is_object(word))
        return;
    auto* proxy = static_cast<Proxy*>(word);
    inlet_delete(proxy->present_inlet());
    proxy->inlet = nullptr;
    freeobject(proxy);
}

void free_proxies(t_object* owner)
{
    for (auto* i = owner->inlets; i; i = i->next)
        if (object_class(i->receiver) == kiv::class_of<Proxy>)
            freeobject(i->receiver);
}

void set_up_proxies()
{
    auto* c = kiv::Class<Proxy>("proxy", sym::nobox)
                  .on<&Proxy::bang>("bang")
                  .on<&Proxy::int_>("int")
                  .on<&Proxy::float_>("float")
                  .on<&Proxy::list>("list")
                  .on<&Proxy::anything>("anything")
                  .raw<&Proxy::map_anything>("anythingmap")
                  .get();
    static_cast<Class*>(c)->is_kept_for_senders = true;
}
