// The life of a parameter object, and what it hears from its box.
#include "params/model/parameter.h"

#include <kiv/contents.h>
#include <kiv/scheduler.h>

#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/object/extra.h"
#include "params/hub/hub.h"
#include "params/model/box_attributes.h"
#include "params/model/values.h"
#include "params/params.h"
#include "params/window/colors.h"
#include "patcher/box/box.h"
#include "patcher/settings/labels.h"
#include "patcherview/editing/controller.h"

template<void (*Function)(t_param_object*)> static void with_parameter(void* x)
{
    Function(static_cast<t_param_object*>(static_cast<t_object*>(x)));
}

t_param_object::t_param_object(t_object* owner)
    : owner(owner)
    , load_qelem(this, with_parameter<param_object_loadfn>)
    , update_qelem(this, with_parameter<param_object_deferredupdate>)
{
    object_obex_storeflags(this, sym::hash_S, scheduler_fromobject(owner), OBJPTR_DATA);
    set_extra_flags(this, Extra::ATTACHED_TO_ITSELF);
    initial_applied = box_comes_back();
    is_copy = box_is_copy() && !box_comes_back();
    object_attach_byptr_register(owner, this, sym::nobox);
}

void t_param_object::closed()
{
    initialized = false;
    if (auto* registered_in = hub.load())
        param_hub_remove_parameter(registered_in, this);
    if (auto* x = owner.exchange(nullptr)) {
        object_parameter_free(x);
        object_obex_chuck(x, sym::_parameter);
    }
}

bool t_param_object::is_stored() const
{
    return is_numeric() ? invisible == VISIBILITY_STORED_ONLY : type == PARAMETER_BLOB && invisible != VISIBILITY_HIDDEN;
}

int32_t t_param_object::reported_modmode() const
{
    int32_t mode = modmode;
    return type == PARAMETER_FLOAT || (type == PARAMETER_INT && mode == MODULATION_ABSOLUTE) ? mode : MODULATION_NONE;
}

ParameterRange t_param_object::range() const
{
    if (type == PARAMETER_ENUM)
        return { 0, enum_count - 1.0, exponent, 0, true };
    return { mmin, mmax, exponent, steps, type == PARAMETER_INT };
}

t_jbox* t_param_object::box() const { return box_of(owner); }

// ---- notifications --------------------------------------------------------------------------------------------------

static bool is_replacing_boxes(t_jpatcher* patcher)
{
    if (!patcher || !is_object(patcher->controller))
        return false;
    const char* label = nullptr;
    localize_lookup(sym::transactions, sym::replace, &label);
    return static_cast<t_jpatchercontroller*>(patcher->controller)->transaction_name() == label;
}

// A registered parameter outlives its box as a placeholder, which the hub frees. Any other goes with the box.
static void lose_box(t_param_object* p)
{
    auto* hub = p->hub.load();
    if (!hub) {
        object_free(p);
        return;
    }
    t_object* x = p->owner;
    auto* box = p->box();
    int32_t state = is_replacing_boxes(as_patcher(patcher_around(x))) ? BOGUS_REPLACED : BOGUS_DELETED;
    p->box_path = jbox_get_boxpath(box);
    object_detach_byptr(p, x);
    object_detach_byptr(p, box);
    object_detach_byptr(x, p);
    object_obex_chuck(x, sym::_parameter);
    p->valueof_attr = nullptr;
    p->owner = nullptr;
    hub->placeholders.push_back(p);
    object_attr_setlong(p, sym::parameter_bogus, state);
}

void t_param_object::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    auto* attribute = static_cast<t_attribute*>(data);
    if (sender == this) {
        if (auto* registered_in = hub.load(); registered_in && message == sym::attr_modified)
            param_hub_parameter_modified(registered_in, this, attribute);
    } else if (message == sym::attr_modified) {
        if (attribute->name == sym::varname && linknames && !setting_varname && valueof_attr && box())
            object_attr_setsym(valueof_attr, sym::parameter_longname, box()->varname);
    } else if (sender == owner && message == sym::modified) {
        take_modified_value(this);
    } else if (sender == owner && message == sym::free) {
        lose_box(this);
    }
}

template<int32_t Change> static t_object* count_automation_client(t_param_object* p)
{
    p->autoclient_count += Change;
    return p;
}

// ---- finding parameters and their surroundings ----------------------------------------------------------------------

t_param_object* parameter_of(void* x)
{
    t_param_object* p = nullptr;
    object_obex_lookup(x, sym::_parameter, &p);
    return p;
}

t_param_object* enabled_parameter_of(void* x)
{
    auto* p = parameter_of(x);
    return p && p->enabled ? p : nullptr;
}

t_object* plug_device_of(void* x)
{
    t_object* device = nullptr;
    object_obex_lookup(top_patcher_of(x), sym::plugdevice, &device);
    return is_object(device) ? device : nullptr;
}

bool is_host_ostrin() { return reinterpret_cast<t_word>(sym::host_flag->thing) == 1; }

RestoringPlace restoring_place(const t_param_object* p) { return { p->order, p->longname.load()->name }; }

bool is_restored_before(const t_param_object* a, const t_param_object* b) { return restoring_place(a) < restoring_place(b); }

void param_object_initclass()
{
    {
        kiv::Class<t_param_object> c("param_object", sym::nobox);
        c.raw<&t_param_object::notify>("notify")
            .raw<notify_automation_clients>("param_automate")
            .raw<notify_modulation_clients>("param_modulate")
            .raw<count_automation_client<1>>("parameter_autoclient_add")
            .raw<count_automation_client<-1>>("parameter_autoclient_remove");
        add_parameter_settings(c.get());
        real(c.get())->is_kept_for_senders = true;
    }
    parameter_attribute_initclass();
    set_parameter_hooks();
    param_global_initclass();
    param_hub_initclass();
    param_tester_initclass();
}
