#include "patcher/settings/defaults.h"

#include <kiv/attribute.h>
#include <kiv/convenience.h>
#include <kiv/translation.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/hooks.h"
#include "core/messages/to_patcher.h"
#include "core/object/extra.h"
#include "patcher/model/patcher.h"
#include "patcher/settings/defaults_object.h"
#include "patcher/settings/to_inspected.h"

// Must be fast: every new box asks for the default names of all its attributes.
t_symbol* default_name(t_symbol* class_name, t_symbol* attribute)
{
    struct Hash {
        size_t operator()(const std::pair<t_symbol*, t_symbol*>& key) const
        {
            return std::hash<t_symbol*>()(key.first) * 31 + std::hash<t_symbol*>()(key.second);
        }
    };
    thread_local std::unordered_map<std::pair<t_symbol*, t_symbol*>, t_symbol*, Hash> names;
    auto& name = names[{ class_name, attribute }];
    if (!name)
        name = gensym((std::string(class_name->name) + '_' + attribute->name).c_str());
    return name;
}

kiv::Atoms atoms_in(t_atomarray* array)
{
    int32_t argc = 0;
    t_atom* argv = nullptr;
    if (array)
        atomarray_getatoms(array, &argc, &argv);
    return { argv, static_cast<size_t>(argc) };
}

static bool same(kiv::Atoms a, kiv::Atoms b)
{
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](auto& x, auto& y) { return atom_isequal(&x, &y); });
}

// ---- the object -----------------------------------------------------------------------------------------------------

static Defaults* program_defaults;

Defaults* Defaults::create()
{
    auto* d = kiv::make<Defaults>();
    object_register(sym::nobox, symbol_unique(), d);
    return d;
}

void Defaults::closed()
{
    for (auto& [name, value] : m_values)
        object_free(value);
    m_values.clear();
}

t_object* defaults_getobject()
{
    if (!program_defaults) {
        Defaults::set_up();
        program_defaults = Defaults::create();
        gensym("defs")->thing = program_defaults;
    }
    return program_defaults;
}

t_atomarray* Defaults::value(t_symbol* name) const
{
    auto found = m_values.find(name);
    return found == m_values.end() ? nullptr : found->second;
}

void Defaults::set_value(t_symbol* name, kiv::Atoms atoms)
{
    auto& value = m_values[name];
    int32_t count = static_cast<int32_t>(atoms.size());
    if (value)
        atomarray_setatoms(value, count, atoms.data());
    else
        value = atomarray_new(count, atoms.data());
}

static int32_t get_default(Defaults* d, t_attribute* a, int32_t* argc, t_atom** argv)
{
    auto atoms = atoms_in(d->value(a->name));
    return atoms.empty() ? -1 : atoms_copyout(argc, argv, static_cast<int32_t>(atoms.size()), atoms.data());
}

static int32_t set_default(Defaults* d, t_attribute* a, int32_t argc, t_atom* argv)
{
    return d->change(a, { argv, static_cast<size_t>(std::max(argc, 0)) });
}

// ---- defining -------------------------------------------------------------------------------------------------------

static t_symbol* category_of(t_symbol* class_name) { return class_name == sym::jpatcher ? sym::Patcher : class_name; }

static void describe(t_attribute* a, const char* name, t_atom value)
{
    object_addattr_atoms(a, name, value.type == ATOM_LONG ? sym::long_ : sym::symbol, 0, 1, &value);
}

void Defaults::define(t_symbol* name, const DefaultDescription& about, kiv::Atoms usual)
{
    if (object_attr_get(this, name))
        object_deleteattr(this, name);
    auto* a =
        attribute_new(name->name, sym::atom, 0, reinterpret_cast<t_method>(get_default), reinterpret_cast<t_method>(set_default));
    set_value(name, usual);
    describe(a, "label", as_atom(about.label == sym::empty ? sym::empty : symbol_tr(about.label)));
    describe(a, "style", as_atom(about.style));
    describe(a, "classname", as_atom(about.class_name));
    describe(a, "attrname", as_atom(about.attribute));
    describe(a, "category", as_atom(category_of(about.class_name)));
    if (about.class_name == sym::jpatcher)
        describe(a, "category_first", as_atom(1));
    if (!about.choices.empty())
        object_addattr_atoms(a, "enumvals", sym::atom, 0, static_cast<int32_t>(about.choices.size()), about.choices.data());
    object_addattr(this, a);
    if (about.class_name != sym::empty)
        put_atoms(dictionary_prototypefromclass(object_class(this)), name, usual);
}

