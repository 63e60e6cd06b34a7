#include "app/services/wiretap.h"

#include <algorithm>

#include "app/services/to_watchpoint_list.h"
#include "app/services/tracing.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/hooks.h"

static std::vector<t_wiretap*> wiretaps;
static t_object* listing_viewer;

const std::vector<t_wiretap*>& all_wiretaps() { return wiretaps; }
int32_t wiretap_count() { return int32_t(wiretaps.size()); }
void wiretap_setviewer(t_object* viewer) { listing_viewer = viewer; }

static void redraw(t_jpatchline* cord)
{
    cord->forget_path();
    cord->patcher->notify_views(sym::linenotify, sym::linechanged, cord);
}

void wiretap_cleardisplays()
{
    for (auto* w : std::vector(wiretaps))
        if (is_object(w) && !w->cord->patcher->is_being_freed)
            redraw(w->cord);
    to_watchpoint_list::redrawrows(listing_viewer);
}

// ---- coming and going -----------------------------------------------------------------------------------------------

// The wanted one if it is free, else the lowest that is; 0 when none is.
static int32_t free_id(int32_t wanted)
{
    constexpr int32_t highest = 1000;
    auto is_free = [](int32_t id) { return !std::ranges::binary_search(wiretaps, id, {}, &t_wiretap::id); };
    if (wanted >= 1 && wanted <= highest && is_free(wanted))
        return wanted;
    for (int32_t id = 1; id <= highest; ++id)
        if (is_free(id))
            return id;
    return 0;
}

t_wiretap::t_wiretap(t_jpatchline* cord, int32_t id, int32_t mode)
    : cord(cord)
    , id(free_id(id))
{
    wiretaps.insert(std::ranges::upper_bound(wiretaps, this->id, {}, &t_wiretap::id), this);
    set_mode(mode);
}

static t_object* wiretap_new(t_jpatchline* cord, int32_t id, int32_t mode)
{
    auto* w = kiv::make<t_wiretap>(cord, id, mode);
    if (w)
        to_watchpoint_list::addwiretap(listing_viewer, w);
    return w;
}

void t_wiretap::closed()
{
    remove_monitor();
    std::erase(wiretaps, this);
    if (wiretaps.empty())
        trace_disable();
}

void t_wiretap::set_mode(int32_t mode)
{
    flags = mode & (WIRETAP_WATCH | WIRETAP_BREAK);
    if (is_object(cord->outlet))
        outlet_addmonitor(cord->outlet, this, cord->inlet, sym::monitor, flags);
}

void t_wiretap::remove_monitor()
{
    if (is_object(cord->outlet))
        outlet_removemonitor(cord->outlet, cord->inlet, sym::monitor, flags);
}

t_symbol* t_wiretap::sender_class() const
{
    auto* sender = is_object(cord->box1) ? object_of(as_box(cord->box1)) : nullptr;
    return sender ? object_classname(sender) : sym::empty;
}

// ---- recording ------------------------------------------------------------------------------------------------------

static std::vector<t_atom> message_as_atoms(t_symbol* selector, kiv::Atoms arguments)
{
    if (selector == sym::bang)
        return { as_atom(sym::bang) };
    bool is_bare =
        !selector || selector == sym::empty || selector == sym::list || selector == sym::int_ || selector == sym::float_;
    bool begins_with_number = !arguments.empty() && (arguments[0].type == ATOM_LONG || arguments[0].type == ATOM_FLOAT);
    std::vector<t_atom> atoms;
    if (!is_bare || !begins_with_number)
        atoms.push_back(as_atom(selector ? selector : sym::empty));
    for (auto& atom : arguments)
        atoms.push_back(atom.type != ATOM_OBJECT ? atom : as_atom(is_object(atom.o) ? object_classname(atom.o) : sym::object));
    return atoms;
}

void t_wiretap::monitor(t_symbol* selector, int32_t argc, t_atom* argv)
{
    if (!is_tracing_messages())
        return;
    auto atoms = message_as_atoms(selector, { argv, size_t(std::max(argc, 0)) });
    with_record([&](Record& r) {
        ++r.count;
        if (r.keeps_history)
            r.history.insert(r.history.end(), atoms.begin(), atoms.end());
        while (r.history.size() > history_capacity)
            r.history.pop_front();
        r.last_message.swap(atoms);
    });
    m_showing.set();
}

void t_wiretap::show_message()
{
    object_attr_touch(this, sym::lastmessage);
    if (is_object(this))
        cord->patcher->notify_views(sym::linenotify, sym::watchpoint_gotmessage, cord);
}

// ---- the class ------------------------------------------------------------------------------------------------------

static void set_flags(t_wiretap* w, kiv::Atoms atoms)
{
    w->set_mode(atoms.empty() ? 0 : atom_getlong(&atoms[0]));
    redraw(w->cord);
}

static std::vector<t_atom> last_message(t_wiretap* w)
{
    return w->with_record([](auto& r) { return r.last_message; });
}

void t_wiretap::set_up()
{
    kiv::Class<t_wiretap>("wiretap", sym::nobox)
        .raw<&t_wiretap::monitor>("monitor")
        .raw<&t_wiretap::remove_monitor>("remove")
        .attribute<&t_wiretap::id>("id", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET)
        .attribute<&t_wiretap::flags, set_flags>("flags")
        .attribute<last_message>("lastmessage");
    patcher_hooks.make_watchpoint = wiretap_new;
}
