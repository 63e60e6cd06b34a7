// The exported functions through which a box reads and sets its parameter.
#include <kiv/attrargs.h>
#include <kiv/jpatcher.h>

#include <algorithm>
#include <array>

#include "core/attributes/access.h"
#include "core/base/thread_state.h"
#include "core/object/extra.h"
#include "params/hub/hub.h"
#include "params/model/box_attributes.h"
#include "params/model/values.h"
#include "patcher/model/patcher.h"
#include "system/events/event_context.h"
#include "system/events/later.h"

// ---- settings by number ---------------------------------------------------------------------------------------------

using InfoNames = std::array<t_symbol*, PARAMETER_INFO_MAPPING_INDEX + 1>;

static const InfoNames& info_names()
{
    static const InfoNames names = [] {
        // clang-format off
        constexpr const char* endings[] = {
            "mval", "type", "type_enable", "order", "longname", "shortname", "mmin", "mmax", "enum", "modmode", "modmin",
            "modmax", "initial_enable", "initial", "initial_editable", "unitstyle", "exponent", "steps", "speedlim", nullptr,
            "units", "info", "focus", "invisible", "automation_value", "automation_state", "modulation_value", "dirty",
            "assignment_text_midi", "assignment_text_key", "assignment_text_macro", "learning_mode", "fileref_path",
            "fileref_displaypath", "fileref_displayname", nullptr, "defer", "mapping_index",
        };
        // clang-format on
        InfoNames made {};
        std::ranges::transform(endings, made.begin(),
            [](const char* ending) { return ending ? gensym((std::string("parameter_") + ending).c_str()) : nullptr; });
        return made;
    }();
    return names;
}

static t_symbol* info_name(int32_t code) { return size_t(code) < info_names().size() ? info_names()[size_t(code)] : nullptr; }

int32_t object_parameter_getinfo(void* x, int32_t code, int32_t* argc, t_atom** argv) noexcept
{
    if (auto* hub = code == PARAMETER_INFO_DEVICE_STATE ? hub_of(x) : nullptr) {
        t_atom state = as_atom(get_device_state(hub));
        return atoms_copyout(argc, argv, 1, &state);
    }
    auto* p = enabled_parameter_of(x);
    return p && argc && argv && info_name(code) ? object_attr_getvalueof(p, info_name(code), argc, argv) : -1;
}

int32_t object_parameter_setinfo(void* x, int32_t code, int32_t argc, t_atom* argv) noexcept
{
    auto* p = enabled_parameter_of(x);
    auto* name = info_name(code);
    if (!p || !name || argc == 0 || !argv)
        return -1;
    return object_attr_attr_getlong(name, p, sym::readonly) ? 0 : object_attr_setvalueof(p, name, argc, argv);
}

// A document holds the names of all its parameters. What else is set in an abstraction belongs to that one's file.
static void mark_document(const t_param_object* p, int32_t code)
{
    bool is_name = code == PARAMETER_INFO_LONGNAME || code == PARAMETER_INFO_SHORTNAME || code == PARAMETER_INFO_ORDER;
    auto* patcher = as_patcher(patcher_around(p->owner));
    jpatcher_dirty_propagate(is_name && p->in_abstraction ? jpatcher_get_toppatcher(patcher) : patcher);
}

static bool changes_document(const t_param_object* p, int32_t code)
{
    switch (code) {
    case PARAMETER_INFO_VALUE:
    case PARAMETER_INFO_INITIAL_EDITABLE:
    case PARAMETER_INFO_FOCUS:
    case PARAMETER_INFO_AUTOMATION_STATE:
    case PARAMETER_INFO_DIRTY:
    case PARAMETER_INFO_ASSIGNMENT_MIDI:
    case PARAMETER_INFO_ASSIGNMENT_KEY:
    case PARAMETER_INFO_ASSIGNMENT_MACRO:
    case PARAMETER_INFO_LEARNING_MODE:
    case PARAMETER_INFO_FILEREF_DISPLAYPATH:
    case PARAMETER_INFO_FILEREF_DISPLAYNAME: return false;
    case PARAMETER_INFO_INITIAL: return p->initial_enable;
    default: return true;
    }
}

