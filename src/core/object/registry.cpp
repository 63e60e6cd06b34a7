#include "core/object/registry.h"

#include <kiv/attribute.h>
#include <kiv/box.h>

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/symbol.h"
#include "core/base/debug.h"
#include "core/base/post.h"
#include "core/classes/class.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"

// An object under its name. The namespace's table owns this record, never the object: its references alone decide how long
// it lives, and a name that is registered again only adds one.
struct Registration : kiv::Object {
    t_symbol* name_space;
    t_symbol* name;
    t_object* object;
    int32_t count;
    std::vector<t_object*> clients;
};

namespace {

struct Subscription {
    t_symbol* name_space;
    t_symbol* name;
    t_symbol* class_name;      // null or empty: any
    t_object* client;

    bool wants(t_symbol* space, const t_object* x) const
    {
        return name_space == space && (!class_name || class_name == sym::empty || class_name == object_classname(x));
    }
};

// Guards registrations, clients, what an object is attached to, and subscriptions. A leaf: notifications are sent, and
// objects are freed, after it is released.
std::recursive_mutex& registry_lock = *new std::recursive_mutex;
using Lock = std::lock_guard<std::recursive_mutex>;

t_hashtab* namespaces;
auto& subscriptions = *new std::unordered_map<t_symbol*, std::vector<Subscription>>;            // by name
auto& subscribed_names = *new std::unordered_map<const t_object*, std::vector<t_symbol*>>;      // by client

t_hashtab* names_in(t_symbol* name_space, bool make)
{
    t_hashtab* names = nullptr;
    if (!namespaces || name_space == sym::empty || hashtab_lookup(namespaces, name_space, &names) == 0 || !make)
        return names;
    names = hashtab_new(name_space == sym::box || name_space == sym::nobox ? 1999 : 0);
    hashtab_flags(names, OBJPTR_SILENT);
    hashtab_store(namespaces, name_space, names);
    return names;
}

Registration* find(t_symbol* name_space, t_symbol* name)
{
    t_object* found = nullptr;
    if (auto* names = name ? names_in(name_space ? name_space : sym::nobox, false) : nullptr)
        hashtab_lookup(names, name, &found);
    return static_cast<Registration*>(found);
}

Registration* registration_of(const void* x)
{
    auto* extra = extra_of(x);
    return extra ? extra->registration : nullptr;
}

// ---- notifying -------------------------------------------------------------------------------------------------------------

t_method notify_method(t_object* x)
{
    auto* extra = extra_of(x);
    auto known = extra ? extra->notify.load(std::memory_order_relaxed) : nullptr;
    if (!known) {
        known = object_getmethod(x, sym::notify);
        if (extra)
            extra->notify.store(known, std::memory_order_relaxed);
    }
    return known;
}

void notify_client(t_object* x, t_symbol* name, t_symbol* message, t_object* sender, void* data)
{
    if (is_object(x))
        kiv::call(notify_method(x), x, name, message, sender, data);
}

// An object may have thousands of clients, or be attached to thousands of others: the shorter list tells.
bool has_client(const Registration* registration, const t_object* client)
{
    auto* extra = extra_of(client);
    if (!extra)
        return false;
    const auto &clients = registration->clients, &attached_to = extra->attached_to;
    return attached_to.size() < clients.size() ? std::count(attached_to.begin(), attached_to.end(), registration->object)
                                               : std::count(clients.begin(), clients.end(), client);
}

bool is_client(const t_object* x, const t_object* client)
{
    Lock lock(registry_lock);
    auto* registration = registration_of(x);
    return registration && has_client(registration, client);
}

// Notifies the object itself, then its clients. A client that an earlier one has detached or freed is passed over.
void notify_listeners(t_object* x, bool itself, t_symbol* message, void* data)
{
    AtomList clients;      // a few need no allocation: notifications follow every automated value
    t_symbol* name = nullptr;
    {
        Lock lock(registry_lock);
        if (auto* registration = registration_of(x)) {
            clients.append(int32_t(registration->clients.size()), registration->clients.data());
            name = registration->name;
        }
    }
    if (itself)
        notify_client(x, name, message, x, data);
    for (auto& client : clients)
        if (is_client(x, client.o))
            notify_client(client.o, name, message, x, data);
}

}

