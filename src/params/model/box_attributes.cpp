// The attribute "valueof" of a box in parameter mode, its settings, and their published copies.
#include "params/model/box_attributes.h"

#include <kiv/convenience.h>
#include <kiv/translation.h>

#include <algorithm>
#include <functional>
#include <sstream>
#include <string>

#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/text/atom_text.h"
#include "params/hub/hub.h"
#include "params/model/values.h"
#include "system/events/event_context.h"

namespace {

using P = t_param_object;

// An attribute that forwards to a parameter. Making marks for each would cost many times as much as the box itself, so it
// borrows those of `marks`. A mark that differs between boxes is computed from the parameter when it is read.
struct ParameterAttribute : t_attribute {
    ParameterAttribute(const AttributeKind& kind, t_attribute* marks, t_symbol* setting, P* parameter)
        : t_attribute(kind, marks->name->name, marks->type, 0, nullptr, nullptr)
        , marks(marks)
        , setting(setting)
        , parameter(parameter)
    {
    }

    t_attribute* find_mark(t_symbol* mark) { return object_attr_get(marks, mark); }
    int32_t list_attributes(int32_t* count, t_symbol*** names);

    t_attribute* marks;
    t_symbol* setting;      // the parameter object's attribute
    P* parameter;
};

ParameterAttribute* as_forwarding(void* a) { return static_cast<ParameterAttribute*>(static_cast<t_object*>(a)); }

int32_t ParameterAttribute::list_attributes(int32_t* count, t_symbol*** names)
{
    std::vector<t_symbol*> all;
    for (auto* table : { own_attributes(marks), own_attributes(this) }) {
        int32_t size = 0;
        t_symbol** keys = nullptr;
        hashtab_getkeys(table, &size, &keys);
        all.insert(all.end(), keys, keys + size);
        sysmem_freeptr(keys);
    }
    *names = static_cast<t_symbol**>(sysmem_newptr(all.size() * sizeof(t_symbol*)));
    *count = *names ? int32_t(all.size()) : 0;
    std::copy_n(all.begin(), *count, *names);
    return 0;
}

// ---- the settings ---------------------------------------------------------------------------------------------------

bool is_not_numeric(const P* p) { return !p->is_numeric(); }
bool is_no_quantity(const P* p) { return p->type > PARAMETER_INT; }
bool has_no_custom_units(const P* p) { return is_no_quantity(p) || p->unitstyle != UNIT_CUSTOM; }
bool has_no_modulation_range(const P* p) { return is_no_quantity(p) || p->modmode != MODULATION_ABSOLUTE; }
bool is_never_automated(const P* p) { return p->invisible != VISIBILITY_AUTOMATED; }

struct Description {
    const char* name;
    const char* label = nullptr;
    int32_t order = 0;
    const char* marks = "";      // each is 1, but a word with a leading "-" is 0
    const char* usual = nullptr;
    bool (*is_disabled)(const P* p) = nullptr;
    const char* choices = nullptr;
    bool is_switch = false;
};

constexpr size_t always_editable = 4;      // the first settings; the others belong to the file of an abstraction

// clang-format off
constexpr Description descriptions[] = {
    { "parameter_order", "Order", 1, "save showforblob showforfile", "0" },
    { "parameter_linknames", "Link to Scripting Name", 2, "save", "0", nullptr, nullptr, true },
    { "parameter_longname", "Long Name", 3, "save showforblob showforfile" },
    { "parameter_shortname", "Short Name", 4, "save showforblob" },
    { "parameter_index" },
    { "parameter_path" },
    { "parameter_type", "Type", 5, "save invisible contents", nullptr, nullptr, "Float \"Int (0-255)\" Enum Blob" },
    { "parameter_type_enable", nullptr, 0, "invisible" },
    { "parameter_mmin", "Min", 6, "save invisible", "0." },
    { "parameter_mmax", "Max", 7, "save invisible", "127." },
    { "parameter_mval" },
    { "parameter_enum", "Enumeration Values", 0, "save invisible" },
    { "parameter_range", "Range/Enum", 8, "-save inspector contents", nullptr, is_not_numeric },
    { "parameter_lmin" },
    { "parameter_lmax" },
    { "parameter_lval" },
    { "parameter_modmode", "Modulation Mode", 9, "save", "0", is_no_quantity, "None Unipolar Bipolar Additive Absolute" },
    { "parameter_modmin", "Modulation Min", 10, "save invisible", "0." },
    { "parameter_modmax", "Modulation Max", 11, "save invisible", "127." },
    { "parameter_modrange", "Modulation Range", 12, "-save inspector", nullptr, has_no_modulation_range },
    { "parameter_initial_enable", "Initial Enable", 13, "save showforblob showforfile contents", "0", nullptr, nullptr, true },
    { "parameter_initial", "Initial Value", 14, "save showforblob showforfile contents" },
    { "parameter_initial_editable", nullptr, 0, "invisible -inspector" },
    { "parameter_unitstyle", "Unit Style", 15, "save", "10", is_no_quantity,
        "Int Float Time Hertz deciBel % Pan Semitones MIDI Custom Native" },
    { "parameter_units", "Custom Units", 16, "save", "", has_no_custom_units },
    { "parameter_exponent", "Exponent", 17, "save", "1.", is_not_numeric },
    { "parameter_steps", "Steps", 18, "save", "0", is_not_numeric },
    { "parameter_speedlim", "Update Limit (ms)", 19, "save", "1.", is_not_numeric },
    { "parameter_defer", "Defer Automation Output", 20, "save", "0", is_not_numeric, nullptr, true },
    { "parameter_info", "Info View Text", 21, "save invisible", "", is_not_numeric },
    { "parameter_invisible", "Parameter Visibility", 22, "save showforblob", "0", nullptr,
        "\"Automated and Stored\" \"Stored Only\" \"Hidden\"" },
    { "parameter_annotation_name", "Annotation Name", 0, "save invisible", "" },
    { "parameter_scriptname", nullptr, 0, "invisible" },
    { "parameter_mapping_index", "Automapping Index", 23, "save showonlyinOstrin9", "0", is_never_automated },
    { "parameter_owner" },
};
// clang-format on

struct Setting {
    const Description& about;
    t_symbol* name;
    t_attribute* marks;
    t_attribute* published_marks;      // bears the published name
    bool is_shown, is_for_blob, is_for_file, is_for_ostrin;
};

const std::vector<Setting>& settings();

const Setting* find_setting(t_symbol* name)
{
    auto found = std::ranges::find(settings(), name, &Setting::name);
    return found == settings().end() ? nullptr : &*found;
}

// ---- marks ----------------------------------------------------------------------------------------------------------

std::vector<t_atom> choices_in(const char* text)
{
    auto choices = atoms_parsetext(text);
    for (auto& choice : choices)
        choice.s = symbol_tr(choice.s);
    return choices;
}

std::vector<t_atom> enabled_choices(const P* p, t_symbol* setting)
{
    constexpr const char* modes[] = { "1 1 1 1 1", "1 0 0 0 1", "1 0 0 0 0", "0 0 0 0 0", "0 0 0 0 0" };
    if (setting == sym::parameter_modmode)
        return atoms_parsetext(modes[p->type]);
    if (setting == sym::parameter_invisible)
        return atoms_parsetext(p->is_numeric() ? "1 1 1" : "0 1 1");
    return std::vector(UNIT_NATIVE + 1, as_atom(1));
}

// Whether the numbers of a setting are values of the parameter, and counted in its unit.
bool is_value_setting(t_symbol* setting)
{
    auto* source = class_attr_get(kiv::class_of<P>, setting);
    return setting == sym::valueof || (source && source->element == Element::ATOM && setting != sym::parameter_enum);
}

int32_t get_computed_mark(void* x, t_attribute* mark, int32_t* argc, t_atom** argv)
{
    auto* p = as_forwarding(x)->parameter;
    auto* name = as_forwarding(x)->setting;
    auto* setting = find_setting(name);      // none for the value
    bool has_blob = p->type_enable > 1;
    std::vector<t_atom> atoms;
    if (mark->name == sym::disabled) {
        atoms = { as_atom(setting->about.is_disabled(p)) };
    } else if (mark->name == sym::inspector) {
        atoms = { as_atom(name == sym::parameter_type ? p->type_enable != 0 : p->initial_editable != 0) };
    } else if (mark->name == sym::blobenable) {
        atoms = { as_atom(has_blob) };
    } else if (mark->name == sym::enumenabled) {
        atoms = enabled_choices(p, name);
    } else if (mark->name == sym::unit) {
        atoms = { as_atom(is_value_setting(name) ? gensym(parameter_unit(p).c_str()) : sym::empty) };
    } else if (mark->name != sym::enumvals) {
        atoms = { as_atom(is_numeric_setting(p, name)) };
    } else {
        atoms = choices_in(setting->about.choices);
        atoms.resize(has_blob ? PARAMETER_BLOB + 1 : PARAMETER_BLOB);
    }
    return atoms_copyout(argc, argv, int32_t(atoms.size()), atoms.data());
}

void add_computed_mark(t_attribute* a, const char* name, t_symbol* type = sym::long_)
{
    object_addattr(a, attribute_new(name, type, ATTR_FLAG_NOSET, reinterpret_cast<t_method>(get_computed_mark), nullptr));
}

template<class T> void add_mark(t_attribute* a, const char* name, T value)
{
    t_atom atom = as_atom(value);
    object_addattr_atoms(a, name, atom.type == ATOM_SYMBOL ? sym::symbol : sym::long_, 0, 1, &atom);
}

void add_flag_marks(t_attribute* a, const char* words)
{
    std::istringstream marks(words);
    for (std::string mark; marks >> mark;)
        add_mark(a, mark.c_str() + mark.starts_with('-'), !mark.starts_with('-'));
}

// The marks that a setting and its published copy have in common.
t_attribute* new_marks(const std::string& name, t_symbol* type, const Description& about)
{
    auto* a = attribute_new(name.c_str(), type, 0, nullptr, nullptr);
    if (about.label) {
        bool is_limit = name.ends_with("_mmin") || name.ends_with("_mmax");
        add_mark(a, "label", is_limit ? gensym(about.label) : gensym_tr(about.label));
        add_mark(a, "order", about.order);
    }
    if (about.usual && *about.usual)
        object_addattr_parse(a, "default", type, 0, about.usual);
    else if (about.usual)
        add_mark(a, "default", sym::empty);
    add_computed_mark(a, "numeric");
    add_computed_mark(a, "unit", sym::symbol);
    if (about.is_disabled)
        add_computed_mark(a, "disabled");
    if (about.is_switch || about.choices)
        add_mark(a, "style", about.choices ? sym::enumindex : sym::onoff);
    if (name.ends_with("parameter_type")) {
        add_computed_mark(a, "enumvals", sym::atom);
    } else if (about.choices) {
        auto choices = choices_in(about.choices);
        object_addattr_atoms(a, "enumvals", sym::atom, 0, int32_t(choices.size()), choices.data());
        add_computed_mark(a, "enumenabled", sym::atom);
    }
    return a;
}

Setting make_setting(const Description& about)
{
    auto* name = gensym(about.name);
    auto* source = class_attr_get(kiv::class_of<P>, name);
    auto* marks = new_marks(about.name, source ? source->type : name == sym::parameter_owner ? sym::object : sym::symbol, about);
    add_flag_marks(marks, about.marks);
    auto has = [&](const char* mark) { return object_attr_getlong(marks, gensym(mark)) != 0; };
    Setting setting { about, name, marks, new_marks(std::string("_") + about.name, sym::atom, about),
        (has("save") && !has("invisible")) || has("inspector"), has("showforblob"), has("showforfile"),
        has("showonlyinOstrin9") };
    if (name == sym::parameter_type)
        add_computed_mark(marks, "blobenable");
    if (name == sym::parameter_type || name == sym::parameter_initial)
        add_computed_mark(marks, "inspector");
    add_mark(setting.published_marks, "category", gensym_tr("Parameter"));
    add_flag_marks(setting.published_marks, "hidefromquickref nofreeze dragdisabled");
    if (has("contents"))      // the value goes with it
        add_mark(setting.published_marks, "contents", 1);
    return setting;
}

// The marks are made for the first parameter, when the translations are there.
const std::vector<Setting>& settings()
{
    static const auto& all = *[] {
        auto* made = new std::vector<Setting>;
        for (auto& about : descriptions)
            made->push_back(make_setting(about));
        return made;
    }();
    return all;
}

t_attribute* marks_of_value()
{
    auto* a = attribute_new("valueof", sym::float64, 0, nullptr, nullptr);
    add_mark(a, "label", gensym_tr("Parameter Value"));
    add_mark(a, "category", gensym_tr("Parameter"));
    add_flag_marks(a, "invisible -save -default attr_attr_save");
    add_computed_mark(a, "numeric");
    add_computed_mark(a, "unit", sym::symbol);
    return a;
}

t_attribute* marks_of_annotation_name()
{
    auto* a = attribute_new("annotation_name", sym::symbol, 0, nullptr, nullptr);
    add_mark(a, "label", gensym_tr("Annotation Name"));
    add_mark(a, "category", gensym_tr("Description"));
    add_flag_marks(a, "save");
    return a;
}

// ---- accessors ------------------------------------------------------------------------------------------------------

kiv::Atoms span_of(int32_t argc, t_atom* argv) { return { argv, argv ? size_t(std::max(argc, 0)) : 0 }; }

int32_t get_value(void*, t_attribute* a, int32_t* argc, t_atom** argv)
{
    return get_box_value(as_forwarding(a)->parameter, argc, argv);
}

int32_t set_value(void*, t_attribute* a, int32_t argc, t_atom* argv)
{
    return set_box_value(as_forwarding(a)->parameter, span_of(argc, argv));
}

// Documents hold what is stored, where the parameter object would report what it makes of that for its type.
std::optional<t_atom> stored_setting(P* p, t_symbol* name)
{
    if (name == sym::parameter_mmin)
        return as_atom(p->mmin.load());
    if (name == sym::parameter_mmax)
        return as_atom(p->mmax.load());
    if (name == sym::parameter_invisible)
        return as_atom(p->invisible.load());
    if (name == sym::parameter_path)
        return as_atom(parameter_path(p));
    if (name == sym::parameter_owner)
        return as_atom(p->owner.load());
    return std::nullopt;
}

int32_t get_setting(void*, t_attribute* attribute, int32_t* argc, t_atom** argv)
{
    auto* a = as_forwarding(attribute);
    if (auto atom = stored_setting(a->parameter, a->setting))
        return atoms_copyout(argc, argv, 1, &*atom);
    return object_attr_getvalueof(a->parameter, a->setting, argc, argv);
}

void link_names(P* p, bool is_linked)
{
    object_attr_setlong(p, sym::parameter_linknames, is_linked);
    auto* box = is_linked ? p->box() : nullptr;
    if (box && box->varname != sym::empty)
        object_attr_setsym(p, sym::parameter_longname, box->varname);
    else if (box)
        jbox_set_varname(box, p->longname);
}

int32_t set_setting(void*, t_attribute* attribute, int32_t argc, t_atom* argv)
{
    auto* p = as_forwarding(attribute)->parameter;
    auto* name = as_forwarding(attribute)->setting;
    auto* first = argc > 0 ? argv : nullptr;
    if (name == sym::parameter_type && (!p->type_enable || (atom_getlong(first) >= PARAMETER_BLOB && p->type_enable < 2)))
        return 0;
    if (name == sym::parameter_linknames && first)
        link_names(p, atom_getlong(first) != 0);
    else if (name == sym::parameter_lval && first)
        apply_value(p, atom_getfloat(first));
    else if (class_attr_get(kiv::class_of<P>, name))
        return object_attr_setvalueof(p, name, argc, argv);
    return 0;
}

int32_t set_published(void*, t_attribute* attribute, int32_t argc, t_atom* argv)
{
    auto* p = as_forwarding(attribute)->parameter;
    auto* setting = as_forwarding(attribute)->setting;
    EventContext context(EVENTCONTEXT_REMOTE, p, parameter_context(p));      // the box may free the parameter meanwhile
    AtomList atoms(argc, argv);
    if (atoms.size() > 0 && !read_item_name(p, setting, *atoms.data()))
        return 0;
    int32_t result = object_attr_setvalueof(p->valueof_attr, setting, atoms.size(), atoms.data());
    if (p->index >= 0)
        object_attr_setlong(p, sym::parameter_dirty, 1);
    return result;
}

int32_t set_annotation_name(void*, t_attribute* a, int32_t argc, t_atom* argv)
{
    as_forwarding(a)->parameter->annotation_name = argc > 0 ? atom_getsym(argv) : sym::empty;
    return 0;
}

int32_t most_values(const t_attribute* a)
{
    auto* name = static_cast<const ParameterAttribute*>(a)->setting;
    auto* source = class_attr_get(kiv::class_of<P>, name);
    return name == sym::parameter_modrange ? 2 : source && source->type == sym::atom ? 256 : 1;
}

t_attribute* clone(t_attribute* a) { return clone_object(as_forwarding(a)); }

constexpr AttributeKind value_kind { get_value, set_value, most_values, clone, element_of };
constexpr AttributeKind setting_kind { get_setting, set_setting, most_values, clone, element_of };
constexpr AttributeKind published_kind { get_setting, set_published, most_values, clone, element_of };
constexpr AttributeKind annotation_kind { get_setting, set_annotation_name, most_values, clone, element_of };

t_attribute* add_attribute(void* x, const AttributeKind& kind, t_attribute* marks, t_symbol* setting, P* p)
{
    auto* a = kiv::make<ParameterAttribute>(std::cref(kind), marks, setting, p);
    object_addattr(x, a);
    return a;
}

// ---- publishing -----------------------------------------------------------------------------------------------------

// A setting that a new type has no use for stays on the box, disabled. These two come and go with a switch of their own.
std::optional<bool> own_switch(const P* p, const Setting& setting)
{
    if (setting.name == sym::parameter_type)
        return p->type_enable != 0;
    if (setting.name == sym::parameter_initial)
        return p->initial_editable != 0;
    return std::nullopt;
}

bool suits_type(const P* p, const Setting& setting)
{
    bool is_of_use = p->is_numeric() || (p->type == PARAMETER_BLOB ? setting.is_for_blob : setting.is_for_file);
    return setting.is_shown && is_of_use && (!setting.is_for_ostrin || is_host_ostrin());
}

void publish(P* p, const Setting& setting)
{
    t_object* x = p->owner;
    auto* name = setting.published_marks->name;
    auto is_switched_on = own_switch(p, setting);
    bool was_published = object_attr_get(x, name);
    if (is_switched_on == false) {
        object_deleteattr(x, name);
        return;
    }
    if (!was_published && !is_switched_on && !suits_type(p, setting))
        return;
    if (!was_published)
        add_attribute(x, published_kind, setting.published_marks, setting.name, p);
    if (setting.about.is_disabled)
        object_attr_setdisabled(x, name, setting.about.is_disabled(p));
    if (was_published && setting.about.choices)      // the choices that are enabled may have changed
        object_attr_touch(x, name);
}

}

