// The attributes through which users see an object's time values. The value itself is one; its companions ("defer",
// "transport" …) know it by their own attribute "timeobj".
#include <kiv/convenience.h>
#include <kiv/translation.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "system/time/time_value.h"
#include "system/time/transport.h"

namespace {

using Getter = t_atom (*)(const t_time& time);
using Setter = void (*)(t_time& time, int32_t argc, const t_atom* argv);

int32_t get_value(void* owner, t_attribute* a, int32_t* argc, t_atom** argv)
{
    auto* time = time_getnamed(owner, a->name);
    if (!time)
        return atoms_copyout(argc, argv, 0, nullptr);
    itm_format(time_getitm(time), time->milliseconds, time->ticks, time->flags, time->unit, argc, argv);
    return 0;
}

int32_t set_value(void* owner, t_attribute* a, int32_t argc, t_atom* argv)
{
    if (auto* time = time_getnamed(owner, a->name))
        time->set(argc, argv);
    return 0;
}

t_time* time_of(void* owner, t_attribute* companion) { return time_getnamed(owner, object_attr_getsym(companion, sym::timeobj)); }

template<Getter Get> int32_t get(void* owner, t_attribute* a, int32_t* argc, t_atom** argv)
{
    auto* time = time_of(owner, a);
    t_atom value = time ? Get(*time) : a->type == sym::symbol ? as_atom(sym::empty) : as_atom(0);
    return atoms_copyout(argc, argv, 1, &value);
}

template<Setter Set> int32_t set(void* owner, t_attribute* a, int32_t argc, t_atom* argv)
{
    if (auto* time = time_of(owner, a))
        Set(*time, argc, argv);
    return 0;
}

t_symbol* symbol_in(int32_t argc, const t_atom* argv) { return argc > 0 ? atom_getsym(argv) : sym::empty; }

t_atom transport_name(const t_time& time)
{
    auto* transport = time_interface(time.owner)->transport;
    return as_atom(transport->name == sym::master_clock ? sym::default_mark : transport->name);
}

struct Companion {
    int32_t flag;
    const char* name;
    const char* label;
    t_symbol* const& type;
    AttributeGetter get;
    AttributeSetter set;
};

const Companion companions[] = {
    { TIMEVALUE_LOOKAHEAD, "lookahead", "Lookahead", sym::float64, get<[](const t_time& x) { return as_atom(-x.lookahead); }>,
        set<[](t_time& x, int32_t argc, const t_atom* argv) { x.lookahead = argc ? -atom_getfloat(argv) : 0; }> },
    { TIMEVALUE_OWNTICK, "defer", "Defer", sym::long_, get<[](const t_time& x) { return as_atom(int32_t(x.defer)); }>,
        set<[](t_time& x, int32_t argc, const t_atom* argv) { x.defer = argc && atom_getlong(argv) != 0; }> },
    { TIMEVALUE_TRANSPORT, "transport", "Transport", sym::symbol, get<transport_name>,
        set<[](t_time& x, int32_t argc, const t_atom* argv) { change_transport(x.owner, symbol_in(argc, argv)); }> },
    { TIMEVALUE_EVENTLIST, "eventlist", "Event List", sym::symbol, get<[](const t_time& x) { return as_atom(x.event_list); }>,
        set<[](t_time& x, int32_t argc, const t_atom* argv) { x.event_list = symbol_in(argc, argv); }> },
};

void describe(t_class* c, const char* attribute, const char* name, auto value)
{
    t_atom atom = as_atom(value);
    class_attr_addattr_atoms(c, gensym(attribute), name, atom.type == ATOM_SYMBOL ? sym::symbol : sym::long_, 0, 1, &atom);
}

void add(t_class* c, const char* name, t_symbol* type, const char* label, AttributeGetter get, AttributeSetter set)
{
    class_addattr(c, attribute_new(name, type, 0, reinterpret_cast<t_method>(get), reinterpret_cast<t_method>(set)));
    if (label)
        describe(c, name, "label", gensym_tr(label));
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
    auto* timing = gensym_tr("Timing");
    add(c, name, sym::atom, label, get_value, set_value);
    describe(c, name, "style", sym::time);
    describe(c, name, "units", gensym(units(flags)));
    describe(c, name, "category", timing);
    for (auto& each : companions) {
        if (!(flags & each.flag))
            continue;
        add(c, each.name, each.type, each.label, each.get, each.set);
        describe(c, each.name, "timeobj", gensym(name));
        if (each.flag == TIMEVALUE_LOOKAHEAD)
            describe(c, each.name, "invisible", 1);
        else
            describe(c, each.name, "category", timing);
        if (each.flag == TIMEVALUE_OWNTICK)
            describe(c, each.name, "style", sym::onoff);
    }
}