int32_t object_notify(void* word, t_symbol* message, void* data) noexcept
{
    if (!is_object(word))
        return -1;
    auto* x = static_cast<t_object*>(word);
    auto* extra = extra_of(x);
    if (!extra)
        return 0;
    auto flags = extra->flags.load(std::memory_order_relaxed);
    if (flags & (Extra::ATTACHED_TO_ITSELF | Extra::HAS_CLIENTS))
        notify_listeners(x, flags & Extra::ATTACHED_TO_ITSELF, message, data);
    auto class_flags = class_of(x)->flags;
    auto* box = extra->box.load(std::memory_order_relaxed);
    if ((class_flags & CLASS_FLAG_BOX) && !(class_flags & CLASS_FLAG_UI) && box && box != x)
        object_notify(box, message, data);
    return 0;
}

// ---- registering --------------------------------------------------------------------------------------------------------

static void notify_unregistered(const Registration* registration, int32_t count)
{
    if (is_debugging)
        post("unregistering: %s in %p. ref count now %d", registration->name->name, static_cast<void*>(registration->name_space),
            count);
}

// Removes an object's registration and notifies everybody attached to it.
static void remove_registration(t_object* x)
{
    object_notify(x, sym::free, nullptr);
    Registration* registration;
    bool has_name;
    {
        Lock lock(registry_lock);
        auto* extra = extra_of(x);
        registration = extra ? std::exchange(extra->registration, nullptr) : nullptr;
        if (!registration)
            return;
        clear_extra_flags(x, Extra::REGISTERED | Extra::HAS_CLIENTS);
        for (auto* client : registration->clients)
            if (auto* attached = extra_of(client))
                std::erase(attached->attached_to, x);
        has_name = find(registration->name_space, registration->name) == registration;
        if (has_name)
            hashtab_chuckkey(names_in(registration->name_space, false), registration->name);
    }
    notify_unregistered(registration, 0);
    if (has_name)
        release_unique_name(registration->name);
    object_free(registration);
}

static bool may_unregister(t_object* x, Registration* registration)
{
    if (registration->count > 1) {
        notify_unregistered(registration, --registration->count);
        --extra_of(x)->references;
        return false;
    }
    return extra_of(x)->references <= 1;
}

int32_t object_unregister(void* word) noexcept
{
    if (!is_object(word))
        return 0;
    auto* x = static_cast<t_object*>(word);
    {
        Lock lock(registry_lock);
        auto* registration = registration_of(x);
        if (!registration)
            return 0;
        if (!may_unregister(x, registration))
            return -1;
    }
    remove_registration(x);
    return 0;
}

void end_registration(t_object* x)
{
    auto flags = extra_flags(x);
    if (flags & Extra::REGISTERED)
        remove_registration(x);
    else if (flags & Extra::ATTACHED_TO_ITSELF)
        object_notify(x, sym::free, nullptr);
}

// Registers x under a name that is unused, or whose present object is dying.
static bool enter_registration(t_object* x, t_symbol* name_space, t_symbol* name)
{
    auto* names = is_dying(x) ? nullptr : names_in(name_space, true);
    auto* registration = names ? kiv::make<Registration>() : nullptr;
    if (!registration)
        return false;
    registration->name_space = name_space;
    registration->name = name;
    registration->object = x;
    registration->count = 1;
    extra_of(x)->registration = registration;
    set_extra_flags(x, Extra::REGISTERED);
    hashtab_chuckkey(names, name);
    hashtab_store(names, name, registration);
    return true;
}

static void attach_subscribers(t_object* x, t_symbol* name_space, t_symbol* name)
{
    std::vector<t_object*> clients;
    {
        Lock lock(registry_lock);
        auto entry = subscriptions.find(name);
        if (entry == subscriptions.end())
            return;
        for (auto& subscription : entry->second)
            if (subscription.wants(name_space, x))
                clients.push_back(subscription.client);
    }
    if (clients.empty())
        return;
    for (auto* client : clients)
        object_attach(name_space, name, client);
    object_notify(x, sym::subscribe_attach, x);
}

// What became of an object that is to get another name: it lost its old one, or others hold it there and it stays. Then the
// caller goes on with a copy, and its reference to the original is given up, unless the count of registrations took it.
enum class Renamed { FREE, HELD, HELD_AND_GIVEN_UP };

static Renamed leave_old_name(t_object* x)
{
    {
        Lock lock(registry_lock);
        auto* present = registration_of(x);
        if (!present)
            return Renamed::FREE;
        bool is_shared = present->count > 1;
        if (!may_unregister(x, present))
            return is_shared ? Renamed::HELD_AND_GIVEN_UP : Renamed::HELD;
    }
    remove_registration(x);
    return Renamed::FREE;
}

static void* register_copy(t_symbol* name_space, t_symbol* name, t_object* x)
{
    auto* copy = reinterpret_cast<t_object*>(object_method(x, sym::newcopy));
    return copy ? object_register(name_space, name, copy) : nullptr;
}