// Completes a default that was read from a file before its class was registered, and so has only a value.
void Defaults::complete(t_symbol* name, t_class* c, t_attribute* attribute, kiv::Atoms usual)
{
    auto* a = object_attr_get(this, name);
    auto present = atoms_in(value(name));
    bool is_unknown = object_attr_getsym(a, sym::classname) == sym::empty;
    if (is_unknown) {
        object_attr_setsym(a, sym::classname, c->name);
        object_attr_setsym(a, sym::attrname, attribute->name);
        put_atoms(dictionary_prototypefromclass(object_class(this)), name, usual);
    }
    if (object_attr_getsym(a, sym::label) == sym::empty && object_attr_get(attribute, sym::label)) {
        auto label = std::string(object_attr_getsym(attribute, sym::label)->name) + " (" + c->name->name + ')';
        object_attr_setsym(a, sym::label, gensym(label.c_str()));
    }
    if (object_attr_get(attribute, sym::style))
        object_attr_setsym(a, sym::style, object_attr_getsym(attribute, sym::style));
    object_attr_setsym(a, sym::category, category_of(c->name));
    if (usual.size() > 1 && usual.size() != present.size())
        set_value(name, usual);
}

void defaults_defineattr(t_class* c, t_attribute* attribute)
{
    auto* d = static_cast<Defaults*>(defaults_getobject());
    auto* name = default_name(c->name, attribute->name);
    auto usual = entry_atoms(dictionary_prototypefromclass(c), attribute->name);
    if (object_attr_get(d, name))
        return d->complete(name, c, attribute, usual);
    if (object_attr_getlong(attribute, sym::nodefaultname))
        return;
    auto symbol_in = [&](t_symbol* key) {
        return object_attr_get(attribute, key) ? object_attr_getsym(attribute, key) : sym::empty;
    };
    ReceivedAtoms choices;
    if (object_attr_get(attribute, sym::enumvals))
        object_attr_getvalueof(attribute, sym::enumvals, &choices.argc, &choices.argv);
    d->define(name,
        { c->name, attribute->name, symbol_in(sym::label), symbol_in(sym::style),
            { choices.argv, static_cast<size_t>(choices.argc) } },
        usual);
}

// ---- changing -------------------------------------------------------------------------------------------------------

int32_t Defaults::change(t_attribute* a, kiv::Atoms atoms)
{
    auto present = atoms_in(value(a->name));
    AtomList old(static_cast<int32_t>(present.size()), present.data());
    t_defaultchange change { this, old.size(), old.data(), object_attr_getsym(a, sym::attrname),
        object_attr_getsym(a, sym::classname), static_cast<int32_t>(atoms.size()), atoms.data(), a->name };
    object_notify(this, sym::defaultvaluechanged, &change);
    set_value(a->name, atoms);
    has_changed |= this == program_defaults;
    return 0;
}

void defaults_applychange(t_object* x, const t_defaultchange* change)
{
    if (!object_attr_get(x, change->attribute))
        return;
    ReceivedAtoms present;
    object_attr_getvalueof(x, change->attribute, &present.argc, &present.argv);
    if (present.argc > 0 && same({ present.argv, size_t(present.argc) }, { change->old_values, size_t(change->old_count) }))
        object_attr_setvalueof(x, change->attribute, change->count, change->values);
}

// Resets every default to the value in its class's own prototype.
void Defaults::reset()
{
    auto* prototype = dictionary_prototypefromclass(object_class(this));
    for (auto& [name, value] : std::unordered_map(m_values))
        if (auto usual = entry_atoms(prototype, name); !usual.empty())
            object_attr_setvalueof(this, name, static_cast<int32_t>(usual.size()), usual.data());
}

// ---- holders of a patcher or an object ------------------------------------------------------------------------------

void Defaults::init_named(t_symbol* name)
{
    auto* source = static_cast<Defaults*>(defaults_getobject());
    auto* a = object_attr_get(source, name);
    if (!a || object_attr_get(this, name))
        return;
    object_addattr(this, static_cast<t_attribute*>(object_clone(a)));
    set_value(name, atoms_in(source->value(name)));
}

t_dictionary* Defaults::overridden_prototype(t_class* c)
{
    auto* prototype = dictionary_prototypefromclass(c);
    if (!prototype)
        return nullptr;
    auto* d = dictionary_clone(prototype);
    for (auto& [name, value] : m_values)
        if (auto* a = object_attr_get(this, name); a && object_attr_getsym(a, sym::classname) == c->name)
            put_atoms(d, object_attr_getsym(a, sym::attrname), atoms_in(value));
    return d;
}

static Defaults* holder_of(t_object* x)
{
    t_object* holder = nullptr;
    object_obex_lookup(x, sym::defaults, &holder);
    return object_class(holder) == kiv::class_of<Defaults> ? static_cast<Defaults*>(holder) : nullptr;
}

// ---- reading --------------------------------------------------------------------------------------------------------

