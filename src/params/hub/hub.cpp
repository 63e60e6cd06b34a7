// The hub's life, its sets of parameters, and the focus.
#include "params/hub/hub.h"
#include "core/object/extra.h"
#include "core/object/watching.h"

#include <kiv/post.h>

#include <algorithm>

#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/containers/hashtab.h"
#include "params/model/values.h"
#include "params/window/window.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"
#include "patcher/model/patcher.h"
#include "patcherview/view/editing_messages.h"
#include "system/events/event_context.h"
#include "system/events/later.h"

using Parameters = std::vector<t_param_object*>;

static t_param_hub* as_hub(void* x) { return static_cast<t_param_hub*>(static_cast<t_object*>(x)); }

static void send_to_device(t_param_hub* hub, t_symbol* message, t_word argument = 0)
{
    if (auto* device = hub->device())
        object_method(device, message, argument);
}

void read_automation_state(t_param_hub* hub, t_param_object* p)
{
    if (!hub->device() || p->is_placeholder() || p->index < 0)
        return;
    t_atom index = as_atom(p->index.load()), answer = as_atom(0);
    object_method_typed(hub->device(), sym::getparameterstate, 1, &index, &answer);
    object_attr_setlong(p, sym::parameter_automation_state, answer.type == ATOM_LONG ? answer.l : 0);
}

static void read_automation_states(void* x)
{
    auto* hub = as_hub(x);
    for (auto* p : hub->copy_of(&t_param_set::indexed))
        if (is_object(hub) && is_object(p))
            read_automation_state(hub, p);
}

// ---- life -----------------------------------------------------------------------------------------------------------

// A subpatcher has a hub only when one was asked for before the subpatcher had its box.
static void free_inner_hubs(t_param_hub* hub)
{
    auto visit = [](t_jpatcher* inner, void*) -> t_word {
        if (auto* other = as_hub(param_hub_get(inner, 0))) {
            auto parameters = other->copy_of(&t_param_set::params);
            object_obex_chuck(inner, sym::_parameter_hub);
            object_free(other);
            for (auto* p : parameters)
                if (is_object(p))
                    queue_parameter_load(p);
        }
        return 0;
    };
    EventContext context(EVENTCONTEXT_UNKNOWN, hub);
    if (hub->patcher && !hub->patcher->parent())
        hub->patcher->traverse(visit, nullptr);
}

t_param_hub* t_param_hub::create(t_object* patcher)
{
    return is_patcher(patcher) ? kiv::make<t_param_hub>(static_cast<t_jpatcher*>(patcher)) : nullptr;
}

t_param_hub::t_param_hub(t_jpatcher* patcher)
    : patcher(patcher)
    , blob_change_qelem(this, [](void* x) { send_to_device(as_hub(x), sym::blob_changed); })
    , automation_states_qelem(this, read_automation_states)
{
    object_attach_byptr_register(this, patcher, sym::nobox);
    t_object* host = nullptr;
    object_obex_lookup(patcher, sym::pluginterface, &host);
    if (object_attr_getlong(host, sym::plugcontext) == 1) {
        plug_interface = host;
        object_obex_lookup(patcher, sym::plugdevice, &plug_device);
    }
    if (t_dictionary* names = nullptr; object_obex_lookup(patcher, sym::_parameter_names, &names) == 0 && names)
        keep_saved_names(this, names);
    make_parameter_registry(this);
    later<free_inner_hubs>(this);
}

// Frees the placeholders. The other parameters are their boxes' again.
static void leave_patcher(t_param_hub* hub)
{
    if (!hub->patcher)
        return;
    if (is_object(hub->window))
        object_free(std::exchange(hub->window, nullptr));
    std::unique_lock hold(hub->lock);
    auto parameters = std::exchange(hub->current, {}).params;
    hub->gathered = {};
    hub->ramp_list.clear();
    hold.unlock();
    for (auto* p : parameters) {
        p->initialized = false;
        p->hub = nullptr;
        p->index = -1;
        p->is_on_ramp_list = false;
    }
    for (auto* p : std::exchange(hub->placeholders, {}))
        object_free(p);
    hub->focused = nullptr;
    dissolve_parameter_registry(hub);
    object_detach_byptr(hub, std::exchange(hub->patcher, nullptr));
}