// An object of the same class that has the name already takes the place of the new one; any other refuses it.
static void* register_elsewhere(t_symbol* name_space, t_symbol* name, t_object* x)
{
    auto renamed = leave_old_name(x);
    t_object* holder;
    bool is_shared;
    {
        Lock lock(registry_lock);
        holder = retain_registered(name_space, name);
        if (!holder && renamed == Renamed::FREE)
            return enter_registration(x, name_space, name) ? x : nullptr;
        is_shared = holder && object_classname(holder) == object_classname(x);
        if (is_shared)
            ++registration_of(holder)->count;
    }
    void* registered = is_shared ? holder : nullptr;
    if (!holder)
        registered = register_copy(name_space, name, x);
    else if (!is_shared)
        object_release(holder);
    if (renamed != Renamed::HELD_AND_GIVEN_UP)
        object_free(x);
    return registered;
}

void* object_register(t_symbol* name_space, t_symbol* name, void* word) noexcept
{
    if (!is_object(word))
        return nullptr;
    auto* x = static_cast<t_object*>(word);
    if (name == sym::empty) {
        object_unregister(x);
        return x;
    }
    if (!make_extra(x)) {
        cpost("trying to register object, but no obex pointer\n");
        return nullptr;
    }
    name_space = name_space ? name_space : sym::nobox;
    name = name ? name : symbol_unique();
    if (is_debugging)
        post("registering: %s in %p", name->name, static_cast<void*>(name_space));
    t_symbol* present_space = name_space;
    {
        Lock lock(registry_lock);
        auto* present = registration_of(x);
        if (present)
            present_space = present->name_space;
        if (present && present_space == name_space && present->name == name) {
            if (object_retain(x) != 0)
                return nullptr;
            ++present->count;
            return x;
        }
    }
    if (present_space != name_space) {
        error("object_register: object already registered in %s, cannot reregister in %s", present_space->name, name_space->name);
        return nullptr;
    }
    auto* registered = register_elsewhere(name_space, name, x);
    if (registered == x)
        attach_subscribers(x, name_space, name);
    return registered;
}

void* object_findregistered(t_symbol* name_space, t_symbol* name) noexcept
{
    Lock lock(registry_lock);
    auto* registration = find(name_space, name);
    return registration ? registration->object : nullptr;
}

t_object* retain_registered(t_symbol* name_space, t_symbol* name)
{
    Lock lock(registry_lock);
    auto* registration = find(name_space, name);
    return registration && object_retain(registration->object) == 0 ? registration->object : nullptr;
}

// Boxes are many, and few of them are ever asked for: each gets its name when that happens.
int32_t object_findregisteredbyptr(t_symbol** name_space, t_symbol** name, void* x) noexcept
{
    if ((extra_flags(x) & (Extra::ATTACHED_TO_ITSELF | Extra::REGISTERED | Extra::DYING)) == Extra::ATTACHED_TO_ITSELF)
        object_register(sym::box, nullptr, x);
    Lock lock(registry_lock);
    auto* registration = registration_of(x);
    if (name_space)
        *name_space = registration ? registration->name_space : nullptr;
    if (name)
        *name = registration ? registration->name : nullptr;
    return name && registration ? 0 : -1;
}

int32_t object_register_getnames(t_symbol* name_space, int32_t* count, t_symbol*** names) noexcept
{
    return name_space == sym::empty ? -1 : hashtab_getkeys(names_in(name_space, false), count, names);
}

t_hashtab* reg_object_namespace_lookup(t_symbol* name_space) noexcept { return names_in(name_space, false); }

// ---- attaching ----------------------------------------------------------------------------------------------------------

static void add_client(Registration* registration, t_object* client)
{
    auto* x = registration->object;
    if (has_client(registration, client)) {
        if (is_debugging)
            post("object_attach: object %p is already attached to object %p", static_cast<void*>(client), static_cast<void*>(x));
        return;
    }
    auto* extra = make_extra(client);
    if (!extra)      // without extra data the client could never be detached
        return;
    extra->attached_to.push_back(x);
    registration->clients.push_back(client);
    set_extra_flags(x, Extra::HAS_CLIENTS);
}

static bool remove_client(Registration* registration, t_object* client)
{
    if (std::erase(registration->clients, client) == 0)
        return false;
    if (registration->clients.empty())
        clear_extra_flags(registration->object, Extra::HAS_CLIENTS);
    if (auto* extra = extra_of(client))
        std::erase(extra->attached_to, registration->object);
    return true;
}

void* object_attach(t_symbol* name_space, t_symbol* name, void* client) noexcept
{
    if (!is_object(client) || !name || name == sym::empty)
        return nullptr;
    Lock lock(registry_lock);
    auto* registration = find(name_space, name);
    if (!registration)
        return nullptr;
    if (registration->object == client)
        set_extra_flags(client, Extra::ATTACHED_TO_ITSELF);
    else
        add_client(registration, static_cast<t_object*>(client));
    return registration->object;
}

