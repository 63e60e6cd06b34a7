// How a parameter gets its long name and enters the hub. That happens at its patcher's loadbang, or later from the queue: while
// a subpatcher's boxes are being made, it doesn't know its top-level patcher yet.
#include <kiv/atomarray.h>
#include <kiv/post.h>
#include <kiv/scheduler.h>

#include <algorithm>
#include <cstdio>
#include <ranges>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/containers/hashtab.h"
#include "core/object/extra.h"
#include "params/hub/hub.h"
#include "params/model/box_attributes.h"
#include "params/model/values.h"
#include "patcher/box/box.h"
#include "patcher/document/saved_attributes.h"
#include "patcher/document/saved_settings.h"
#include "patcher/document/to_hub.h"
#include "patcher/model/patcher.h"
#include "system/events/event_context.h"

using P = t_param_object;

// ---- the registry ---------------------------------------------------------------------------------------------------

static t_symbol* registry_name(t_jpatcher* patcher)
{
    char text[64];
    std::snprintf(text, sizeof text, "__parameter_%p", static_cast<void*>(patcher));
    return gensym(text);
}

void make_parameter_registry(t_param_hub* hub)
{
    for (auto** table : { &hub->registry, &hub->reverse_registry }) {
        *table = hashtab_new(0);
        hashtab_flags(*table, OBJPTR_DATA);
    }
    auto* name = registry_name(hub->patcher);
    object_register(sym::quoted_parameter, name, hub->registry);
    object_obex_storeflags(hub->patcher, sym::_parameter_hash, hub->registry, OBJPTR_DATA);
    name->thing = hub->reverse_registry;
}

void dissolve_parameter_registry(t_param_hub* hub)
{
    object_obex_chuck(hub->patcher, sym::_parameter_hash);
    registry_name(hub->patcher)->thing = nullptr;
    object_free(std::exchange(hub->registry, nullptr));
    object_free(std::exchange(hub->reverse_registry, nullptr));
}

static P* registered(t_param_hub* hub, t_symbol* name)
{
    P* p = nullptr;
    hashtab_lookup(hub->registry, name, &p);
    return p;
}

void unregister_name(t_param_hub* hub, P* p)
{
    t_symbol* name = nullptr;
    if (hashtab_lookupsym(hub->reverse_registry, p, &name) != 0)
        return;
    hashtab_chuckkey(hub->registry, name);
    hashtab_chuckkey(hub->reverse_registry, p);
}

// ---- names ----------------------------------------------------------------------------------------------------------

// The name with a number in brackets that is not taken. Numbers are taken from 1 up as a rule, so bisection finds the first free
// one among thousands in a dozen probes. Where every probe is taken the search goes on upward.
template<class IsTaken> static t_symbol* numbered_name(t_symbol* wanted, int32_t names, IsTaken is_taken)
{
    std::string base = wanted->name;
    base.resize(std::min(base.find('['), base.size()));
    auto name = [&](int32_t number) { return gensym((base + '[' + std::to_string(number) + ']').c_str()); };
    int32_t low = 1;
    for (int32_t high = names + 10; low <= high;) {
        if (int32_t middle = (low + high) / 2; is_taken(name(middle)))
            low = middle + 1;
        else
            high = middle - 1;
    }
    while (is_taken(name(low)))
        ++low;
    return name(low);
}

t_symbol* unused_scripting_name(t_jpatcher* patcher, t_symbol* wanted)
{
    auto is_taken = [&](t_symbol* name) { return patcher->box_by_name(name) != nullptr; };
    return is_taken(wanted) ? numbered_name(wanted, patcher->box_count(), is_taken) : wanted;
}

t_symbol* parameter_path(P* p)
{
    auto* path = jbox_get_boxpath(p->box());
    std::string_view text = path->name;
    if (!text.starts_with("::") && text.find("::::") == text.npos)
        return path;
    object_error(p->owner, "error constructing path for parameter object");      // a box on the way has no id
    auto gap = text.rfind("::::");
    return gensym(path->name + (gap == text.npos ? 2 : gap + 4));
}

static std::array<t_atom, 3> names_of(const P* p) { return atoms_of(p->longname.load(), p->shortname.load(), p->order.load()); }

