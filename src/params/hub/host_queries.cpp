// What a host asks a hub about its parameters, and the states that it gives them. Most messages name a parameter by its index. A
// bad index answers -1, and leaves neutral values in the results.
#include <kiv/post.h>
#include <kiv/scheduler.h>

#include <algorithm>

#include "params/hub/hub.h"
#include "params/model/values.h"
#include "patcher/model/patcher.h"
#include "system/events/event_context.h"

using P = t_param_object;

// Calls the function with the indexed parameter, which stays readable meanwhile.
template<class Use> static int32_t with_parameter(t_param_hub* hub, int32_t index, Use use)
{
    EventContext context(EVENTCONTEXT_REMOTE, hub);
    auto* p = hub->indexed(index);
    if (!p)
        return -1;
    use(p);
    return 0;
}

template<class T, class Read> static int32_t get_one(t_param_hub* hub, int32_t index, T* result, T neutral, Read read)
{
    if (!result)
        return -1;
    *result = neutral;
    return with_parameter(hub, index, [&](P* p) { *result = T(read(p)); });
}

template<class A, class B, class Read> static int32_t get_two(t_param_hub* hub, int32_t index, A* first, B* second, Read read)
{
    if (!first || !second)
        return -1;
    *first = 0;
    *second = 0;
    return with_parameter(hub, index, [&](P* p) {
        auto [a, b] = read(p);
        *first = A(a);
        *second = B(b);
    });
}

// ---- parameters by index --------------------------------------------------------------------------------------------

static void get_count(t_param_hub* hub, int32_t* count)
{
    gather_if_needed(hub);
    std::lock_guard hold(hub->lock);
    *count = int32_t(hub->current.indexed.size());
}

template<auto Name> static int32_t get_name(t_param_hub* hub, int32_t index, const char** text)
{
    return get_one<const char*>(hub, index, text, nullptr, [](P* p) { return (p->*Name).load()->name; });
}

static int32_t get_type(t_param_hub* hub, int32_t index, int32_t* type)
{
    return get_one(hub, index, type, -1, [](P* p) { return p->type.load(); });
}

static int32_t get_modulation_mode(t_param_hub* hub, int32_t index, int32_t* mode)
{
    return get_one(hub, index, mode, 0, [](P* p) { return p->reported_modmode(); });
}

static int32_t get_range(t_param_hub* hub, int32_t index, float* low, float* high)
{
    return get_two(hub, index, low, high, [](P* p) { return std::pair(p->range().low, p->range().high); });
}

static int32_t get_modulation_range(t_param_hub* hub, int32_t index, float* low, float* high)
{
    return get_two(hub, index, low, high, [](P* p) { return std::pair(p->modmin.load(), p->modmax.load()); });
}

static int32_t get_default(t_param_hub* hub, int32_t index, float* value, int32_t* has_initial)
{
    return get_two(hub, index, value, has_initial, [](P* p) {
        auto initial = p->initial_enable ? p->read(&P::initial) : nullptr;
        return std::pair(p->range().linear(initial ? atom_getfloat(initial->atoms().data()) : p->lval.load()), 1);
    });
}

static int32_t get_value(t_param_hub* hub, int32_t index, float* value)
{
    return with_parameter(hub, index, [&](P* p) {
        if (value && !p->is_placeholder())
            *value = float(p->read(&P::automation).value);
    });
}

static int32_t get_value_text(t_param_hub* hub, int32_t index, double value, const char** text)
{
    return get_one<const char*>(hub, index, text, "", [&](P* p) {
        parameter_value_to_text(p, value, p->text);
        return p->text;
    });
}

static int32_t get_text_value(t_param_hub* hub, int32_t index, float* value, const char* text)
{
    return get_one(hub, index, value, 0.0f, [&](P* p) { return parameter_text_to_value(p, text ? text : ""); });
}

static void get_named_parameter(t_param_hub* hub, t_symbol* name, t_object** found)
{
    std::lock_guard hold(hub->lock);
    auto place = std::ranges::find_if(hub->current.indexed, [&](P* p) { return p && p->longname == name; });
    *found = place == hub->current.indexed.end() ? nullptr : *place;
}

// ---- what the host says of parameters and of the device -------------------------------------------------------------

static int32_t with_bits(int32_t word, int32_t bits, int32_t are_set) { return are_set ? word | bits : word & ~bits; }

static void set_automation_state(t_param_hub* hub, int32_t index, int32_t bits, int32_t are_set)
{
    with_parameter(hub, index,
        [&](P* p) { object_attr_setlong(p, sym::parameter_automation_state, with_bits(p->automation_state, bits, are_set)); });
}

static void set_assignment(t_param_hub* hub, int32_t index, int32_t kind, const char* text)
{
    t_symbol* attributes[] = { sym::parameter_assignment_text_midi, sym::parameter_assignment_text_key,
        sym::parameter_assignment_text_macro };
    if (kind >= 1 && kind <= int32_t(std::size(attributes)))
        with_parameter(hub, index, [&](P* p) { object_attr_setsym(p, attributes[kind - 1], gensym(text ? text : "")); });
}

static void set_device_state(t_param_hub* hub, int32_t bits, int32_t are_set)
{
    int32_t state = with_bits(hub->device_state, bits, are_set);
    if (std::exchange(hub->device_state, state) == state)
        return;
    EventContext context(EVENTCONTEXT_REMOTE, hub);
    for (auto* p : hub->copy_of(&t_param_set::params))
        object_notify(p, sym::devicestatechanged, reinterpret_cast<void*>(t_word(state)));
}