// An object's own defaults replace its patcher's, whether or not they include this one.
static t_atomarray* default_of(t_object* x, t_symbol* attribute)
{
    auto* name = default_name(object_classname(x), attribute);
    auto* holder = holder_of(x);
    if (!holder)
        holder = holder_of(patcher_around(x));
    auto* value = holder ? holder->value(name) : nullptr;
    return value ? value : static_cast<Defaults*>(defaults_getobject())->value(name);
}

int32_t defaults_lookup(t_object* x, t_symbol* attribute, int32_t* count, t_atom** atoms, char* is_copied)
{
    auto value = atoms_in(default_of(x, attribute));
    if (value.empty())
        return -1;
    *count = static_cast<int32_t>(value.size());
    *atoms = value.data();
    *is_copied = 0;
    return 0;
}

int32_t defaults_isdefault(t_object* x, t_symbol* attribute)
{
    auto usual = atoms_in(default_of(x, attribute));
    ReceivedAtoms present;
    object_attr_getvalueof(x, attribute, &present.argc, &present.argv);
    return !usual.empty() && same(usual, { present.argv, static_cast<size_t>(present.argc) });
}

int32_t defaults_iscordcolordefault(t_object* x, const t_jrgba* color)
{
    auto usual = atoms_in(default_of(x, sym::default_plcolor));
    auto atoms = atoms_of(color->red, color->green, color->blue, color->alpha);
    return usual.size() == 4 && same(usual, atoms);
}

int32_t defaults_getvalue_cb(t_symbol* class_name, t_symbol* attribute, t_atom* value, t_object* holder)
{
    if (object_class(holder) != kiv::class_of<Defaults>)
        return -1;
    auto* array =
        static_cast<Defaults*>(holder)->value(default_name(class_name == sym::newex ? sym::newobj : class_name, attribute));
    auto atoms = atoms_in(array);
    if (atoms.empty())
        return -1;
    *value = atoms.size() == 1 ? atoms[0] : as_atom(reinterpret_cast<t_object*>(array));
    return 0;
}

void defaults_sethooks()
{
    hooks.define_default = defaults_defineattr;
    hooks.default_value = [](t_object* holder, t_symbol* class_name, t_symbol* attribute, t_atom* value) {
        return defaults_getvalue_cb(class_name, attribute, value, holder ? holder : defaults_getobject()) == 0;
    };
}

// ---- the class ------------------------------------------------------------------------------------------------------

static t_symbol* title(Defaults*) { return gensym_tr("Object Defaults"); }
static t_symbol* common_tab(Defaults*) { return gensym_tr("Patcher"); }
static t_word is_common(t_object* x, t_symbol* name)
{
    auto* a = object_attr_get(x, name);
    return a && object_attr_getsym(a, sym::category) == category_of(sym::jpatcher);
}
static AttributeFilter common_tab_filter(Defaults*) { return is_common; }
static t_symbol* class_name(Defaults*) { return sym::defaults; }
static t_symbol* toolbar(Defaults*) { return sym::defaultswindow; }
static t_word tab_height() { return 30; }
static const char* tab_extras() { return "@scrollmode 1 @tabcolor 0.9 0.9 0.9 1."; }
static void inspector_color(t_object*, t_jrgba* color) { *color = { 0.9, 0.9, 0.9, 1 }; }
static void inspector_rect(t_object*, t_rect* rect)
{
    rect->width = 500;
    rect->height = 400;
}
static void customize(t_object*, t_object* inspector) { object_attr_setlong(inspector, sym::name_width, 240); }
static void pass_to_kiv(Defaults*, t_symbol* selector, int32_t argc, t_atom* argv)
{
    object_method_typed(sym::kiv->thing, selector, argc, argv, nullptr);
}

void Defaults::set_up()
{
    kiv::Class<Defaults>("defaults", sym::nobox)
        .on<&Defaults::dump_class>("dumpclass")
        .on<&Defaults::load_skin>("loadskin")
        .on<&Defaults::save_skin>("saveskin")
        .on<&Defaults::reset>("defaultdefaults")
        .on<pass_to_kiv>("showprefsfolder")
        .raw<&Defaults::init_named>("initnameddefault")
        .on<&Defaults::overridden_prototype>(to_defaults::createoverridenprototype)
        .on<method_true>(to_inspected::command_enable)
        .raw<method_false>("notify")
        .on<title>(to_inspected::inspector_title)
        .on<common_tab>(to_inspected::inspector_getcommontabname)
        .on<common_tab_filter>(to_inspected::inspector_getcommontabfiltermethod)
        .raw<inspector_color>("inspector_color")
        .on<inspector_rect>(to_inspected::inspector_rect)
        .raw<tab_height>("inspector_tabheight")
        .raw<tab_extras>("inspector_tabextras")
        .on<class_name>(to_inspected::inspector_clueclass)
        .on<toolbar>(to_inspected::inspector_toolbarid)
        .on<customize>(to_inspected::inspector_customize);
}