void t_param_hub::closed()
{
    leave_patcher(this);
    object_free(std::exchange(saved_names, nullptr));
}

t_object* param_hub_get(void* patcher, int32_t create) noexcept
{
    t_object* hub = nullptr;
    object_obex_lookup(patcher, sym::_parameter_hub, &hub);
    if (!hub && create && (hub = t_param_hub::create(static_cast<t_object*>(patcher))))
        object_obex_store(patcher, sym::_parameter_hub, hub);
    return hub;
}

t_param_hub* hub_of(void* x) { return as_hub(param_hub_get(top_patcher_of(x), 0)); }

// ---- parameters that come and go ------------------------------------------------------------------------------------

t_param_object* t_param_hub::indexed(int32_t index) const
{
    std::lock_guard hold(lock);
    return size_t(index) < current.indexed.size() ? current.indexed[size_t(index)] : nullptr;
}

// A set that waits for its swap gets every change too, or the swap would bring back what has gone.
template<class Change> static void change_sets(t_param_hub* hub, Change change)
{
    std::lock_guard hold(hub->lock);
    change(hub->current);
    if (hub->gathered.is_gathered)
        change(hub->gathered);
}

void param_hub_add_parameter(t_param_hub* hub, t_param_object* p)
{
    change_sets(hub, [&](t_param_set& set) {
        set.params.insert(std::ranges::partition_point(set.params, [&](auto* other) { return other->order < p->order; }), p);
    });
    p->hub = hub;
    object_notify(hub, sym::param_add, p);
}

void param_hub_substitute_parameter(t_param_hub* hub, t_param_object* old, t_param_object* p)
{
    change_sets(hub, [&](t_param_set& set) {
        if (auto place = std::ranges::find(set.indexed, old); place != set.indexed.end()) {
            std::ranges::replace(set.indexed, p, nullptr);
            *place = p;
            p->index = int32_t(place - set.indexed.begin());
        }
        std::ranges::replace(set.files, old, p);
    });
}

void param_hub_remove_parameter(t_param_hub* hub, t_param_object* p)
{
    change_sets(hub, [&](t_param_set& set) {
        std::erase(set.params, p);
        std::erase(set.files, p);
        std::ranges::replace(set.indexed, p, nullptr);
        std::erase(hub->ramp_list, p);
        p->is_on_ramp_list = false;
        p->hub = nullptr;
    });
    std::erase(hub->placeholders, p);
    if (hub->focused == p)
        hub->focused = nullptr;
    unregister_name(hub, p);
    object_notify(hub, sym::param_remove, p);
}

void param_hub_parameter_modified(t_param_hub* hub, t_param_object* p, t_attribute* attribute)
{
    auto* name = attribute->name;
    bool is_linear_value = name == sym::parameter_lval;
    if (name == sym::parameter_order)
        change_sets(hub, [](t_param_set& set) { std::ranges::stable_sort(set.params, is_restored_before); });
    else if (is_linear_value && p->busy == 0)
        report_to_host(hub, p);
    if (auto* setting = ValueSetting::of(p); setting && setting->value_set_notify && (is_linear_value || name == sym::valueof))
        if (p->is_stored() && !hub->is_restoring() && !hub->is_in_setblob && hub->device())
            hub->blob_change_qelem.set();
    t_param_modification modification { p, name, attribute };
    object_notify(hub, sym::param_modify, &modification);
}

// ---- gathering ------------------------------------------------------------------------------------------------------

// With `keeps_own`, the hub's own patcher gets no new indexes and keeps its remotes: only its subpatchers have changed.
static void gather(t_param_hub* hub, int32_t keeps_own)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, hub);
    while (!hub->placeholders.empty()) {
        keep_names_of_placeholder(hub, hub->placeholders.back());
        object_free(hub->placeholders.back());
    }
    t_param_set set { .params = hub->copy_of(&t_param_set::params),
        .indexed = {},
        .files = {},
        .remotes = gather_remotes(hub, keeps_own),
        .is_gathered = true };
    std::ranges::stable_sort(set.params, is_restored_before);
    for (auto* p : set.params) {
        bool is_live = p->bogus == BOGUS_LIVE;
        bool is_left_out = keeps_own && p->index < 0 && patcher_around(p->owner) == hub->patcher;
        bool gets_index = is_live && p->is_numeric() && p->invisible == VISIBILITY_AUTOMATED && !is_left_out;
        p->index = gets_index ? int32_t(set.indexed.size()) : -1;
        if (gets_index)
            set.indexed.push_back(p);
        else if (is_live && p->type == PARAMETER_FILE)
            set.files.push_back(p);
    }
    for (auto* remote : set.remotes)
        object_attach_byptr_register(hub, remote, sym::box);
    std::lock_guard hold(hub->lock);
    hub->gathered = std::move(set);
}

