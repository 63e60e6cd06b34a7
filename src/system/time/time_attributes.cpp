// The attributes through which users see an object's time values. The value itself is one; its companions ("defer",
// "transport" …) know it by their own attribute "timeobj".
#include <kiv/convenience.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "system/time/time_value.h"
#include "system/time/transport.h"

namespace {

int32_t get_value(t_object* owner, t_attribute* a, int32_t* argc, t_atom** argv)
{
    auto* time = time_getnamed(owner, a->name);
    if (!time)
        return atoms_copyout(argc, argv, 0, nullptr);
    itm_format(time_getitm(time), time->milliseconds, time->ticks, time->flags, time->unit, argc, argv);
    return 0;
}

void set_value(t_object* owner, t_attribute* a, kiv::Atoms value)
{
    if (auto* time = time_getnamed(owner, a->name))
        time->set(int32_t(value.size()), value.data());
}

// ---- its companions: empty or 0 while the owner has no such time -----------------------------------------------------------

t_time* time_of(t_object* owner, t_attribute* companion)
{
    return time_getnamed(owner, object_attr_getsym(companion, sym::timeobj));
}

double lookahead(t_object* owner, t_attribute* a)
{
    auto* time = time_of(owner, a);
    return time ? -time->lookahead : 0;
}
void set_lookahead(t_object* owner, t_attribute* a, kiv::Atoms value)
{
    if (auto* time = time_of(owner, a))
        time->lookahead = value.empty() ? 0 : -atom_getfloat(&value[0]);
}

int32_t defers(t_object* owner, t_attribute* a)
{
    auto* time = time_of(owner, a);
    return time ? time->defer : 0;
}
void set_defers(t_object* owner, t_attribute* a, kiv::Atoms value)
{
    if (auto* time = time_of(owner, a))
        time->defer = is_on(value);
}

// The transport is the owner's, who may have it before his times.
t_symbol* transport_name(t_object* owner, t_attribute*)
{
    auto* all = time_interface(owner);
    if (!all)
        return sym::empty;
    auto* name = all->transport->name;
    return name == sym::master_clock ? sym::default_mark : name;
}
void set_transport(t_object* owner, t_attribute*, kiv::Atoms name) { change_transport(owner, symbol_at(name, 0)); }

t_symbol* event_list(t_object* owner, t_attribute* a)
{
    auto* time = time_of(owner, a);
    return time ? time->event_list : sym::empty;
}
void set_event_list(t_object* owner, t_attribute* a, kiv::Atoms name)
{
    if (auto* time = time_of(owner, a))
        time->event_list = symbol_at(name, 0);
}

// ---- declaring them --------------------------------------------------------------------------------------------------------

void describe(t_class* c, const char* attribute, const char* property, const char* text)
{
    t_atom value = as_atom(gensym(text));
    class_attr_addattr_atoms(c, gensym(attribute), property, sym::symbol, 0, 1, &value);
}

template<auto Get, auto Set> void add_companion(t_class* c, const char* time, const char* name, const kiv::About& about)
{
    kiv::Members<t_object>(c).attribute<Get, Set>(name).about(about);
    describe(c, name, "timeobj", time);
}

const char* units(int32_t flags)
{
    if (flags & TIMEVALUE_TICKSONLY)
        return "ticks bars.beats.units notevalues";
    return flags & TIMEVALUE_FIXEDONLY ? "ms hh:mm:ss hz samples" : "ms hh:mm:ss ticks bars.beats.units notevalues hz samples";
}

}

void class_time_addattr(t_class* c, const char* name, const char* label, int32_t flags) noexcept
{
    kiv::Members<t_object>(c).attribute<get_value, set_value>(name).about(
        { .label = label, .category = "Timing", .style = "time" });
    describe(c, name, "units", units(flags));
    if (flags & TIMEVALUE_LOOKAHEAD)
        add_companion<lookahead, set_lookahead>(c, name, "lookahead", { .label = "Lookahead", .marks = "invisible" });
    if (flags & TIMEVALUE_OWNTICK)
        add_companion<defers, set_defers>(c, name, "defer", { .label = "Defer", .category = "Timing", .style = "onoff" });
    if (flags & TIMEVALUE_TRANSPORT)
        add_companion<transport_name, set_transport>(c, name, "transport", { .label = "Transport", .category = "Timing" });
    if (flags & TIMEVALUE_EVENTLIST)
        add_companion<event_list, set_event_list>(c, name, "eventlist", { .label = "Event List", .category = "Timing" });
}
