// The inlets and outlets of boxes: those of the objects that they hold. An outlet serves its cords from the rightmost
// destination to the leftmost, so moving a box may change the order of messages.
#include <kiv/post.h>

#include <algorithm>
#include <cmath>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/messages/outlet.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "core/object/to_box.h"
#include "patcher/box/box.h"
#include "patcher/box/iolet_places.h"
#include "patcher/box/to_box.h"
#include "patcher/cords/patchline.h"
#include "system/events/main_queue.h"

static constexpr int32_t most_iolets = 4096;      // the most that a document can ask for

void* jbox_getinlet(t_jbox* b, int32_t index) noexcept
{
    if (!b || !b->object || index < 0)
        return nullptr;
    if (b->drawfirstin && index-- == 0)
        return b->object;
    auto* i = b->object->inlets;
    while (i && index-- > 0)
        i = i->next;
    return i;
}

void* jbox_getoutlet(t_jbox* b, int32_t index) noexcept
{
    return b && b->object && index >= 0 ? outlet_nth(b->object, index) : nullptr;
}

int32_t jbox_countinlets(t_jbox* b) noexcept
{
    int32_t count = b && b->object && b->drawfirstin;
    for (auto* i = b && b->object ? b->object->inlets : nullptr; i; i = i->next)
        ++count;
    return count;
}

int32_t jbox_countoutlets(t_jbox* b) noexcept { return b && b->object ? outlet_count(b->object) : 0; }

template<class Iolet> static void store_places(t_jbox* b, Iolet* first, int32_t index, bool is_outlet)
{
    if (!first)
        return;
    IoletPlaces places(b, nullptr, is_outlet);
    for (auto* i = first; i; i = i->next)
        i->x = to_int(places[index++].x);
}

void refresh_iolets(t_jbox* b)
{
    b->inlets = b->object ? b->object->inlets : nullptr;
    b->outlets = b->object ? b->object->outlets : nullptr;
    store_places(b, b->inlets, b->drawfirstin, false);
    store_places(b, b->outlets, 0, true);
}

static void renumber_cords(t_jbox* b, t_symbol*)
{
    refresh_iolets(b);
    if (!b->place)
        return;
    for (auto* l : b->place->cords)
        l->renumber();
    jpatcher_sendboxnotify(b, sym::inletoutlet, b->patcher);
    jbox_redraw(b);
}

void iolets_changed(t_jbox* b) { follow<renumber_cords>(b); }

template<class Get, class Append> static void* ensure(t_jbox* b, int32_t index, Get get, Append append)
{
    if (index < 0 || index >= most_iolets || !b->object)
        return nullptr;
    if (auto* present = get(b, index))
        return present;
    while (!get(b, index))
        if (!append(b->object))
            return nullptr;
    refresh_iolets(b);
    if (b->place) {      // those that were there have moved
        b->patcher->cords_moved(b);
        jbox_redraw(b);
    }
    return get(b, index);
}

void* ensure_inlet(t_jbox* b, int32_t index)
{
    return ensure(b, index, jbox_getinlet, [](t_object* x) { return inlet_append(x, x, nullptr, nullptr); });
}

void* ensure_outlet(t_jbox* b, int32_t index)
{
    return ensure(b, index, jbox_getoutlet, [](t_object* x) { return outlet_append(x, nullptr, nullptr); });
}

// ---- connecting -----------------------------------------------------------------------------------------------------

template<class Nth> static bool any(int32_t count, Nth accepts)
{
    for (int32_t i = 0; i < count; ++i)
        if (accepts(i))
            return true;
    return false;
}

// Returns -1 when the cord can be made.
int32_t jbox_canconnect(t_jbox* destination, t_jbox* source, int32_t outlet, int32_t inlet)
{
    if (!destination || !source || destination == source)
        return 0;
    auto can_add = [&](int32_t out, int32_t in) {
        auto* o = static_cast<t_outlet*>(jbox_getoutlet(source, out));
        auto* i = jbox_getinlet(destination, in);
        return o && i && outlet_canadd(o, i);
    };
    if (outlet < 0 && inlet < 0)
        return 0;
    if (inlet < 0)
        return -any(jbox_countinlets(destination), [&](int32_t in) { return can_add(outlet, in); });
    if (outlet < 0)
        return -any(jbox_countoutlets(source), [&](int32_t out) { return can_add(out, inlet); });
    if (!can_add(outlet, inlet))
        return 0;
    if (!zgetfn(source->object, sym::connectionaccept))
        return -1;
    return object_method(source->object, sym::connectionaccept, destination->object, outlet, inlet,
               jbox_getoutlet(source, outlet), jbox_getinlet(destination, inlet))
        ? -1
        : 0;
}