int32_t object_detach(t_symbol* name_space, t_symbol* name, void* client) noexcept
{
    if (!client || !name || name == sym::empty)
        return -1;
    Lock lock(registry_lock);
    auto* registration = find(name_space, name);
    if (!registration)
        return -1;
    if (registration->object == client) {
        clear_extra_flags(client, Extra::ATTACHED_TO_ITSELF);
        return 0;
    }
    if (registration->clients.empty())
        return -1;
    if (!remove_client(registration, static_cast<t_object*>(client)) && is_debugging)
        post("object_detach: object %p wasn't attached to object %p", client, static_cast<void*>(registration->object));
    return 0;
}

int32_t object_attach_byptr(void* client, void* x) noexcept
{
    t_symbol *name_space = nullptr, *name = nullptr;
    if (object_findregisteredbyptr(&name_space, &name, x) != 0) {
        error("object_attach_byptr: %s is not registered. trying to attach %s", object_classname(x)->name,
            object_classname(client)->name);
        return -1;
    }
    object_attach(name_space, name, client);
    return 0;
}

int32_t object_attach_byptr_register(void* client, void* x, t_symbol* name_space) noexcept
{
    if (!registration_of(x))
        object_register(name_space, nullptr, x);
    return object_attach_byptr(client, x);
}

int32_t object_detach_byptr(void* client, void* x) noexcept
{
    t_symbol *name_space = nullptr, *name = nullptr;
    if (object_findregisteredbyptr(&name_space, &name, x) != 0)
        return -1;
    object_detach(name_space, name, client);
    return 0;
}

void detach_from_all(t_object* x, Extra* extra)
{
    Lock lock(registry_lock);
    if (is_debugging && !extra->attached_to.empty())
        post("warning: object %p was freed but was still attached to %d registered object(s)", static_cast<void*>(x),
            int(extra->attached_to.size()));
    for (auto* attached : std::exchange(extra->attached_to, {}))
        if (auto* registration = registration_of(attached))
            remove_client(registration, x);
    if (!(extra->flags & Extra::SUBSCRIBES))
        return;
    for (auto* name : subscribed_names[x])
        if (auto entry = subscriptions.find(name); entry != subscriptions.end()) {
            std::erase_if(entry->second, [&](auto& subscription) { return subscription.client == x; });
            if (entry->second.empty())
                subscriptions.erase(entry);
        }
    subscribed_names.erase(x);
}

// ---- subscribing: attached as soon as somebody has the name -------------------------------------------------------------

void* object_subscribe(t_symbol* name_space, t_symbol* name, t_symbol* class_name, void* word) noexcept
{
    if (!is_object(word) || !name)
        return nullptr;
    auto* client = static_cast<t_object*>(word);
    name_space = name_space ? name_space : sym::nobox;
    {
        Lock lock(registry_lock);
        auto& entries = subscriptions[name];
        if (std::any_of(
                entries.begin(), entries.end(), [&](auto& s) { return s.client == client && s.name_space == name_space; }))
            return nullptr;
        entries.push_back({ name_space, name, class_name, client });
        subscribed_names[client].push_back(name);
        set_extra_flags(client, Extra::SUBSCRIBES);
    }
    auto* x = static_cast<t_object*>(object_attach(name_space, name, client));
    if (x)
        notify_client(client, name, sym::subscribe_attach, x, x);
    return x;
}

int32_t object_unsubscribe(t_symbol* name_space, t_symbol* name, t_symbol*, void* client) noexcept
{
    name_space = name_space ? name_space : sym::nobox;
    {
        Lock lock(registry_lock);
        auto entry = subscriptions.find(name);
        if (!client || entry == subscriptions.end())
            return -1;
        if (std::erase_if(entry->second, [&](auto& s) { return s.client == client && s.name_space == name_space; }) == 0)
            return -1;
        if (entry->second.empty())
            subscriptions.erase(entry);
        auto& names = subscribed_names[static_cast<t_object*>(client)];
        if (auto one = std::find(names.begin(), names.end(), name); one != names.end())
            names.erase(one);      // it may have the same name in another namespace
    }
    object_detach(name_space, name, client);
    return 0;
}

bool make_registry()
{
    namespaces = hashtab_new(0);
    return namespaces;
}

void set_up_registration()
{
    kiv::Class<Registration>("reg_object", sym::nobox).attribute<&Registration::count>("refcount", ATTR_FLAG_USER_NOSET);
}