void parameter_attribute_initclass()
{
    kiv::Class<ParameterAttribute> c("param_attribute", sym::nobox);
    add_attribute_messages(c.get());
    c.raw<&ParameterAttribute::find_mark>("attr_get").raw<&ParameterAttribute::list_attributes>("attr_getnames");
    real(c.get())->is_kept_for_senders = true;
}

void add_box_attributes(t_param_object* p)
{
    static auto* value_marks = marks_of_value();
    static auto* annotation_marks = marks_of_annotation_name();
    t_object* x = p->owner;
    auto* value = add_attribute(x, value_kind, value_marks, sym::valueof, p);
    for (auto& setting : settings())
        add_attribute(value, setting_kind, setting.marks, setting.name, p);
    object_attach_byptr_register(x, value, sym::nobox);
    if (!object_attr_get(x, annotation_marks->name))
        add_attribute(x, annotation_kind, annotation_marks, sym::parameter_annotation_name, p);
    p->valueof_attr = value;
}

void refresh_box_attributes(t_param_object* p)
{
    auto* value = p->valueof_attr.load();
    if (!value)
        return;
    int32_t flags = p->in_abstraction ? ATTR_FLAG_USER_NOSET : 0;
    for (size_t i = 0; auto& setting : settings()) {
        if (auto* a = i++ >= always_editable ? object_attr_get(value, setting.name) : nullptr)
            a->flags = flags;
        publish(p, setting);
    }
    if (auto* a = object_attr_get(p->owner, sym::annotation_name); a && a->kind == &annotation_kind)
        a->flags = flags;
}