// The long name, short name and order that the document, or a placeholder, has for the box at this path. The document's are given
// out once.
static t_atomarray* names_for_box_path(t_param_hub* hub, t_symbol* path)
{
    if (auto saved = entry_atoms(hub->saved_names, path); !saved.empty()) {
        KeptValue names(saved.first(std::min<size_t>(saved.size(), 3)));
        dictionary_deleteentry(hub->saved_names, path);
        bool has_objects = std::ranges::any_of(names.atoms(), [](auto& atom) { return atom.type == ATOM_OBJECT; });
        return has_objects ? nullptr : atomarray_new(int32_t(names.atoms().size()), names.atoms().data());
    }
    auto found = std::ranges::find(hub->placeholders, path, &P::box_path);
    return found == hub->placeholders.end() ? nullptr : atomarray_new(3, names_of(*found).data());
}

void keep_saved_names(t_param_hub* hub, t_dictionary* names)
{
    object_free(std::exchange(hub->saved_names, names ? dictionary_clone(names) : nullptr));
}

// An abstraction that Undo brings back has its parameters from its file, which doesn't know how they were renamed here.
void keep_names_of_placeholder(t_param_hub* hub, P* p)
{
    if (!p->in_abstraction)
        return;
    if (!hub->saved_names)
        hub->saved_names = dictionary_new();
    dictionary_appendatoms(hub->saved_names, p->box_path, 3, names_of(p).data());
}

// In the order of their paths: a document that hasn't changed has the same text each time.
static void append_names(t_param_hub* hub, t_dictionary* d)
{
    std::vector<std::pair<t_symbol*, P*>> by_path;
    for (auto* p : hub->copy_of(&t_param_set::params))
        if (p->valueof_attr)
            by_path.emplace_back(parameter_path(p), p);
    std::ranges::stable_sort(by_path, {}, [](auto& each) { return std::string_view(each.first->name); });
    auto* names = dictionary_new();
    for (auto [path, p] : by_path) {
        dictionary_appendatoms(names, path, 3, names_of(p).data());
        if (p->index >= 0)
            object_attr_setlong(p, sym::parameter_dirty, 0);
    }
    dictionary_appenddictionary(d, sym::parameters, names);
    if (!hub->device())
        gather_and_swap(hub);
}

// The one from whose file the patcher comes, or null when it belongs to the document that is open.
static t_jpatcher* abstraction_around(t_jpatcher* patcher)
{
    auto* whole = whole_file_of(patcher);
    return whole->parent() ? whole : nullptr;
}

// A box that comes back by Undo brings its name along. A placeholder at its path may be that of another, which stood there since.
static bool brings_name(P* p) { return p->longname != sym::empty && !abstraction_around(as_patcher(patcher_around(p->owner))); }

static void take_saved_names(t_param_hub* hub, P* p)
{
    auto* path = jbox_get_boxpath(p->box());
    if (entry_atoms(hub->saved_names, path).empty() && (hub->placeholders.empty() || brings_name(p)))
        return;
    auto* names = names_for_box_path(hub, path);
    if (!names)
        return;
    t_atom atoms[] = { as_atom(0), as_atom(0), as_atom(-1) };
    for (int32_t i = 0; i < atomarray_getsize(names); ++i)
        atomarray_getindex(names, i, &atoms[i]);
    object_free(names);
    if (atoms[0].type == ATOM_SYMBOL && atoms[0].s != sym::empty)
        p->longname = atoms[0].s;
    if (atoms[1].type == ATOM_SYMBOL)
        p->shortname = atoms[1].s;
    if (atoms[2].type == ATOM_LONG && atoms[2].l >= 0)
        p->order = atoms[2].l;
}

// ---- names in an abstraction's file ---------------------------------------------------------------------------------

// The document around an abstraction names its parameters: apart from those of others, and as its user likes. The abstraction's file
// keeps the names that it has, for all other documents.
static void keep_names_in_file(P* p, const std::array<t_atom, 3>& in_file)
{
    t_symbol* settings[] = { sym::parameter_longname, sym::parameter_shortname, sym::parameter_order };
    auto present = names_of(p);
    for (size_t i = 0; auto* setting : settings) {
        if (!same_value(in_file[i], present[i]))
            set_from_outside(p->box(), setting, in_file[i], present[i]);
        ++i;
    }
}

static t_symbol* long_name_in_file(P* p)
{
    auto name = setting_in_file(p->box(), sym::parameter_longname);
    return name.empty() ? sym::empty : atom_getsym(&name[0]);
}

