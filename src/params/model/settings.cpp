// The attributes of a parameter object, with the limits and the consequences of each setting. A number that is not finite
// changes no setting.
#include <kiv/atomtext.h>
#include <kiv/convenience.h>
#include <kiv/post.h>

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "core/atoms/atomarray.h"
#include "core/text/atom_text.h"
#include "params/hub/hub.h"
#include "params/model/box_attributes.h"
#include "params/model/values.h"
#include "system/events/event_context.h"

namespace {

using P = t_param_object;
using Setter = void (*)(P* p, kiv::Atoms atoms);      // with at least one atom

constexpr double widest_int_range = 255;

template<auto Field> auto get_setting(P* p) { return (p->*Field).load(); }

template<auto Field> void set_setting(P* p, kiv::Atoms atoms)
{
    auto value = atom_as<decltype((p->*Field).load())>(atoms[0]);
    if constexpr (std::is_floating_point_v<decltype(value)>) {
        if (!std::isfinite(value))
            return;
    }
    p->*Field = value;
}

t_symbol* joined(kiv::Atoms atoms)
{
    bool is_one_word = atoms.size() == 1 && (atoms[0].type == ATOM_SYMBOL || atomisstring(&atoms[0]));
    return is_one_word ? atom_getsym(&atoms[0]) : gensym(atoms_text(atoms, ATOM_TEXT_PLAIN).c_str());
}

// The first two atoms in ascending order, when both are finite numbers.
std::optional<std::pair<double, double>> limits_in(kiv::Atoms atoms)
{
    auto is_number = [](auto& a) { return a.type == ATOM_LONG || (a.type == ATOM_FLOAT && std::isfinite(a.f)); };
    if (atoms.size() < 2 || !is_number(atoms[0]) || !is_number(atoms[1]))
        return std::nullopt;
    double a = atom_getfloat(&atoms[0]), b = atom_getfloat(&atoms[1]);
    return std::pair(std::min(a, b), std::max(a, b));
}

// ---- names ----------------------------------------------------------------------------------------------------------

void set_order(P* p, kiv::Atoms atoms)
{
    if (atoms[0].type == ATOM_LONG)
        p->order = atoms[0].l;
}

void set_longname(P* p, kiv::Atoms atoms)
{
    auto* name = joined(atoms);
    if (name == sym::empty)
        return;
    p->longname = name;
    if (auto* box = p->linknames ? p->box() : nullptr) {
        p->setting_varname = true;
        jbox_set_varname(box, name);
        p->setting_varname = false;
    }
    p->initialized = false;
    queue_parameter_load(p);
}

void set_shortname(P* p, kiv::Atoms atoms)
{
    if (auto* name = joined(atoms); name != sym::empty)
        p->shortname = name;
}

t_symbol* get_scriptname(P* p) { return p->box() ? p->box()->varname : sym::empty; }

// ---- type and range -------------------------------------------------------------------------------------------------

void set_invisible(P* p, kiv::Atoms atoms)
{
    int32_t least = p->is_numeric() ? VISIBILITY_AUTOMATED : VISIBILITY_STORED_ONLY;
    p->invisible = uint8_t(std::clamp<int32_t>(atom_getlong(&atoms[0]), least, VISIBILITY_HIDDEN));
    refresh_box_attributes(p);
}

uint8_t get_invisible(P* p)
{
    return std::max<uint8_t>(p->invisible, p->is_numeric() ? VISIBILITY_AUTOMATED : VISIBILITY_STORED_ONLY);
}

// Makes the declared range the one in force. The box keeps its value if that lies in the new range, so with an exponent the linear
// value moves.
void adopt_range(P* p, const ParameterRange& former)
{
    auto range = p->range();
    auto moved = [&](double linear) { return range.linear(former.curved(linear)); };
    {
        std::lock_guard hold(p->lock);
        p->automation.value = moved(p->automation.value);
    }
    object_attr_setfloat(p, sym::parameter_lmin, float(range.low));
    object_attr_setfloat(p, sym::parameter_lmax, float(range.high));
    if (!p->initialized)
        return;
    double held = former.curved(p->lval), linear = moved(p->lval);
    if (range.clip(held) != held || range.constrain(linear) != linear) {
        apply_value(p, linear);
    } else if (p->lval.exchange(linear) != linear) {
        object_attr_touch(p, sym::parameter_lval);
        if (auto* hub = p->hub.load())
            report_to_host(hub, p);
    }
}

void set_type(P* p, kiv::Atoms atoms)
{
    auto former = p->range();
    p->type = std::clamp<int32_t>(atom_getlong(&atoms[0]), PARAMETER_FLOAT, PARAMETER_FILE);
    object_attr_setlong(p, sym::parameter_invisible, p->invisible);
    if (p->is_numeric()) {
        adopt_range(p, former);
        apply_value(p, p->lval);
    }
}

void set_type_enable(P* p, kiv::Atoms atoms)
{
    p->type_enable = atoms.empty() ? 0 : std::min<uint8_t>(atom_as<uint8_t>(atoms[0]), 2);
    refresh_box_attributes(p);
}

void change_limits(P* p, double low, double high)
{
    if (!std::isfinite(low) || !std::isfinite(high))
        return;
    auto former = p->range();
    p->mmin = low;
    p->mmax = high;
    if (p->is_numeric())
        adopt_range(p, former);
}

void set_mmin(P* p, kiv::Atoms atoms)
{
    double low = atom_getfloat(&atoms[0]);
    change_limits(p, p->type == PARAMETER_INT ? std::max(low, p->mmax - widest_int_range) : low, p->mmax);
}

void set_mmax(P* p, kiv::Atoms atoms)
{
    double high = atom_getfloat(&atoms[0]);
    change_limits(p, p->mmin, p->type == PARAMETER_INT ? std::min(high, p->mmin + widest_int_range) : high);
}

t_atom get_mmin(P* p) { return p->type == PARAMETER_ENUM ? as_atom(0) : as_atom(p->mmin.load()); }
t_atom get_mmax(P* p) { return p->type == PARAMETER_ENUM ? as_atom(p->enum_count - 1) : as_atom(p->mmax.load()); }

std::vector<t_symbol*> get_enum(P* p) { return p->read(&P::enum_values); }

void set_enum(P* p, kiv::Atoms atoms)
{
    std::vector<t_symbol*> items;
    for (auto& atom : atoms)
        items.push_back(joined({ &atom, 1 }));
    p->write(&P::enum_values, std::move(items));
    p->enum_count = int32_t(atoms.size());
    object_attr_setlong(p, sym::parameter_type, p->type);
}

std::vector<t_atom> get_range(P* p)
{
    std::vector<t_atom> atoms;
    if (p->type == PARAMETER_ENUM)
        std::ranges::transform(get_enum(p), std::back_inserter(atoms), as_atom<t_symbol*>);
    else if (p->is_numeric())
        for (t_atom limit : atoms_of(p->mmin.load(), p->mmax.load()))
            atoms.push_back(p->type == PARAMETER_INT ? as_atom(atom_getlong(&limit)) : limit);
    return atoms;
}

void set_range(P* p, kiv::Atoms atoms)
{
    auto limits = limits_in(atoms);
    if (p->type == PARAMETER_ENUM && atoms.size() >= 2)
        object_attr_setvalueof(p, sym::parameter_enum, int32_t(atoms.size()), atoms.data());
    else if (p->type == PARAMETER_INT && limits)
        set_parameter_range(p, std::trunc(limits->first), std::trunc(limits->second));
    else if (p->type == PARAMETER_FLOAT && limits)
        set_parameter_range(p, limits->first, limits->second);
}

void set_exponent(P* p, kiv::Atoms atoms)
{
    auto former = p->range();
    set_setting<&P::exponent>(p, atoms);
    if (p->is_numeric())
        adopt_range(p, former);
}

void set_steps(P* p, kiv::Atoms atoms)
{
    p->steps = std::max(atom_getlong(&atoms[0]), 0);
    apply_value(p, p->lval);
}

void set_unitstyle(P* p, kiv::Atoms atoms)
{
    p->unitstyle = std::clamp<int32_t>(atom_getlong(&atoms[0]), UNIT_INTEGER, UNIT_NATIVE);
    refresh_box_attributes(p);
}

void set_units(P* p, kiv::Atoms atoms) { p->units = joined(atoms); }

// ---- values ---------------------------------------------------------------------------------------------------------

std::vector<t_atom> get_mval(P* p)
{
    ReceivedAtoms value([&](int32_t* argc, t_atom** argv) { object_attr_getvalueof(p->owner, sym::valueof, argc, argv); });
    return { value.argv, value.argv + value.argc };
}

void set_mval(P* p, kiv::Atoms atoms) { object_attr_setvalueof(p->owner, sym::valueof, int32_t(atoms.size()), atoms.data()); }

void set_lval(P* p, kiv::Atoms atoms)
{
    if (p->initialized)
        write_to_box(p, atom_getfloat(&atoms[0]));
}

void set_initial_enable(P* p, kiv::Atoms atoms)
{
    p->initial_enable = atom_getlong(&atoms[0]) != 0;
    if (p->initialized && p->initial_enable)
        object_parameter_current_to_initial(p->owner);
}

std::vector<t_atom> get_initial(P* p)
{
    auto value = p->read(&P::initial);
    return value ? std::vector(value->atoms().begin(), value->atoms().end()) : std::vector<t_atom>();
}

void set_initial(P* p, kiv::Atoms atoms)
{
    if (atomisatomarray(&atoms[0]))
        atoms = static_cast<t_atomarray*>(atoms[0].o)->atoms;
    else if (p->is_numeric())
        atoms = atoms.first(1);
    auto value = keep_value(atoms);
    if (!p->initialized && p->is_stored())
        p->write(&P::stored_value, value);
    p->write(&P::initial, value);
}

void set_initial_editable(P* p, kiv::Atoms atoms)
{
    p->initial_editable = atom_getlong(&atoms[0]) != 0;
    refresh_box_attributes(p);
}

template<auto Field> double get_ramp(P* p) { return p->read(Field).value; }

template<auto Field> void set_ramp(P* p, kiv::Atoms atoms)
{
    double value = atom_getfloat(&atoms[0]);
    std::lock_guard hold(p->lock);
    if (std::isfinite(value))
        (p->*Field).value = value;
}

// ---- modulation -----------------------------------------------------------------------------------------------------

void set_modmode(P* p, kiv::Atoms atoms)
{
    p->modmode = std::clamp<int32_t>(atom_getlong(&atoms[0]), MODULATION_NONE, MODULATION_ABSOLUTE);
    p->modmode = p->reported_modmode();
    p->write(&P::modulation, { .value = p->modmode == MODULATION_UNIPOLAR ? 1.0 : 0.0 });
    refresh_box_attributes(p);
}

std::array<t_atom, 2> get_modrange(P* p) { return atoms_of(p->modmin.load(), p->modmax.load()); }

void set_modrange(P* p, kiv::Atoms atoms)
{
    if (auto limits = limits_in(atoms)) {
        object_attr_setfloat(p, sym::parameter_modmin, float(limits->first));
        object_attr_setfloat(p, sym::parameter_modmax, float(limits->second));
    }
}

// ---- the host -------------------------------------------------------------------------------------------------------

int32_t get_learning_mode(P* p)
{
    t_jrgba color {};
    int32_t mode = 0;
    if (auto target = object_method_target(plug_device_of(p->owner), sym::getlearningcolor); target.function)
        kiv::call(target.function, target.object, &color, &mode);
    return mode;
}

bool set_mapping_index(P* p, kiv::Atoms atoms)
{
    if (atoms.empty() || atoms[0].type != ATOM_LONG)
        return false;
    int32_t index = atoms[0].l, is_taken = 0;
    if (auto* hub = p->hub.load(); hub && index != 0 && index != p->mapping_index)
        has_mapping(hub, index, &is_taken);
    if (is_taken)
        object_warn(p->owner, "Automapping index exists.");
    p->mapping_index = index;
    return true;
}

void set_fileref_path(P* p, kiv::Atoms atoms)
{
    if (atoms[0].type != ATOM_SYMBOL)
        return;
    p->fileref_path = atoms[0].s;
    auto words = atoms_of(p->longname.load(), atoms[0].s);
    if (auto* device = plug_device_of(p->owner))
        object_method_typed(device, sym::fileref_changed, 2, words.data(), nullptr);
}

// ---- the table ------------------------------------------------------------------------------------------------------

template<Setter Set, size_t LeastAtoms = 1> void set_with(P* p, kiv::Atoms atoms)
{
    EventContext context(EVENTCONTEXT_REMOTE, p, parameter_context(p));      // the box may free the parameter meanwhile
    if (atoms.size() >= LeastAtoms)
        Set(p, atoms);
}

}