int32_t object_parameter_notify(void* x, t_symbol*, t_symbol* message, void* sender, void* data, t_parameter_info* info) noexcept
{
    if (info)
        *info = { -1, 0, nullptr };
    auto* p = as_parameter(sender);
    if (p && message == sym::devicestatechanged) {
        t_atom state = as_atom(int32_t(reinterpret_cast<t_word>(data)));
        if (info && atoms_copyout(&info->argc, &info->argv, 1, &state) == 0)
            info->code = PARAMETER_INFO_DEVICE_STATE;
        return 1;
    }
    if (!p || message != sym::attr_modified)
        return 0;
    auto* name = static_cast<t_attribute*>(data)->name;
    auto code = int32_t(std::ranges::find(info_names(), name) - info_names().begin());
    if (!info_name(code) || code == PARAMETER_INFO_TYPE_ENABLE)
        return 0;
    if (info) {
        info->code = code;
        object_attr_getvalueof(p, name, &info->argc, &info->argv);
    }
    if (changes_document(p, code) && p->hub)      // until it is registered, the parameter is still being made
        mark_document(p, code);
    if (code != PARAMETER_INFO_VALUE)
        object_attr_touch(x, published_name(name));
    return 1;
}

int32_t object_parameter_dictionary_process(void* x, t_dictionary* d) noexcept { return attr_dictionary_process(x, d); }

// ---- the parameter's state ------------------------------------------------------------------------------------------

int32_t object_parameter_is_automated(void* x) noexcept
{
    auto* p = enabled_parameter_of(x);
    return p && p->is_automated();
}

int32_t object_parameter_is_initialized(void* x) noexcept
{
    auto* p = enabled_parameter_of(x);
    return p && p->initialized;
}

int32_t object_parameter_is_plugged(void* x) noexcept
{
    auto* p = as_parameter(x);
    return plug_device_of(p ? p->owner.load() : x) != nullptr;
}

int32_t object_parameter_wants_focus(void* x) noexcept
{
    auto* p = enabled_parameter_of(x);
    if (!p || !p->hub)
        return -1;
    give_focus(p->hub, p);
    return 0;
}

static t_object* device_of(const t_param_object* p)
{
    auto* hub = p->hub.load();
    return hub ? hub->device() : nullptr;
}

void object_parameter_contextmenu_items(void* x, int32_t* count, t_symbol** items, char* checks, int32_t capacity) noexcept
{
    *count = 0;
    if (auto* p = enabled_parameter_of(x); p && p->is_automated() && device_of(p))
        object_method(device_of(p), sym::contextmenu_items, p->index.load(), count, items, checks, capacity);
}

void object_parameter_contextmenu_action(void* x, int32_t item) noexcept
{
    if (auto* p = enabled_parameter_of(x); p && p->is_automated() && device_of(p))
        object_method(device_of(p), sym::contextmenu_action, p->index.load(), item);
}

// ---- values ---------------------------------------------------------------------------------------------------------

static t_param_object* parameter_with_value(void* x)
{
    auto* p = parameter_of(x);
    return p && p->valueof_attr ? p : nullptr;
}

static void begin_gesture(const t_param_object* p)
{
    constexpr auto tell = [](t_object* device) { object_method(device, sym::begingesture); };
    auto* device = device_of(p);
    if (device && systhread_ismainthread())
        tell(device);
    else if (device)
        later<tell>(device);
}

static int32_t exchange_number(t_param_object* p, int32_t which, double& normalised, double& value)
{
    auto range = p->range();
    bool takes_value = which == PARAMETER_SET_VALUE || which == PARAMETER_SET_VALUE_FROM_BOX;
    if (which != PARAMETER_READ) {
        double wanted = takes_value ? value : range.from_normalised(normalised);
        if (parameter_context(p) == CONTEXT_IN_BOX) {
            if (takes_value)
                normalised = range.to_normalised(value);
            value = wanted;
            return -1;
        }
        report_change(p, range.linear(wanted));
    }
    normalised = range.fraction(p->lval);
    value = box_number(p);
    return 0;
}

static int32_t exchange_blob(t_param_object* p, int32_t which, double& normalised, double& value)
{
    normalised = 0;
    if (which == PARAMETER_SET_NORMALISED || which == PARAMETER_SET_NORMALISED_FROM_BOX)
        return -1;
    if (which == PARAMETER_READ)
        value = object_attr_getfloat(p->owner, sym::valueof);
    else
        object_attr_setfloat(p->owner, sym::valueof, float(value));
    return 0;
}