// Its file has one parameter of each name. Copies within it get a number there, too.
static t_symbol* name_of_copy_in_file(t_param_hub* hub, P* p, t_jpatcher* abstraction)
{
    std::unordered_set<t_symbol*> taken;
    for (auto* other : hub->copy_of(&t_param_set::params))
        if (auto* b = other == p ? nullptr : other->box(); b && b->patcher && abstraction_around(b->patcher) == abstraction)
            taken.insert(long_name_in_file(other));
    auto* name = long_name_in_file(p);
    auto is_taken = [&](t_symbol* candidate) { return candidate != sym::empty && taken.contains(candidate); };
    return is_taken(name) ? numbered_name(name, int32_t(taken.size()), is_taken) : p->longname.load();
}

NamedByDocument::NamedByDocument(P* p)
    : m_parameter(p->in_abstraction && p->box() ? p : nullptr)
    , m_before(names_of(p))
    , m_is_linked(m_parameter ? p->linknames.exchange(0) : 0)
{
}

NamedByDocument::~NamedByDocument()
{
    if (!m_parameter)
        return;
    m_parameter->linknames = m_is_linked;
    if (m_parameter->box())
        keep_names_in_file(m_parameter, m_before);
}

// ---- unique names ---------------------------------------------------------------------------------------------------

static t_symbol* available_name(t_param_hub* hub, P* p)
{
    t_symbol* name = p->longname;
    if (name == sym::empty && p->box())
        name = p->box()->varname;
    if (name == sym::empty)
        name = unused_scripting_name(as_patcher(patcher_around(p->owner)), object_classname(p->owner));
    auto is_taken = [&](t_symbol* candidate) {
        auto* holder = registered(hub, candidate);
        return holder && holder != p && !holder->is_placeholder();
    };
    return is_taken(name) ? numbered_name(name, hashtab_getsize(hub->registry), is_taken) : name;
}

// ---- placeholders ---------------------------------------------------------------------------------------------------

template<auto... Fields> static void copy_fields(const P* from, P* to) { ((to->*Fields = (from->*Fields).load()), ...); }

// The settings of a parameter in an abstraction are those of the file, which may have changed. One that comes back brings its own.
static void inherit_settings(P* old, P* p, bool comes_back)
{
    copy_fields<&P::order, &P::shortname, &P::automation_state, &P::dirty, &P::assignment_text_midi, &P::assignment_text_key,
        &P::assignment_text_macro, &P::mapping_index, &P::fileref_path, &P::fileref_displaypath, &P::fileref_displayname>(old, p);
    if (old->in_abstraction || comes_back)
        return;
    copy_fields<&P::type, &P::type_enable, &P::mmin, &P::mmax, &P::enum_count, &P::lmin, &P::lmax, &P::modmode, &P::modmin,
        &P::modmax, &P::initial_enable, &P::initial_applied, &P::unitstyle, &P::exponent, &P::steps, &P::speedlim, &P::defer,
        &P::units, &P::info, &P::annotation_name, &P::invisible>(old, p);
    p->write(&P::enum_values, old->read(&P::enum_values));
    p->write(&P::initial, old->read(&P::initial));
    p->write(&P::stored_value, old->read(&P::stored_value));
    object_attr_setlong(p, sym::parameter_modmode, p->modmode);
    object_attr_touch(p, sym::parameter_type);
}

// A new parameter takes the place of the placeholder that has its name. One that is only renamed keeps its own settings.
static void succeed_placeholder(t_param_hub* hub, P* placeholder, P* p, bool inherits)
{
    if (inherits && placeholder->bogus == BOGUS_DELETED)
        inherit_settings(placeholder, p, p->initial_applied);
    if (inherits)
        param_hub_substitute_parameter(hub, placeholder, p);
    if (placeholder->box_path != jbox_get_boxpath(p->box()))      // the box that had the name may come back
        keep_names_of_placeholder(hub, placeholder);
    object_free(placeholder);
}

// ---- the load step --------------------------------------------------------------------------------------------------