namespace {

struct Place {
    double x, y;
};

}

static Place place_of(t_object* receiver)
{
    double x = 0;
    if (is_inlet(receiver)) {
        x = static_cast<t_inlet*>(receiver)->x;
        receiver = static_cast<t_inlet*>(receiver)->owner;
    }
    auto* b = box_of(receiver);
    return b ? Place { b->patching_rect.x + x, b->patching_rect.y } : Place { x, 0 };
}

// Boxes in the same column are served from the lowest to the highest.
void jbox_sortconnections(t_outlet* o)
{
    if (!is_outlet(o))
        return;
    outlet_sort(o, [](t_object* a, t_object* b) {
        Place first = place_of(a), second = place_of(b);
        if (std::trunc(first.x) == std::trunc(second.x))
            return std::trunc(first.y - second.y) > 0;
        return first.x > second.x;
    });
}

void t_jpatchline::sort() { patcher->cord_joined(outlet); }

// ---- a box that moved, or holds another object ----------------------------------------------------------------------

void box_moved(t_jbox* b)
{
    if (!b->place || b->patcher->is_being_freed)
        return;
    b->patcher->cords_moved(b);
    if (!b->patcher->box)
        return;
    auto* name = object_classname(b);
    if (name == sym::inlet || name == sym::outlet)
        b->patcher->iolet_moved(b);
}

void sort_iolet(t_jbox* b)
{
    b->patcher->order_iolets();
    for (auto* other : b->patcher->boxes())
        if (object_class(other) == object_class(b))
            jbox_redraw(other);
}

void jbox_iosetup(t_jbox* b, t_object* x)
{
    auto* c = real(object_class(x));
    b->drawfirstin = c && !c->has_no_first_inlet;
    refresh_iolets(b);
}

void jbox_rebind(t_jbox* b, t_object* x)
{
    jbox_redraw(b);
    b->drawfirstin = 0;
    b->object = x;
    b->inlets = nullptr;
    b->outlets = nullptr;
    if (!x)
        return;
    if (to_box::imbed.is_answered_by(x))
        to_box::imbed(x, b);
    else
        jbox_iosetup(b, x);
}

// ---- an object that ends before its box -----------------------------------------------------------------------------

static void hold_placeholder(t_jbox* b, t_symbol*)
{
    if (b->object)      // the user was quicker
        return;
    Binding box(sym::hash_B, b);
    object_box_is_waiting = true;
    auto* made = static_cast<t_object*>(object_new_typed(sym::box, sym::jbogus, 0, nullptr));
    object_box_is_waiting = false;
    b->bogus = 1;
    b->patcher->replace_object(b, made);
}

// The box keeps its text and its cords, and must not use the object any more.
static void object_ended(t_jbox* b, t_object* x)
{
    if (b->object != x)
        return;
    b->object = nullptr;
    b->inlets = nullptr;
    b->outlets = nullptr;
    object_error(b, "the object in this box has freed itself");
    follow<hold_placeholder>(b);
}

// ---- messages -------------------------------------------------------------------------------------------------------
// An object that changes its inlets or outlets while it lives does so between "dynlet_begin" and "dynlet_end".

static void dynlet_begin(t_jbox*) { critical_enter(nullptr); }
static void dynlet_end(t_jbox* b)
{
    iolets_changed(b);
    critical_exit(nullptr);
}

void set_up_iolet_messages(t_class* c)
{
    kiv::Members<t_jbox>(c)
        .raw<jbox_iosetup>("iosetup")
        .on<object_ended>(to_box::objectended)
        .raw<dynlet_begin>("dynlet_begin")
        .raw<dynlet_end>("dynlet_end")
        .raw<iolets_changed>("dynlet_update");
}
