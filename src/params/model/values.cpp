// Reading a box's value, writing it, and reporting its changes.
#include "params/model/values.h"

#include <utility>

#include "core/attributes/attribute.h"
#include "core/base/critical.h"
#include "core/base/thread_state.h"
#include "core/hooks.h"
#include "params/hub/hub.h"
#include "system/events/event_context.h"

int32_t parameter_context(const t_param_object* p)
{
    auto* context = current_eventcontext;
    bool is_own = context && context->object == p && context->variant >= CONTEXT_REPORTING && context->variant <= CONTEXT_IN_BOX;
    return is_own ? context->variant : CONTEXT_NONE;
}

bool is_restoring_preset(t_object* device)
{
    for (auto* context = current_eventcontext; context; context = context->previous)
        if (context->kind == EVENTCONTEXT_REMOTE && context->variant == CONTEXT_RESTORING_PRESET && context->object == device)
            return true;
    return false;
}

static constinit thread_local ValueSetting* innermost_setting = nullptr;

ValueSetting::ValueSetting(t_param_object* p, bool is_from_box, bool reports)
    : in_value_set(is_from_box)
    , value_set_notify(reports)
    , m_parameter(p)
    , m_outer(std::exchange(innermost_setting, this))
{
}

ValueSetting::~ValueSetting() { innermost_setting = m_outer; }

ValueSetting* ValueSetting::of(const t_param_object* p)
{
    auto* setting = innermost_setting;
    while (setting && setting->m_parameter != p)
        setting = setting->m_outer;
    return setting;
}

void keep_stored_value(t_param_object* p, std::span<const t_atom> atoms)
{
    if (p->is_stored() && !atoms.empty())
        p->write(&t_param_object::stored_value, keep_value(atoms));
}

static void notify_value(t_param_object* p)
{
    static auto* linear = class_attr_get(kiv::class_of<t_param_object>, sym::parameter_lval);
    static auto* curved = class_attr_get(kiv::class_of<t_param_object>, sym::parameter_mval);
    object_notify(p, sym::attr_modified, linear);
    object_notify(p, sym::attr_modified, curved);
}

// ---- reading --------------------------------------------------------------------------------------------------------

double box_number(t_param_object* p)
{
    t_atom atom = as_atom(0.0);
    if (ValueSetting::comes_from_box(p)) {
        atom = as_atom(ValueSetting::of(p)->cached_value);
    } else {
        ReceivedAtoms held([&](int32_t* argc, t_atom** argv) { object_getvalueof_ext(p->owner, argc, argv, 0); });
        if (held.argc > 0 && held.argv)
            atom = held.argv[0];
    }
    double value = atom_getfloat(&atom);
    return p->type == PARAMETER_INT || p->type == PARAMETER_ENUM ? std::floor(value) : value;
}

int32_t get_box_value(t_param_object* p, int32_t* argc, t_atom** argv)
{
    if (!p->is_numeric())
        return object_getvalueof_ext(p->owner, argc, argv, 0);
    t_atom value = as_atom(box_number(p));
    return atoms_copyout(argc, argv, 1, &value);
}

// ---- towards the box ------------------------------------------------------------------------------------------------

static void hand_to_box(t_param_object* p, t_atom value)
{
    keep_stored_value(p, { &value, 1 });
    if (ValueSetting::comes_from_box(p)) {
        ValueSetting::of(p)->cached_value = value.f;
        return;
    }
    EventContext context(EVENTCONTEXT_REMOTE, p, CONTEXT_IN_BOX);
    object_setvalueof_ext(p->owner, 1, &value, 0);
}

void write_to_box(t_param_object* p, double linear)
{
    int32_t direction = parameter_context(p);
    if (!p->is_numeric() || direction == CONTEXT_WRITING || direction == CONTEXT_IN_BOX)
        return;
    EventContext context(EVENTCONTEXT_REMOTE, p, CONTEXT_WRITING);
    std::optional<Locked> run_lock;      // a box is freed under its run lock
    if (!on_main_thread())
        run_lock.emplace(hooks.run_lock(p->owner));
    if (!p->valueof_attr)
        return;
    auto range = p->range();
    double value = range.quantise(linear);
    p->lval = value;
    hand_to_box(p, as_atom(range.curved(value)));
    if (auto* attribute = p->valueof_attr.load())
        object_notify(p->owner, sym::attr_modified, attribute);
}