static void enter_hub(t_param_hub* hub, P* p)
{
    bool is_new = p->hub != hub;
    auto* abstraction = p->box() ? abstraction_around(as_patcher(patcher_around(p->owner))) : nullptr;
    auto names = names_of(p);
    if (is_new && abstraction && p->is_copy)
        names[0] = as_atom(name_of_copy_in_file(hub, p, abstraction));
    if (is_new)
        take_saved_names(hub, p);
    auto* name = available_name(hub, p);
    bool keeps_name = name == p->longname || p->longname == sym::empty;
    if (auto* placeholder = registered(hub, name); placeholder && placeholder != p)
        succeed_placeholder(hub, placeholder, p, is_new && keeps_name);
    unregister_name(hub, p);
    hashtab_store(hub->registry, name, p);
    hashtab_storesym(hub->reverse_registry, p, name);
    p->longname = name;
    if (p->shortname == sym::empty)
        p->shortname = name;
    if (abstraction)
        keep_names_in_file(p, names);
    if (!is_new)
        return;
    p->in_abstraction = abstraction;
    if (p->in_abstraction)
        refresh_box_attributes(p);
    if (!p->update_clock)
        p->update_clock = clock_new_withscheduler(p, param_object_updateclock, scheduler_fromobject(hub->patcher));
    if (p->is_numeric()) {
        p->lval = p->range().quantise(p->range().linear(box_number(p)));
        p->write(&P::automation, { .value = p->lval });
    }
    param_hub_add_parameter(hub, p);
}

// A host applies the initial values itself: automated ones through their defaults, stored ones in its first restore.
static bool needs_initial_value(t_param_hub* hub, const P* p)
{
    if (!p->initial_enable || !hub->device())
        return p->initial_enable;
    return !p->is_automated() && (p->invisible == VISIBILITY_HIDDEN || hub->copy_of(&t_param_set::is_gathered));
}

void param_object_loadfn(P* p)
{
    p->load_qelem.unset();
    auto* top = top_patcher_of(p->owner);
    if (!top || (p->bogus != BOGUS_LIVE && !p->hub))
        return;
    auto* hub = static_cast<t_param_hub*>(param_hub_get(top, 1));
    if (!hub || !hub->patcher) {
        cpost("missing phub in loadfn\n");
        return;
    }
    if (auto* former = p->hub.load(); former && former != hub)
        param_hub_remove_parameter(former, p);
    if (p->hub && registered(hub, p->longname) == p) {
        p->initialized = true;
        return;
    }
    EventContext context(EVENTCONTEXT_REMOTE, p);
    t_symbol *longname = p->longname, *shortname = p->shortname;
    bool has_value = p->initial_applied;
    enter_hub(hub, p);
    p->initialized = true;
    if (!has_value && needs_initial_value(hub, p)) {
        p->initial_applied = true;
        set_owner_value(p, p->read(&P::initial));
    }
    read_automation_state(hub, p);
    if (p->longname != longname)
        object_attr_touch(p, sym::parameter_longname);
    if (p->shortname != shortname)
        object_attr_touch(p, sym::parameter_shortname);
}

namespace {

// The one listener to all patchers that have parameters. If each parameter listened itself, every notification of a patcher with
// thousands of them would be slow.
struct ParameterLoader : kiv::Object {
    void notify(t_symbol*, t_symbol* message, t_jpatcher* patcher, void*)
    {
        if (message != sym::loadbang_parameter)
            return;
        auto boxes = patcher->boxes();
        for (auto* b : boxes | std::views::reverse)      // in the order of the document
            if (auto* p = is_object(b) ? parameter_of(object_of(b)) : nullptr)
                param_object_loadfn(p);
    }
};

}

void queue_parameter_load(P* p)
{
    static auto* loader = kiv::make<ParameterLoader>();
    auto* patcher = as_patcher(patcher_around(p->owner));
    if (!patcher)
        return;
    p->load_qelem.set();
    if (t_object* known = nullptr; object_obex_lookup(patcher, sym::_parameter_loader, &known) != 0) {
        object_obex_storeflags(patcher, sym::_parameter_loader, loader, OBJPTR_DATA);
        object_attach_byptr_register(loader, patcher, sym::nobox);
    }
}

void add_registration_messages(HubClass& c)
{
    kiv::Class<ParameterLoader>("param_loader", sym::nobox).raw<&ParameterLoader::notify>("notify");
    c.on<append_names>(to_hub::appendtodictionary)
        .raw<keep_saved_names>("restorefromdictionary")
        .raw<names_for_box_path>("getnamesforboxpath");
}