int32_t get_device_state(t_param_hub* hub)
{
    auto* question = sym::getdevicestate;
    if (t_atom answer = as_atom(0); hub->device() && object_method_typed(hub->device(), question, 0, nullptr, &answer) == 0)
        hub->device_state = atom_getlong(&answer);
    else if (hub->plug_device && !hub->device())
        object_warn(nullptr, "method %s called on invalid object", question->name);
    return hub->device_state;
}

static void set_sample_rate(t_param_hub* hub, double rate)
{
    hub->sample_rate = rate;
    hub->sample_milliseconds = 1000 / rate;
}

static int32_t has_gathered(t_param_hub* hub) { return hub->copy_of(&t_param_set::is_gathered); }
static t_scheduler* get_scheduler(t_param_hub* hub) { return hub->patcher ? scheduler_fromobject(hub->patcher) : nullptr; }

// ---- automapping ----------------------------------------------------------------------------------------------------

static void get_highest_mapping(t_param_hub* hub, int32_t* highest)
{
    std::lock_guard hold(hub->lock);
    *highest = 0;
    for (auto* p : hub->current.params)
        *highest = std::max(*highest, p->mapping_index.load());
}

void has_mapping(t_param_hub* hub, int32_t key, int32_t* exists)
{
    std::lock_guard hold(hub->lock);
    *exists = std::ranges::any_of(hub->current.params, [&](P* p) { return p->mapping_index == key; });
}

static void get_mappings(t_param_hub* hub, int32_t start, int32_t count, int32_t fill, int32_t* indexes)
{
    std::lock_guard hold(hub->lock);
    std::fill_n(indexes, count, fill);
    for (auto* p : hub->current.params)
        if (int64_t place = int64_t(p->mapping_index) - start; place >= 0 && place < count)
            indexes[place] = p->index;
}

// ---- file references ------------------------------------------------------------------------------------------------

static void get_file_count(t_param_hub* hub, int32_t* count)
{
    gather_if_needed(hub);
    *count = int32_t(hub->copy_of(&t_param_set::files).size());
}

static void get_file_name(t_param_hub* hub, int32_t number, const char** text)
{
    std::lock_guard hold(hub->lock);
    auto& files = hub->current.files;
    *text = size_t(number) < files.size() ? files[size_t(number)]->longname.load()->name : "";
}

static P* file_parameter(t_param_hub* hub, t_symbol* name)
{
    std::lock_guard hold(hub->lock);
    auto found = std::ranges::find_if(hub->current.files, [&](P* p) { return p->longname == name; });
    return found == hub->current.files.end() ? nullptr : *found;
}

static void open_file(t_param_hub* hub, t_symbol* name, t_symbol* display_name, t_symbol* display_path, t_symbol* path)
{
    auto* p = file_parameter(hub, name);
    if (!p || !display_name || !display_path || !path)
        return;
    EventContext context(EVENTCONTEXT_REMOTE, p, CONTEXT_SETTING_FILE);
    object_attr_setsym(p, sym::parameter_fileref_path, path);
    object_attr_setsym(p, sym::parameter_fileref_displaypath, display_path);
    object_attr_setsym(p, sym::parameter_fileref_displayname, display_name);
    if (auto value = keep_value(atoms_of(path)); !collect_for_restore(hub, p, value))
        set_owner_value(p, value);
}

static void clear_file(t_param_hub* hub, t_symbol* name) { open_file(hub, name, sym::empty, sym::empty, sym::empty); }

static void set_file_progress(t_param_hub* hub, t_symbol* name, int32_t progress)
{
    if (auto* p = file_parameter(hub, name))
        object_attr_setlong(p->owner, sym::filerefprogress, progress);
}

static void get_file_decode_mode(t_param_hub* hub, t_symbol* name, int32_t* mode)
{
    if (auto* p = file_parameter(hub, name))
        *mode = object_attr_getlong(p->owner, sym::decodemode);
}

void add_host_queries(HubClass& c)
{
    c.raw<get_count>("getparamcount")
        .raw<get_name<&P::longname>>("getparamname")
        .raw<get_name<&P::shortname>>("getparamshortname")
        .raw<get_type>("getparamtype")
        .raw<get_range>("getparamvaluerange")
        .raw<get_modulation_mode>("getparammodmode")
        .raw<get_modulation_range>("getparammodrange")
        .raw<get_default>("getparamdefault")
        .raw<get_value>("getparamvalue")
        .raw<get_value_text>("getparamvaluestring")
        .raw<get_text_value>("getstringparamvalue")
        .raw<get_named_parameter>("getnamedparameter")
        .raw<set_automation_state>("paramautomationstate")
        .raw<set_assignment>("assignment_changed")
        .raw<set_device_state>("devicestate")
        .raw<get_device_state>("getdevicestate")
        .raw<set_sample_rate>("setsr")
        .raw<has_gathered>("has_gathered")
        .raw<get_scheduler>("getscheduler")
        .raw<get_highest_mapping>("getmaxautomappingindex")
        .raw<has_mapping>("automappingindexexists")
        .raw<get_mappings>("getautomappingindices")
        .raw<get_file_count>("getfilerefcount")
        .raw<get_file_name>("getfilerefname")
        .raw<open_file>("openfileref")
        .raw<clear_file>("clearfileref")
        .raw<set_file_progress>("filerefprogress")
        .raw<get_file_decode_mode>("filerefdecodemode");
}
