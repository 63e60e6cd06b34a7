// The attributes of a parameter object, with the limits and the consequences of each setting. A number that is not finite
// changes no setting.
#include <kiv/atomtext.h>
#include <kiv/convenience.h>
#include <kiv/post.h>

#include <algorithm>
#include <utility>

#include "core/atoms/atomarray.h"
#include "core/text/atom_text.h"
#include "params/hub/hub.h"
#include "params/model/box_attributes.h"
#include "params/model/values.h"
#include "system/events/event_context.h"

namespace {

using P = t_param_object;
using Getter = void (*)(P* p, AtomList& atoms);
using Setter = void (*)(P* p, kiv::Atoms atoms);      // with at least one atom

constexpr double widest_int_range = 255;

template<auto Field> void get_setting(P* p, AtomList& atoms) { atoms.append(as_atom((p->*Field).load())); }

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

void get_scriptname(P* p, AtomList& atoms) { atoms.append(as_atom(p->box() ? p->box()->varname : sym::empty)); }

// ---- type and range -------------------------------------------------------------------------------------------------

void set_invisible(P* p, kiv::Atoms atoms)
{
    int32_t least = p->is_numeric() ? VISIBILITY_AUTOMATED : VISIBILITY_STORED_ONLY;
    p->invisible = uint8_t(std::clamp<int32_t>(atom_getlong(&atoms[0]), least, VISIBILITY_HIDDEN));
    refresh_box_attributes(p);
}

void get_invisible(P* p, AtomList& atoms)
{
    atoms.append(as_atom(std::max<int32_t>(p->invisible, p->is_numeric() ? VISIBILITY_AUTOMATED : VISIBILITY_STORED_ONLY)));
}

// Makes the declared range the one in force.
void adopt_range(P* p)
{
    auto range = p->range();
    {
        std::lock_guard hold(p->lock);
        p->automation.value = range.clip(p->automation.value);
    }
    object_attr_setfloat(p, sym::parameter_lmin, float(range.low));
    object_attr_setfloat(p, sym::parameter_lmax, float(range.high));
}

void set_type(P* p, kiv::Atoms atoms)
{
    p->type = std::clamp<int32_t>(atom_getlong(&atoms[0]), PARAMETER_FLOAT, PARAMETER_FILE);
    object_attr_setlong(p, sym::parameter_invisible, p->invisible);
    if (p->is_numeric()) {
        adopt_range(p);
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
    p->mmin = low;
    p->mmax = high;
    if (!p->is_numeric())
        return;
    adopt_range(p);
    if (double value = p->lval; value != p->range().constrain(value))
        apply_value(p, value);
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

void get_mmin(P* p, AtomList& atoms) { atoms.append(p->type == PARAMETER_ENUM ? as_atom(0) : as_atom(p->mmin.load())); }

void get_mmax(P* p, AtomList& atoms)
{
    atoms.append(p->type == PARAMETER_ENUM ? as_atom(p->enum_count - 1) : as_atom(p->mmax.load()));
}

void get_enum(P* p, AtomList& atoms)
{
    auto items = p->read(&P::enum_values);
    atoms.append(int32_t(items.size()), items.data());
}

void set_enum(P* p, kiv::Atoms atoms)
{
    std::vector<t_symbol*> items;
    for (auto& atom : atoms)
        items.push_back(joined({ &atom, 1 }));
    p->write(&P::enum_values, std::move(items));
    p->enum_count = int32_t(atoms.size());
    object_attr_setlong(p, sym::parameter_type, p->type);
}

void get_range(P* p, AtomList& atoms)
{
    if (p->type == PARAMETER_ENUM)
        get_enum(p, atoms);
    else if (p->is_numeric())
        for (t_atom limit : atoms_of(p->mmin.load(), p->mmax.load()))
            atoms.append(p->type == PARAMETER_INT ? as_atom(atom_getlong(&limit)) : limit);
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

void get_mval(P* p, AtomList& atoms)
{
    ReceivedAtoms value([&](int32_t* argc, t_atom** argv) { object_attr_getvalueof(p->owner, sym::valueof, argc, argv); });
    atoms.append(value.argc, value.argv);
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

void get_initial(P* p, AtomList& atoms)
{
    if (auto value = p->read(&P::initial))
        atoms.append(int32_t(value->atoms().size()), value->atoms().data());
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

template<auto Field> void get_ramp(P* p, AtomList& atoms) { atoms.append(as_atom(p->read(Field).value)); }

template<auto Field> void set_ramp(P* p, kiv::Atoms atoms)
{
    double value = atom_getfloat(&atoms[0]);
    std::lock_guard hold(p->lock);
    if (std::isfinite(value))
        (p->*Field).value = value;
}

// ---- modulation -----------------------------------------------------------------------------------------------------

void get_modmode(P* p, AtomList& atoms) { atoms.append(as_atom(p->reported_modmode())); }

void set_modmode(P* p, kiv::Atoms atoms)
{
    p->modmode = std::clamp<int32_t>(atom_getlong(&atoms[0]), MODULATION_NONE, MODULATION_ABSOLUTE);
    p->modmode = p->reported_modmode();
    p->write(&P::modulation, { .value = p->modmode == MODULATION_UNIPOLAR ? 1.0 : 0.0 });
    refresh_box_attributes(p);
}

void get_modrange(P* p, AtomList& atoms) { atoms.append(2, atoms_of(p->modmin.load(), p->modmax.load()).data()); }

void set_modrange(P* p, kiv::Atoms atoms)
{
    if (auto limits = limits_in(atoms)) {
        object_attr_setfloat(p, sym::parameter_modmin, float(limits->first));
        object_attr_setfloat(p, sym::parameter_modmax, float(limits->second));
    }
}

// ---- the host -------------------------------------------------------------------------------------------------------

void get_learning_mode(P* p, AtomList& atoms)
{
    t_jrgba color {};
    int32_t mode = 0;
    if (auto target = object_method_target(plug_device_of(p->owner), sym::getlearningcolor); target.function)
        kiv::call(target.function, target.object, &color, &mode);
    atoms.append(as_atom(mode));
}

int32_t set_mapping_index(P* p, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < 1 || !argv || argv->type != ATOM_LONG)
        return -1;
    int32_t is_taken = 0;
    if (auto* hub = p->hub.load(); hub && argv->l != 0 && argv->l != p->mapping_index)
        object_method(hub, sym::automappingindexexists, argv->l, &is_taken);
    if (is_taken)
        object_warn(p->owner, "Automapping index exists.");
    p->mapping_index = argv->l;
    return 0;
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

template<Getter Get> int32_t get_with(P* p, t_attribute*, int32_t* argc, t_atom** argv)
{
    AtomList atoms;
    Get(p, atoms);
    return atoms_copyout(argc, argv, atoms.size(), atoms.data());
}

template<Setter Set, size_t LeastAtoms> int32_t set_with(P* p, t_attribute*, int32_t argc, t_atom* argv)
{
    EventContext context(EVENTCONTEXT_REMOTE, p, parameter_context(p));      // the box may free the parameter meanwhile
    if (kiv::Atoms atoms(argv, argv ? size_t(std::max(argc, 0)) : 0); std::cmp_greater_equal(atoms.size(), LeastAtoms))
        Set(p, atoms);
    return 0;
}

struct Row {
    const char* name;
    t_symbol* type;
    int32_t (*get)(P*, t_attribute*, int32_t*, t_atom**);
    int32_t (*set)(P*, t_attribute*, int32_t, t_atom*);
    int32_t flags;
};

template<Getter Get, Setter Set, size_t LeastAtoms = 1> Row computed(const char* name, t_symbol* type, int32_t flags = 0)
{
    return { name, type, get_with<Get>, set_with<Set, LeastAtoms>, flags };
}

template<auto Field, Setter Set = set_setting<Field>, size_t LeastAtoms = 1> Row field(const char* name, int32_t flags = 0)
{
    using Value = decltype((std::declval<P>().*Field).load());
    auto* type = kiv::Field<std::conditional_t<std::is_same_v<Value, uint8_t>, char, Value>>::type();
    return computed<get_setting<Field>, Set, LeastAtoms>(name, type, flags);
}

void ignore(P*, kiv::Atoms) { }

}

void set_parameter_range(t_param_object* p, double low, double high)
{
    change_limits(p, low, p->type == PARAMETER_INT ? std::min(high, low + widest_int_range) : high);
    object_attr_touch(p, sym::parameter_mmin);
    object_attr_touch(p, sym::parameter_mmax);
}

void add_parameter_settings(t_class* c)
{
    constexpr int32_t read_only = ATTR_FLAG_USER_NOSET | ATTR_FLAG_NOSET;
    const Row rows[] = {
        field<&P::order, set_order>("parameter_order"),
        field<&P::index>("parameter_index", ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET),
        field<&P::linknames>("parameter_linknames"),
        field<&P::longname, set_longname>("parameter_longname"),
        computed<get_scriptname, set_scripting_name, 0>("parameter_scriptname", sym::symbol),
        field<&P::shortname, set_shortname>("parameter_shortname"),
        field<&P::type, set_type>("parameter_type"),
        computed<get_mmin, set_mmin>("parameter_mmin", sym::float64),
        computed<get_mmax, set_mmax>("parameter_mmax", sym::float64),
        computed<get_mval, set_mval>("parameter_mval", sym::atom),
        computed<get_enum, set_enum, 0>("parameter_enum", sym::atom),
        computed<get_range, set_range>("parameter_range", sym::atom),
        field<&P::lmin>("parameter_lmin"),
        field<&P::lmax>("parameter_lmax"),
        field<&P::lval, set_lval>("parameter_lval"),
        computed<get_modmode, set_modmode>("parameter_modmode", sym::long_),
        field<&P::modmin>("parameter_modmin"),
        field<&P::modmax>("parameter_modmax"),
        computed<get_modrange, set_modrange>("parameter_modrange", sym::atom),
        field<&P::initial_enable, set_initial_enable>("parameter_initial_enable"),
        computed<get_initial, set_initial>("parameter_initial", sym::atom),
        field<&P::initial_editable, set_initial_editable>("parameter_initial_editable"),
        field<&P::unitstyle, set_unitstyle>("parameter_unitstyle"),
        field<&P::exponent>("parameter_exponent"),
        field<&P::steps, set_steps>("parameter_steps"),
        field<&P::speedlim>("parameter_speedlim"),
        field<&P::defer>("parameter_defer"),
        field<&P::units, set_units, 0>("parameter_units"),
        field<&P::info>("parameter_info"),
        field<&P::bogus>("parameter_bogus"),
        field<&P::focus>("parameter_focus"),
        field<&P::annotation_name>("parameter_annotation_name"),
        computed<get_invisible, set_invisible>("parameter_invisible", sym::char_),
        field<&P::type_enable, set_type_enable, 0>("parameter_type_enable"),
        computed<get_ramp<&P::automation>, set_ramp<&P::automation>>("parameter_automation_value", sym::float64),
        computed<get_ramp<&P::modulation>, set_ramp<&P::modulation>>("parameter_modulation_value", sym::float64),
        field<&P::automation_state>("parameter_automation_state"),
        field<&P::dirty>("parameter_dirty"),
        field<&P::assignment_text_midi>("parameter_assignment_text_midi"),
        field<&P::assignment_text_key>("parameter_assignment_text_key"),
        field<&P::assignment_text_macro>("parameter_assignment_text_macro"),
        computed<get_learning_mode, ignore>("parameter_learning_mode", sym::long_, read_only),
        { "parameter_mapping_index", sym::long_, get_with<get_setting<&P::mapping_index>>, set_mapping_index, 0 },
        field<&P::fileref_path, set_fileref_path>("parameter_fileref_path", ATTR_FLAG_USER_NOSET),
        field<&P::fileref_displaypath>("parameter_fileref_displaypath", read_only),
        field<&P::fileref_displayname>("parameter_fileref_displayname", read_only),
    };
    for (auto& row : rows)
        class_addattr(c,
            attribute_new(
                row.name, row.type, row.flags, reinterpret_cast<t_method>(row.get), reinterpret_cast<t_method>(row.set)));
    class_attr_describe(c, "parameter_focus", { .marks = "readonly" });
}