template<auto Field, Setter Set = set_setting<Field>, size_t LeastAtoms = 1>
static void add_setting(kiv::Members<P>& c, const char* name, int32_t flags = 0)
{
    c.attribute<get_setting<Field>, set_with<Set, LeastAtoms>>(name, flags);
}

void set_parameter_range(t_param_object* p, double low, double high)
{
    change_limits(p, low, p->type == PARAMETER_INT ? std::min(high, low + widest_int_range) : high);
    object_attr_touch(p, sym::parameter_mmin);
    object_attr_touch(p, sym::parameter_mmax);
}

void add_parameter_settings(t_class* parameter_class)
{
    constexpr int32_t read_only = ATTR_FLAG_USER_NOSET | ATTR_FLAG_NOSET;
    kiv::Members<P> c(parameter_class);
    add_setting<&P::order, set_order>(c, "parameter_order");
    add_setting<&P::index>(c, "parameter_index", ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET);
    add_setting<&P::linknames>(c, "parameter_linknames");
    add_setting<&P::longname, set_longname>(c, "parameter_longname");
    c.attribute<get_scriptname, set_with<set_scripting_name, 0>>("parameter_scriptname");
    add_setting<&P::shortname, set_shortname>(c, "parameter_shortname");
    add_setting<&P::type, set_type>(c, "parameter_type");
    c.attribute<get_mmin, set_with<set_mmin>>("parameter_mmin", 0, sym::float64);
    c.attribute<get_mmax, set_with<set_mmax>>("parameter_mmax", 0, sym::float64);
    c.attribute<get_mval, set_with<set_mval>>("parameter_mval");
    c.attribute<get_enum, set_with<set_enum, 0>>("parameter_enum", 0, sym::atom);
    c.attribute<get_range, set_with<set_range>>("parameter_range");
    add_setting<&P::lmin>(c, "parameter_lmin");
    add_setting<&P::lmax>(c, "parameter_lmax");
    add_setting<&P::lval, set_lval>(c, "parameter_lval");
    c.attribute<&P::reported_modmode, set_with<set_modmode>>("parameter_modmode");
    add_setting<&P::modmin>(c, "parameter_modmin");
    add_setting<&P::modmax>(c, "parameter_modmax");
    c.attribute<get_modrange, set_with<set_modrange>>("parameter_modrange");
    add_setting<&P::initial_enable, set_initial_enable>(c, "parameter_initial_enable");
    c.attribute<get_initial, set_with<set_initial>>("parameter_initial");
    add_setting<&P::initial_editable, set_initial_editable>(c, "parameter_initial_editable");
    add_setting<&P::unitstyle, set_unitstyle>(c, "parameter_unitstyle");
    add_setting<&P::exponent, set_exponent>(c, "parameter_exponent");
    add_setting<&P::steps, set_steps>(c, "parameter_steps");
    add_setting<&P::speedlim>(c, "parameter_speedlim");
    add_setting<&P::defer>(c, "parameter_defer");
    add_setting<&P::units, set_units, 0>(c, "parameter_units");
    add_setting<&P::info>(c, "parameter_info");
    add_setting<&P::bogus>(c, "parameter_bogus");
    add_setting<&P::focus>(c, "parameter_focus");
    add_setting<&P::annotation_name>(c, "parameter_annotation_name");
    c.attribute<get_invisible, set_with<set_invisible>>("parameter_invisible");
    add_setting<&P::type_enable, set_type_enable, 0>(c, "parameter_type_enable");
    c.attribute<get_ramp<&P::automation>, set_with<set_ramp<&P::automation>>>("parameter_automation_value");
    c.attribute<get_ramp<&P::modulation>, set_with<set_ramp<&P::modulation>>>("parameter_modulation_value");
    add_setting<&P::automation_state>(c, "parameter_automation_state");
    add_setting<&P::dirty>(c, "parameter_dirty");
    add_setting<&P::assignment_text_midi>(c, "parameter_assignment_text_midi");
    add_setting<&P::assignment_text_key>(c, "parameter_assignment_text_key");
    add_setting<&P::assignment_text_macro>(c, "parameter_assignment_text_macro");
    c.attribute<get_learning_mode>("parameter_learning_mode");
    c.attribute<get_setting<&P::mapping_index>, set_mapping_index>("parameter_mapping_index");
    add_setting<&P::fileref_path, set_fileref_path>(c, "parameter_fileref_path", ATTR_FLAG_USER_NOSET);
    add_setting<&P::fileref_displaypath>(c, "parameter_fileref_displaypath", read_only);
    add_setting<&P::fileref_displayname>(c, "parameter_fileref_displayname", read_only);
    c.about("parameter_focus", { .marks = "readonly" });
}
