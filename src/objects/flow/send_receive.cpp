// send, receive and value: cords without a line. Boxes of one name meet at its relay (system/names/relay.h), which lives as long as
// any of them.
#include <kiv/binbuf.h>
#include <kiv/contents.h>
#include <kiv/convenience.h>
#include <kiv/namesakes.h>
#include <kiv/post.h>
#include <kiv/scheduler.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/messages/to_inlet.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "system/events/later.h"
#include "system/names/relay.h"

namespace {

// ---- send ---------------------------------------------------------------------------------------------------------------------

// The plug-in host's device that holds the patcher, if any. It is notified of every message.
t_object* device_of(t_object* x)
{
    t_object* device = nullptr;
    object_obex_lookup(patcher_around(x), sym::plugdevice, &device);
    return device;
}

class Send : public kiv::Object {
public:
    static Send* create(t_symbol* name)
    {
        auto* relay = through_new(name);
        return relay ? kiv::make<Send>(relay) : nullptr;
    }
    explicit Send(t_through* relay)
        : m_relay(relay)
        , m_scheduler(scheduler_fromobject(this))
        , m_device(device_of(this))
    {
    }
    void closed() { through_release(m_relay); }

    void bang() { send(sym::bang, {}); }
    void take_int(int32_t value)
    {
        t_atom atom = as_atom(value);
        send(sym::int_, { &atom, 1 });
    }
    void take_float(double value)
    {
        t_atom atom = as_atom(value);
        send(sym::float_, { &atom, 1 });
    }
    void send(t_symbol* selector, kiv::Atoms atoms) { deliver(selector, atoms, false); }

    // What the receivers store is stored as this box's, and comes back through it.
    void store_preset()
    {
        auto* preset = reinterpret_cast<t_binbuf*>(sym::_preset->thing);
        if (!preset)
            return;
        auto* received = binbuf_new();
        sym::_preset->thing = reinterpret_cast<t_object*>(received);
        deliver(sym::preset, {}, true);
        sym::_preset->thing = reinterpret_cast<t_object*>(preset);

        std::vector<t_atom> message;
        int32_t type = 0, value = 0;
        for (t_atom atom; binbuf_getatom(received, &type, &value, &atom) == 0;) {
            if (atom.type != ATOM_SEMICOLON) {
                message.push_back(atom);
                continue;
            }
            if (message.size() >= 2) {
                message[0] = as_atom(static_cast<t_object*>(this));
                message[1] = as_atom(sym::send);
                binbuf_insert(preset, nullptr, int32_t(message.size()), message.data());
            }
            message.clear();
        }
        object_free(received);
    }

    void assist(void*, int32_t kind, int32_t, char* text)
    {
        if (kind == ASSIST_INLET)
            write_assistance(text, "Message to Send to receive %s", m_relay->name->name);
        else
            *text = 0;
    }

private:
    void deliver(t_symbol* selector, kiv::Atoms atoms, bool is_only_for_now)
    {
        through_sendit(m_relay, { selector, int32_t(atoms.size()), atoms.data(), is_only_for_now }, m_scheduler,
            is_object(m_device) ? m_device : nullptr);
    }

    t_through* m_relay;
    t_scheduler* m_scheduler;
    t_object* m_device;
};

// ---- receive ------------------------------------------------------------------------------------------------------------------

// Messages leave through the outlet without passing through the box: the outlet itself is the listener.
class Receive : public kiv::Object {
public:
    static Receive* create(kiv::Optional<t_symbol*> name);
    explicit Receive(t_through* relay)
        : m_relay(relay)
        , m_out(outlet_new(this, nullptr))
    {
        if (!relay)
            return;
        m_scheduler = scheduler_fromobject(this);
        through_add(m_scheduler, relay, m_out);
    }
    void closed() { leave(); }

    void set(kiv::Optional<t_symbol*> name)
    {
        if (on_main_thread())
            listen_to(name);
        else
            later<&Receive::listen_to>(this, name.value);
    }

    void assist(void*, int32_t kind, int32_t, char* text)
    {
        auto* name = m_relay ? m_relay->name->name : nullptr;
        if (kind == ASSIST_INLET)
            write_assistance(text, "set Changes Receive Source (currently %s)", name ? name : "not assigned");
        else if (name)
            write_assistance(text, "Message Received from send %s", name);
        else
            *text = 0;
    }

    t_symbol* name() { return m_relay ? m_relay->name : sym::empty; }
    void listen_to(t_symbol* name)
    {
        if (m_relay && m_relay->name == name)
            return;
        auto* relay = name == sym::empty ? nullptr : through_new(name);
        if (!relay && name != sym::empty)
            return;
        leave();
        m_relay = relay;
        if (relay)
            through_add(m_scheduler, relay, m_out);
    }

private:
    void leave()
    {
        auto* relay = std::exchange(m_relay, nullptr);
        if (!relay)
            return;
        through_remove(m_scheduler, relay, m_out);
        through_release(relay);
    }