void apply_value(t_param_object* p, double linear)
{
    if (!p->owner || !p->initialized)
        return;
    EventContext context(EVENTCONTEXT_REMOTE, p, parameter_context(p));      // keeps the parameter readable
    write_to_box(p, linear);
    notify_value(p);
}

// ---- from the box ---------------------------------------------------------------------------------------------------

void report_change(t_param_object* p, double linear)
{
    EventContext context(EVENTCONTEXT_REMOTE, p, CONTEXT_REPORTING);
    auto* hub = p->hub.load();
    auto range = p->range();
    bool is_dropped = hub && hub->is_restoring() && !p->accept_during_restore && p->invisible != VISIBILITY_HIDDEN;
    double value = is_dropped ? p->lval.load() : range.constrain(linear);
    if (ValueSetting::comes_from_box(p))      // the box needs an answer even when no update follows
        ValueSetting::of(p)->cached_value = range.curved(p->lval = range.quantise(value));
    if (!hub || is_dropped)
        return;
    {
        std::lock_guard hold(p->lock);
        p->automation.jump(value);
    }
    t_automation_notice notice { parameter_time(p), p->index, float(value), 0, 0 };
    param_object_update(p, true, notice.time);
    if (notice.index >= 0)
        notify_automation_clients(p, &notice);
    report_to_host(hub, p);
}

static void set_number(t_param_object* p, const t_atom& atom)
{
    int32_t direction = parameter_context(p);
    if (direction == CONTEXT_WRITING) {
        hand_to_box(p, as_atom(p->range().clip(atom_getfloat(&atom))));
    } else if (direction == CONTEXT_NONE) {
        keep_stored_value(p, { &atom, 1 });
        report_change(p, p->range().linear(atom_getfloat(&atom)));
    }
}

static int32_t set_blob(t_param_object* p, kiv::Atoms atoms)
{
    if (!p->initialized || (p->type == PARAMETER_FILE && atoms[0].type != ATOM_SYMBOL))
        return 0;
    EventContext context(EVENTCONTEXT_REMOTE, p, CONTEXT_IN_BOX);
    keep_stored_value(p, atoms);
    int32_t count = p->type == PARAMETER_FILE ? 1 : int32_t(atoms.size());
    int32_t result = ValueSetting::comes_from_box(p) ? 0 : object_setvalueof_ext(p->owner, count, atoms.data(), 0);
    if (auto* attribute = p->valueof_attr.load())
        object_notify(p, sym::attr_modified, attribute);
    return result;
}

int32_t set_box_value(t_param_object* p, kiv::Atoms atoms)
{
    if (atoms.empty() || parameter_context(p) == CONTEXT_IN_BOX)
        return 0;
    if (!p->is_numeric())
        return set_blob(p, atoms);
    set_number(p, atoms[0]);
    return 0;
}

void set_owner_value(t_param_object* p, const SharedValue& value)
{
    if (!value)
        return;
    AtomList atoms(int32_t(value->atoms().size()), value->atoms().data());
    object_attr_setvalueof(p->owner, sym::valueof, atoms.size(), atoms.data());
}

// "modified" never moves an automation value, so the host has nothing to hear of it but that a stored value has changed.
void take_modified_value(t_param_object* p)
{
    ValueSetting setting(p, false, p->is_stored());
    Updating updating(p);
    if (p->is_stored()) {
        ReceivedAtoms held([&](int32_t* argc, t_atom** argv) { object_getvalueof_ext(p->owner, argc, argv, 0); });
        keep_stored_value(p, { held.argv, size_t(held.argc) });
    }
    notify_value(p);
}
