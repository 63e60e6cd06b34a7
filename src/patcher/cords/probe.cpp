// Watching a cord: watchpoints, the mark for a message that the debugger holds, and probes, which ask the object at the
// cord's outlet for its values.
#include <algorithm>
#include <sstream>
#include <string>

#include "core/atoms/known_symbols.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/hooks.h"

t_symbol* jpatchline_outlet_resolvetype(t_outlet* o) noexcept
{
    return is_outlet(o) && o->type != sym::empty ? o->type : nullptr;
}

// An outlet may serve several kinds of values, which its type names one after the other.
static std::vector<t_symbol*> types_of(const t_jpatchline* l)
{
    std::vector<t_symbol*> types;
    auto* all = jpatchline_outlet_resolvetype(l->outlet);
    std::istringstream words(all ? all->name : "");
    for (std::string word; words >> word;)
        types.push_back(gensym(word.c_str()));
    return types;
}

int32_t jpatchline_carriestype(t_jpatchline* l, t_symbol* type) noexcept
{
    auto types = l ? types_of(l) : std::vector<t_symbol*>();
    return std::find(types.begin(), types.end(), type) != types.end();
}

// ---- messages -------------------------------------------------------------------------------------------------------

void t_jpatchline::pulsate(int32_t is_on)
{
    pulsates = is_on != 0;
    patcher->notify_views(sym::linenotify, sym::pulsate, this);
}

// A cord that isn't joined yet keeps the number and the mode until it is.
void t_jpatchline::add_watchpoint(int32_t id, int32_t mode)
{
    wiretap_info[0] = id;
    wiretap_info[1] = mode;
    if (id == 0 && mode == 0) {
        if (auto* old = std::exchange(wiretap, nullptr); is_object(old))
            object_free(old);
        patcher->notify_views(sym::linenotify, sym::removewiretap, this);
        return;
    }
    if (!is_whole())
        return;
    if (is_object(wiretap))
        object_attr_setlong(wiretap, sym::flags, mode);
    else
        wiretap = patcher_hooks.make_watchpoint(this, id, mode);
    if (is_object(wiretap))
        wiretap_info[0] = object_attr_getlong(wiretap, sym::id);
    patcher->notify_views(sym::linenotify, sym::addwiretap, this);
}

// ---- values ---------------------------------------------------------------------------------------------------------

static t_symbol* question(t_symbol* type, const char* what) { return gensym((std::string(type->name) + '_' + what).c_str()); }

int32_t t_jpatchline::start_probe(int32_t* index)
{
    auto* source = is_whole() ? object_of(as_box(box1)) : nullptr;
    for (auto* type : types_of(this))
        if (auto* start = question(type, "startprobe"); zgetfn(source, start)) {
            probed_type = type;
            object_method(source, start, outletnum, index);
            return 0;
        }
    return -1;
}

void t_jpatchline::read_probe(int32_t index, int32_t* count, t_atom** atoms)
{
    *count = 0;
    auto* source = is_whole() && probed_type ? object_of(as_box(box1)) : nullptr;
    if (auto* ask = source ? question(probed_type, "probevalue") : nullptr; ask && zgetfn(source, ask))
        object_method(source, ask, index, count, atoms);
}

void t_jpatchline::end_probe()
{
    auto* type = std::exchange(probed_type, nullptr);
    auto* source = type && is_whole() && is_object(box1) ? object_of(as_box(box1)) : nullptr;
    if (auto* end = source ? question(type, "endprobe") : nullptr; end && zgetfn(source, end))
        object_method(source, end, outletnum);
}
