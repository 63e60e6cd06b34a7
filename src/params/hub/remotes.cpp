// Remotes: the "ostrin.remote~" objects of a device, through which it plays parameters of its host. They enter the top-level
// patcher's "_remote_hash" themselves; the hub numbers them for the host, and keeps their order from one session to the next.
#include <kiv/jpatcher.h>

#include <algorithm>
#include <functional>
#include <iterator>

#include "core/containers/dictionary.h"
#include "core/containers/hashtab.h"
#include "core/object/extra.h"
#include "params/hub/hub.h"
#include "patcher/box/box.h"
#include "patcher/model/patcher.h"

using Remotes = std::vector<t_object*>;

static Remotes entered_remotes(t_param_hub* hub)
{
    t_hashtab* table = nullptr;
    object_obex_lookup(hub->patcher, sym::_remote_hash, &table);
    Remotes remotes;
    for (auto* entry : entries(table))
        if (is_object(entry->value))
            remotes.push_back(entry->value);
    return remotes;
}

static Remotes current_remotes(t_param_hub* hub)
{
    auto remotes = hub->copy_of(&t_param_set::remotes);
    std::erase(remotes, nullptr);
    return remotes;
}

static int32_t last_index(t_object* remote) { return object_attr_getlong(remote, sym::lastindex); }

// Remotes that never had an index, -1, come last.
static Remotes sorted(Remotes remotes)
{
    std::ranges::stable_sort(remotes, {}, [](auto* remote) { return uint32_t(last_index(remote)); });
    return remotes;
}

Remotes gather_remotes(t_param_hub* hub, bool keeps_own)
{
    auto entered = entered_remotes(hub);
    if (!keeps_own || hub->copy_of(&t_param_set::remotes).empty())
        return sorted(entered);
    auto is_own = [&](auto* remote) { return patcher_around(remote) == hub->patcher; };
    auto remotes = current_remotes(hub);
    std::erase_if(remotes, std::not_fn(is_own));
    std::ranges::remove_copy_if(entered, std::back_inserter(remotes), is_own);
    return sorted(remotes);
}

void number_remotes(const Remotes& remotes)
{
    for (size_t i = 0; i < remotes.size(); ++i)
        if (is_object(remotes[i]))
            object_method(remotes[i], sym::index, i);
}

static t_object* object_at(t_param_hub* hub, t_symbol* box_path)
{
    auto* box = box_path ? jpatcher_resolvebox_boxpath(hub->patcher, box_path) : nullptr;
    return box ? object_of(box) : nullptr;
}

static void get_remote_count(t_param_hub* hub, int32_t* count)
{
    gather_if_needed(hub);
    *count = int32_t(hub->copy_of(&t_param_set::remotes).size());
}

static void get_remote_index(t_param_hub* hub, t_symbol* box_path, int32_t* index)
{
    auto remotes = hub->copy_of(&t_param_set::remotes);
    auto found = std::ranges::find(remotes, object_at(hub, box_path));
    *index = found != remotes.end() && *found ? int32_t(found - remotes.begin()) : -1;
}

static void resend_remotes(t_param_hub* hub)
{
    for (auto* remote : current_remotes(hub))
        if (is_object(remote))
            object_method(remote, sym::relink);
}

static int32_t save_remotes(t_param_hub* hub, t_dictionary* d)
{
    if (!d)
        return -1;
    for (auto* remote : current_remotes(hub))
        if (t_jbox* box = nullptr; object_obex_lookup(remote, sym::hash_B, &box) == 0 && box)
            dictionary_appendlong(d, jbox_get_boxpath(box), last_index(remote));
    return 0;
}

static int32_t restore_remotes(t_param_hub* hub, t_dictionary* d)
{
    if (!d)
        return -1;
    auto entered = entered_remotes(hub);
    for (auto* remote : entered)
        object_method(remote, sym::index, -1);
    DictionaryWalk walk(d);
    while (auto* entry = walk.next())
        if (auto* x = object_at(hub, entry->key); std::ranges::count(entered, x))      // the text may name any box
            object_method(x, sym::index, atom_getlong(&entry->value));
    auto remotes = sorted(current_remotes(hub));
    {
        std::lock_guard hold(hub->lock);
        hub->current.remotes = remotes;
    }
    number_remotes(remotes);
    return 0;
}

void add_remote_messages(HubClass& c)
{
    c.raw<get_remote_count>("getremotecount")
        .raw<get_remote_index>("getremoteindex")
        .raw<resend_remotes>("resendremotes")
        .raw<save_remotes>("saveremotestodictionary")
        .raw<restore_remotes>("restoreremotesfromdictionary")
        .raw<save_to_json<save_remotes>>("saveremotestojson")
        .raw<restore_from_json<restore_remotes>>("restoreremotesfromjson");
}
