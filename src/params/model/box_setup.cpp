// Giving box classes the attribute "parameter_enable", and turning parameter mode on and off. A box whose mode is off costs
// nothing more than one without a value, unless its document has settings for it.
#include <kiv/attrargs.h>
#include <kiv/convenience.h>
#include <kiv/post.h>

#include "core/base/critical.h"
#include "core/containers/dictionary.h"
#include "core/hooks.h"
#include "core/object/extra.h"
#include "params/hub/hub.h"
#include "params/model/box_attributes.h"
#include "patcher/model/patcher.h"

// ---- the settings that a parameter starts with ----------------------------------------------------------------------

// A copy of the settings in the dictionary of the box that is being made, or null.
static t_dictionary* copy_saved_settings()
{
    auto* thing = sym::hash_D->thing;
    if (!object_classname_compare(thing, sym::dictionary))
        return nullptr;
    auto* box = static_cast<t_dictionary*>(thing);
    auto* of_object = dictionary_in(box, sym::saved_object_attributes);
    dictionary_deleteentry(of_object ? of_object : box, sym::valueof);
    auto* saved = dictionary_in(dictionary_in(box, sym::saved_attribute_attributes), sym::valueof);
    if (!saved)
        return nullptr;
    auto* copy = dictionary_clone(saved);
    if (t_atom limit; dictionary_getatom(saved, sym::parameter_speedlim, &limit) == 0 && limit.type == ATOM_LONG && limit.l == 0)
        dictionary_appendfloat(saved, sym::parameter_speedlim, 1);      // older documents wrote this for "no choice"
    return copy;
}

static int32_t starting_type(t_class* c)
{
    auto* type = static_cast<const int32_t*>(class_extra_lookup(c, sym::paramtype));
    return type ? *type : PARAMETER_BLOB;
}

static t_dictionary* with_type(t_dictionary* settings, t_object* x, int32_t type)
{
    if (!dictionary_hasentry(settings, sym::parameter_type))
        dictionary_appendlong(settings, sym::parameter_type, type);
    if (object_class(x)->flags & CLASS_FLAG_PARAMETER && !dictionary_hasentry(settings, sym::parameter_type_enable))
        dictionary_appendlong(settings, sym::parameter_type_enable, 2);
    return settings;
}

static void object_parameter_initfromclass(t_object* x)
{
    if (auto* saved = make_extra(x) ? copy_saved_settings() : nullptr)
        object_obex_store(x, sym::_parameter_dictionary, with_type(saved, x, starting_type(object_class(x))));
}

int32_t object_parameter_init(void* word, int32_t type) noexcept
{
    auto* x = static_cast<t_object*>(word);
    if (!make_extra(x))
        return -1;
    if (parameter_of(x))
        return 0;
    auto* saved = copy_saved_settings();
    object_obex_store(x, sym::_parameter_dictionary, with_type(saved ? saved : dictionary_new(), x, type));
    return 0;
}

static t_dictionary* take_starting_settings(t_object* x)
{
    t_dictionary* settings = nullptr;
    object_obex_lookup(x, sym::_parameter_dictionary, &settings);
    if (!settings)
        return with_type(dictionary_new(), x, starting_type(object_class(x)));
    object_obex_chuck(x, sym::_parameter_dictionary);
    if (auto* patcher = as_patcher(patcher_around(x)); patcher && !patcher->arguments.empty()) {
        auto& arguments = patcher->arguments;
        DictionaryWalk walk(settings);
        while (auto* entry = walk.next())
            dictionary_getatoms_poundargs(settings, entry->key, int32_t(arguments.size()), arguments.data(), nullptr, nullptr);
    }
    return settings;
}

// The type decides what the other settings may be, and each end of the range limits the other.
static void apply_starting_settings(t_param_object* p, t_dictionary* settings)
{
    auto take = [&](t_symbol* key, double usual) {
        auto atoms = entry_atoms(settings, key);
        double value = atoms.empty() ? usual : atom_getfloat(&atoms[0]);
        dictionary_deleteentry(settings, key);
        return value;
    };
    object_attr_setfloat(p, sym::parameter_linknames, float(take(sym::parameter_linknames, 0)));
    object_attr_setfloat(p, sym::parameter_type, float(take(sym::parameter_type, PARAMETER_BLOB)));
    set_parameter_range(p, take(sym::parameter_mmin, p->mmin), take(sym::parameter_mmax, p->mmax));
    attr_dictionary_process(p, settings);
}

static t_param_object* create_parameter(t_object* x)
{
    auto* p = make_extra(x) ? t_param_object::create(x) : nullptr;
    if (!p) {
        object_error(x, "%s: could not create parameter object", object_classname(x)->name);
        return nullptr;
    }
    auto* settings = take_starting_settings(x);
    apply_starting_settings(p, settings);
    object_free(settings);
    object_attach_byptr_register(p, x, sym::box);
    if (auto* box = p->box(); box && box != x)      // for its scripting name
        object_attach_byptr_register(p, box, sym::box);
    object_obex_storeflags(x, sym::_parameter, p, OBJPTR_DATA);
    return p;
}

// ---- parameter mode -------------------------------------------------------------------------------------------------

static void turn_on(t_object* x, t_param_object* p)
{
    if (!p->valueof_attr)
        add_box_attributes(p);
    if (p->bogus != BOGUS_LIVE) {
        object_attach_byptr(x, p);
        object_attr_setlong(p, sym::parameter_bogus, BOGUS_LIVE);
    }
    if (!p->initialized) {
        set_scripting_name(p, {});
        queue_parameter_load(p);
    }
    refresh_box_attributes(p);
}

static void turn_off(t_object* x, t_param_object* p)
{
    remove_published_attributes(x);
    object_attr_setlong(p, sym::parameter_bogus, BOGUS_INACTIVE);
    object_parameter_free(x);
}

int32_t object_parameter_free(void* x) noexcept
{
    Locked run_lock(hooks.run_lock(static_cast<t_object*>(x)));      // a host's thread may be writing the value
    if (auto* p = parameter_of(x)) {
        object_detach_byptr(x, p);
        p->valueof_attr = nullptr;
    }
    object_deleteattr(x, sym::valueof);
    return 0;
}

static int32_t get_mode(t_object* x)
{
    auto* p = parameter_of(x);
    return p ? p->enabled.load() : 0;
}

static void set_mode(t_object* x, kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    int32_t mode = atom_getlong(&atoms[0]);
    Locked run_lock(hooks.run_lock(x));      // a clock may be changing it, too
    auto* p = parameter_of(x);
    if (!p && mode != 0)
        p = create_parameter(x);
    if (!p)
        return;
    p->enabled = uint8_t(mode);
    if (p->enabled)
        turn_on(x, p);
    else
        turn_off(x, p);
}

int32_t class_parameter_init(t_class* c) noexcept
{
    kiv::Members<t_object>(c)
        .attribute<get_mode, set_mode>("parameter_enable", 0, sym::char_)
        .about({ .label = "Parameter Mode Enable", .category = "Parameter", .style = "onoff", .marks = "order save" });
    return 0;
}

void set_parameter_hooks()
{
    hooks.set_up_parameter_class = [](t_class* c) { class_parameter_init(c); };
    hooks.set_up_parameter = object_parameter_initfromclass;
}