void remove_published_attributes(t_object* x)
{
    for (auto& setting : settings())
        object_deleteattr(x, setting.published_marks->name);
}

t_symbol* published_name(t_symbol* name)
{
    auto* setting = find_setting(name);
    return setting ? setting->published_marks->name : nullptr;
}

bool is_numeric_setting(const P* p, t_symbol* setting)
{
    auto* source = class_attr_get(kiv::class_of<P>, setting);
    if (is_value_setting(setting))
        return p->is_numeric() && p->type != PARAMETER_ENUM;
    return source && source->element >= Element::CHAR && source->element <= Element::FLOAT64;
}

bool read_item_name(P* p, t_symbol* setting, t_atom& value)
{
    bool is_choice = p->type == PARAMETER_ENUM && (setting == sym::parameter_mval || setting == sym::parameter_initial);
    if (!is_choice || value.type != ATOM_SYMBOL)
        return true;
    value = as_atom(to_int(parameter_text_to_value(p, value.s->name)));
    return value.l >= 0;
}

void set_scripting_name(t_param_object* p, kiv::Atoms atoms)
{
    auto* box = p->box();
    if (!box || !box->patcher || (!atoms.empty() && atom_getsym(&atoms[0]) == box->varname))
        return;
    if (!atoms.empty())
        jbox_set_varname(box, atom_getsym(&atoms[0]));
    else if (box->varname == sym::empty)
        jbox_set_varname(box, unused_scripting_name(box->patcher, object_classname(p->owner)));
    if (p->linknames)
        link_names(p, true);
}
