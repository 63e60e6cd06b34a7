// grab: sends a message to another object and catches the answer. While the other answers, its outlets send to the objects
// that are connected to this box's outlets.
#include <kiv/contents.h>
#include <kiv/scheduler.h>

#include "core/atoms/known_symbols.h"
#include "core/messages/audience.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "system/names/relay.h"

namespace {

class Grab : public kiv::Object {
public:
    static Grab* create(kiv::Optional<int32_t> count, kiv::Optional<t_symbol*> name)
    {
        return kiv::make<Grab>(count.value, name.value);
    }
    Grab(int32_t count, t_symbol* name)
        : m_name(name)
        , m_others(name == sym::empty ? outlet_new(this, nullptr) : nullptr)
        , m_scheduler(scheduler_fromobject(this))
    {
        for (int32_t i = std::clamp(count, 1, 1000); i > 0; --i)
            outlet_new(this, nullptr);
        m_first_out = outlets;
    }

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
    void send(t_symbol* selector, kiv::Atoms atoms)
    {
        int32_t argc = int32_t(atoms.size());
        if (m_others) {
            outlet_grabsend(m_others, m_first_out, selector, argc, atoms.data());
            return;
        }
        auto* target = name()->thing;
        if (!is_object(target) || !is_reached(target))
            return;
        if (auto* listeners = listeners_of(target))
            outlet_grabchain(listeners, m_first_out, selector, argc, atoms.data());
        else
            object_mess_withoutlets(target, m_first_out, nullptr, selector, argc, atoms.data());
    }
    void set(t_symbol* name) { m_name = name; }
    t_symbol* name() { return m_name; }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        write_assistance(text,
            kind == ASSIST_INLET                                  ? "Message to Send to Object"
                : m_others && outlet_nth(this, index) == m_others ? "Connect to Object That Will Receive Message"
                                                                  : "Result of Remote Message");
    }

private:
    t_outlet* listeners_of(t_object* target) const
    {
        if (object_class(target) != kiv::class_of<t_through>)
            return nullptr;
        auto* relay = static_cast<t_through*>(target);
        auto* peer = through_findpeer(relay, m_scheduler);
        return (peer ? peer : relay)->outlet;
    }

    kiv::Whole<t_symbol*> m_name;
    t_outlet* m_others;      // the objects connected here are asked; null when a name says which
    t_outlet* m_first_out;
    t_scheduler* m_scheduler;
};

}

void grab_initclass()
{
    kiv::Class<Grab> c("grab");
    c.on<&Grab::bang>("bang")
        .on<&Grab::take_int>("int")
        .on<&Grab::take_float>("float")
        .on<&Grab::send>("list")
        .on<&Grab::send>("anything")
        .on<&Grab::set>("set")
        .raw<&Grab::assist>("assist");
    kiv::keep_contents<&Grab::name, &Grab::set>(c);
}