int32_t object_parameter_value_set(void* x, int32_t which, double* normalised, t_parameter_value* value, int32_t report) noexcept
{
    auto* p = parameter_with_value(x);
    if (!p || which < PARAMETER_SET_NORMALISED || which > PARAMETER_SET_VALUE_FROM_BOX)
        return 0;
    EventContext context(EVENTCONTEXT_REMOTE, p, parameter_context(p));      // keeps the parameter readable
    if (parameter_context(p) == CONTEXT_NONE && which != PARAMETER_READ)
        begin_gesture(p);
    ValueSetting setting(p, which >= PARAMETER_SET_NORMALISED_FROM_BOX, report);
    double part = normalised ? *normalised : 0, number = value ? value->value : 0;
    int32_t result = (p->is_numeric() ? exchange_number : exchange_blob)(p, which, part, number);
    if (normalised)
        *normalised = part;
    if (value)
        value->value = number;
    return result;
}

static int32_t set_atoms(void* x, int32_t argc, t_atom* argv, int32_t report, bool is_from_box)
{
    auto* p = parameter_with_value(x);
    if (!p)
        return 0;
    if (p->is_numeric() && argc > 0 && argv) {
        t_parameter_value value { atom_getfloat(argv) };
        return object_parameter_value_set(
            x, is_from_box ? PARAMETER_SET_VALUE_FROM_BOX : PARAMETER_SET_VALUE, nullptr, &value, report);
    }
    ValueSetting setting(p, is_from_box, report);
    return object_attr_setvalueof(x, sym::valueof, argc, argv);
}

int32_t object_parameter_value_setvalueof(void* x, int32_t argc, t_atom* argv, int32_t report) noexcept
{
    return set_atoms(x, argc, argv, report, false);
}

int32_t object_parameter_value_setvalueof_nonotify(void* x, int32_t argc, t_atom* argv, int32_t report) noexcept
{
    return set_atoms(x, argc, argv, report, true);
}

static int32_t take_present_value(void* x, int32_t report, bool is_from_box)
{
    auto* p = parameter_with_value(x);
    if (!p)
        return 0;
    if (p->type == PARAMETER_FILE) {
        ValueSetting setting(p, false, report);
        object_notify(p, sym::attr_modified, p->valueof_attr);
        return 0;
    }
    ReceivedAtoms value([&](int32_t* argc, t_atom** argv) { get_box_value(p, argc, argv); });
    if (value.argc <= 0)
        return 0;
    if (p->initialized && !is_restoring_preset(device_of(p)))
        begin_gesture(p);
    set_atoms(x, value.argc, value.argv, report, is_from_box);
    return 0;
}

int32_t object_parameter_value_changed(void* x, int32_t report) noexcept { return take_present_value(x, report, false); }
int32_t object_parameter_value_changed_nonotify(void* x, int32_t report) noexcept { return take_present_value(x, report, true); }

int32_t object_parameter_value_getvalueof(void* x, int32_t* argc, t_atom** argv) noexcept
{
    return object_attr_getvalueof(x, sym::valueof, argc, argv);
}

int32_t object_parameter_value_get(void* x, int32_t source, int32_t scaling, double* value) noexcept
{
    auto* p = parameter_with_value(x);
    if (!p) {
        *value = 0;
    } else if (source != PARAMETER_SOURCE_MODULATION) {
        double linear = source == PARAMETER_SOURCE_AUTOMATION ? p->read(&t_param_object::automation).value : p->lval.load();
        if (scaling == PARAMETER_SCALE_NORMALISED)
            *value = p->range().fraction(linear);
        else
            *value = scaling == PARAMETER_SCALE_CURVED ? p->range().curved(linear) : linear;
    }
    return 0;
}

int32_t object_parameter_current_to_initial(void* x) noexcept
{
    if (!x)
        return 0;
    auto* p = enabled_parameter_of(x);
    if (!p)
        return -1;
    ReceivedAtoms value([&](int32_t* argc, t_atom** argv) { get_box_value(p, argc, argv); });
    if (value.argc > 0)
        object_attr_setvalueof(p->valueof_attr, sym::parameter_initial, value.argc, value.argv);
    return 0;
}