static void swap_sets(t_param_hub* hub)
{
    {
        std::lock_guard hold(hub->lock);
        if (!hub->gathered.is_gathered)
            return;
        hub->current = std::exchange(hub->gathered, {});
    }
    number_remotes(hub->copy_of(&t_param_set::remotes));
    if (hub->device())
        hub->automation_states_qelem.set();
}

void gather_and_swap(t_param_hub* hub)
{
    gather(hub, 0);
    swap_sets(hub);
}

void gather_if_needed(t_param_hub* hub)
{
    if (!hub->copy_of(&t_param_set::is_gathered))
        gather_and_swap(hub);
}

void t_param_hub::notify(t_symbol*, t_symbol* message, void* sender, void*)
{
    if (message == sym::free && sender == patcher) {
        leave_patcher(this);
    } else if (message == sym::free && !forget_freed(message, sender, window)) {
        change_sets(this, [&](t_param_set& set) { std::ranges::replace(set.remotes, static_cast<t_object*>(sender), nullptr); });
    } else if (sender == patcher && message == sym::loadbang_start) {
        free_inner_hubs(this);
    } else if (sender == patcher && message == sym::pupdate) {
        gather(this, 1);
        if (!device())
            swap_sets(this);
    }
}

static void post_entries(const char* title, const Parameters& parameters)
{
    if (!parameters.empty())
        post("==================%s", title);
    for (int32_t i = 0; auto* p : parameters) {
        if (p)
            post("%d: %s (%d) %s", i, p->longname.load()->name, p->order.load(),
                p->is_placeholder()              ? "bogus"
                    : p->bogus == BOGUS_INACTIVE ? "inactive"
                                                 : "");
        else
            post("%d: MISSING or NOGOOD!", i);
        ++i;
    }
}

void post_parameter_listing(t_param_hub* hub)
{
    post_entries("Kiv List", hub->copy_of(&t_param_set::params));
    post_entries("KiL Table", hub->copy_of(&t_param_set::indexed));
}

// ---- the focus ------------------------------------------------------------------------------------------------------

static void clear_focus(t_param_hub* hub)
{
    if (auto* p = std::exchange(hub->focused, nullptr); p && p->focus)
        object_attr_setlong(p, sym::parameter_focus, 0);
}

void give_focus(t_param_hub* hub, t_object* x)
{
    clear_focus(hub);
    auto* p = as_parameter(x);
    if (!p || p->hub != hub)
        return;
    hub->focused = p;
    object_attr_setlong(p, sym::parameter_focus, 1);
    send_to_device(hub, p->index < 0 ? sym::deviceselected : sym::focus, p->index);
}

static void box_clicked(t_param_hub* hub, t_object* box)
{
    if (!is_box(box))
        return;
    auto* x = object_of(as_box(box));
    bool takes_focus = to_box::focusgained.is_answered_by(x);
    if (takes_focus && enabled_parameter_of(x))
        return;
    clear_focus(hub);
    if (auto* view = takes_focus ? nullptr : as_view(jpatcher_get_firstview(as_box(box)->patcher)))
        take_keyboard(view);
    send_to_device(hub, sym::deviceselected);
}

void param_hub_initclass()
{
    HubClass c("param_hub", sym::nobox);
    c.raw<show_parameters_window>("show_window")
        .raw<&t_param_hub::notify>("notify")
        .raw<gather>("gather")
        .raw<param_hub_substitute_parameter>("substitute_curdata")
        .raw<swap_sets>("swap")
        .raw<give_focus>("wantsfocus")
        .raw<box_clicked>("boxclicked")
        .raw<clear_focus>("unselectdevice");
    add_registration_messages(c);
    add_automation_messages(c);
    add_restore_messages(c);
    add_host_queries(c);
    add_remote_messages(c);
    real(c.get())->is_kept_for_senders = true;
}