    t_through* m_relay;
    t_scheduler* m_scheduler;      // null when it began without a name: then it hears everything at once
    t_outlet* m_out;
};

// A receive without an argument. Only this kind has an inlet, for "set".
struct UnnamedReceive : Receive {
    UnnamedReceive()
        : Receive(nullptr)
    {
    }
};

Receive* Receive::create(kiv::Optional<t_symbol*> name)
{
    if (name == sym::empty)
        return kiv::make<UnnamedReceive>();
    auto* relay = through_new(name);
    return relay ? kiv::make<Receive>(relay) : nullptr;
}

// ---- value --------------------------------------------------------------------------------------------------------------------

CriticalRegion& value_region = *new CriticalRegion;      // for the atoms that relays keep; a leaf

class Value : public kiv::Object {
public:
    static inline kiv::Namesakes<Value> s_all;

    static Value* create(kiv::Atoms arguments)
    {
        if (arguments.empty() || arguments[0].type != ATOM_SYMBOL) {
            object_error(sym::hash_B->thing, "value: new: missing or bad arguments");
            return nullptr;
        }
        auto* relay = through_new(symbol_from(arguments[0]));
        return relay ? kiv::make<Value>(relay, arguments.subspan(1)) : nullptr;
    }
    Value(t_through* relay, kiv::Atoms atoms)
        : m_relay(relay)
        , m_out(outlet_new(this, nullptr))
    {
        bool is_alone = !s_all.newest(relay->name);
        s_all.add(this, relay->name);
        if (atoms.empty() || (box_is_copy() && !is_alone) || box_comes_back())
            return;
        s_all.will_replace(this, std::vector(atoms.begin(), atoms.end()));
        store(atoms);
    }
    void closed()
    {
        s_all.remove(this);
        through_release(m_relay);
    }

    void bang()
    {
        auto value = this->value();
        outlet_atoms(m_out, int32_t(value.size()), value.data());
    }
    std::vector<t_atom> value()
    {
        Locked lock(value_region);
        return { m_relay->atoms, m_relay->atoms + m_relay->atomcount };
    }
    void set_value(const std::vector<t_atom>& atoms) { store(atoms); }
    std::vector<t_atom> taken_back(const std::vector<t_atom>& brought, const std::vector<t_atom>& former)
    {
        auto present = value();
        return std::ranges::equal(present, brought, [](auto& a, auto& b) { return say_the_same(a, b); }) ? former : present;
    }
    bool holds(const std::vector<t_atom>& atoms) { return taken_back(atoms, {}).empty(); }
    void take_int(int32_t value) { store(atoms_of(value)); }
    void take_float(double value) { store(atoms_of(value)); }
    void take_symbol(t_symbol* value) { store(atoms_of(sym::symbol, value)); }
    void take_list(t_symbol*, kiv::Atoms atoms) { store(atoms); }
    void anything(t_symbol* selector, kiv::Atoms atoms)
    {
        AtomList value(1, &selector);
        value.append(int32_t(atoms.size()), atoms.data());
        store(value);
    }
    void assist(void*, int32_t kind, int32_t, char* text)
    {
        if (kind == ASSIST_INLET)
            write_assistance(text, "int or float Sets Value, bang Causes Output");
        else
            write_assistance(text, "Value Shared by All value %s Objects", m_relay->name->name);
    }

private:
    void store(std::span<const t_atom> atoms)
    {
        Locked lock(value_region);
        if (m_relay->atomcount != int32_t(atoms.size()))
            through_setatomcount(m_relay, int32_t(atoms.size()));
        std::copy_n(atoms.begin(), m_relay->atomcount, m_relay->atoms);
    }

    t_through* m_relay;
    t_outlet* m_out;
};

// This edition takes the double click that is labelled "Show Others" and does nothing with it.
void ignore_double_click(t_object*) { }
void label_double_click(t_class* c)
{
    object_addattr_parse(class_getmethod_object(c, sym::dblclick), "label", sym::symbol, 0, "\"Show Others\"");
}

t_word accept_every_cord(t_object*, t_symbol*) { return 0; }

template<class T> t_class* add_receive_class()
{
    kiv::Class<T> c("receive");
    c.template on<&T::set>("set").template raw<ignore_double_click>("dblclick").template raw<&T::assist>("assist");
    kiv::keep_contents<&T::name, &T::listen_to>(c);
    label_double_click(c.get());
    return c.get();
}

}

void sendreceive_initclass()
{
    auto* c = kiv::Class<Send>("send")
                  .on<&Send::bang>("bang")
                  .on<&Send::take_int>("int")
                  .on<&Send::take_float>("float")
                  .on<&Send::send>("list")
                  .on<&Send::send>("anything")
                  .on<&Send::store_preset>("preset")
                  .raw<ignore_double_click>("dblclick")
                  .raw<&Send::assist>("assist")
                  .on<accept_every_cord>(to_inlet::checkin)
                  .get();
    label_double_click(c);

    real(add_receive_class<Receive>())->has_no_first_inlet = true;
    add_receive_class<UnnamedReceive>();      // goes by the same name

    kiv::Class<Value> value("value");
    value.on<&Value::bang>("bang")
        .on<&Value::take_int>("int")
        .on<&Value::take_float>("float")
        .on<&Value::take_symbol>("symbol")
        .on<&Value::take_list>("list")
        .on<&Value::anything>("anything")
        .raw<ignore_double_click>("dblclick")
        .raw<&Value::assist>("assist");
    kiv::keep_shared_contents<Value::s_all, &Value::value, &Value::set_value>(value);
}
