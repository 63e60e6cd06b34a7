// What scripts do to a patcher: they join boxes that they call by name, and change boxes in groups.
#include <kiv/convenience.h>
#include <kiv/post.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/old_format.h"

// ---- cords by name --------------------------------------------------------------------------------------------------

namespace {

struct NamedCord {
    t_jbox* source;
    int32_t outlet;
    t_jbox* destination;
    int32_t inlet;
};

}

// Reads a cord from words such as "oscillator 0 output 1".
static NamedCord read_cord(t_jpatcher* p, kiv::Atoms words)
{
    if (words.size() != 4)
        return {};
    auto box = [&](int i) { return p->box_by_name(atom_getsym(&words[i])); };
    return { box(0), atom_getlong(&words[1]), box(2), atom_getlong(&words[3]) };
}

static void connect_named(t_jpatcher* p, kiv::Atoms words, bool is_hidden)
{
    auto cord = read_cord(p, words);
    if (jpatcher_connectboxes(cord.source, p, cord.outlet, cord.destination, cord.inlet, -1, is_hidden) != 0)
        object_error(p, "can't connect these boxes");
}

void t_jpatcher::connect(t_symbol*, kiv::Atoms words)
{
    if (!connect_in_old_form(this, words))
        connect_named(this, words, false);
}

void t_jpatcher::disconnect(t_symbol*, kiv::Atoms words)
{
    auto cord = read_cord(this, words);
    if (!cord.source || !cord.destination)
        return;
    for (auto* l : std::vector(cord.source->place->cords))
        if (l->box1 == cord.source && l->outletnum == cord.outlet && l->box2 == cord.destination && l->inletnum == cord.inlet)
            object_free(l);
}

void t_jpatcher::script(t_symbol*, kiv::Atoms words)
{
    bool is_hidden = !words.empty() && atom_getsym(&words[0]) == sym::hidden;
    if (is_hidden)
        words = words.subspan(1);
    auto* action = words.empty() ? sym::empty : atom_getsym(&words[0]);
    if (action == sym::connect)
        connect_named(this, words.subspan(1), is_hidden);
    else if (action == sym::disconnect)
        disconnect(action, words.subspan(1));
    else
        object_error(this, "script: doesn't understand \"%s\"", action->name);
}

// ---- boxes in groups ------------------------------------------------------------------------------------------------

template<class Change> static void each_box(t_jpatcher* p, kiv::Atoms atoms, Change change)
{
    for (auto& atom : atoms)
        if (atom.type == ATOM_OBJECT && is_box(atom.o) && as_box(atom.o)->patcher == p)
            change(as_box(atom.o));
}

static void change_rects(t_jpatcher* p, kiv::Atoms atoms, void (*change)(t_rect& rect, double dx, double dy))
{
    if (atoms.size() < 4 || atoms[0].type != ATOM_SYMBOL)
        return;
    auto* which = atoms[0].s;
    double dx = atom_getfloat(&atoms[1]), dy = atom_getfloat(&atoms[2]);
    GatheredChanges changes(p);
    each_box(p, atoms.subspan(3), [&](t_jbox* b) {
        if (auto* present = jbox_rect(b, which)) {
            t_rect rect = *present;
            change(rect, dx, dy);
            jbox_setrect(b, which, rect);
        }
    });
}

void t_jpatcher::move_boxes(t_symbol*, kiv::Atoms atoms)
{
    change_rects(this, atoms, [](t_rect& rect, double dx, double dy) {
        rect.x += dx;
        rect.y += dy;
    });
}

void t_jpatcher::size_boxes(t_symbol*, kiv::Atoms atoms)
{
    change_rects(this, atoms, [](t_rect& rect, double dx, double dy) {
        rect.width += dx;
        rect.height += dy;
    });
}

// "bringtofront" and its like are the boxes' own messages.
void t_jpatcher::order_boxes(t_symbol* how, kiv::Atoms atoms)
{
    each_box(this, atoms, [&](t_jbox* b) { object_method(b, how); });
}

void t_jpatcher::set_layer(t_symbol* how, kiv::Atoms atoms)
{
    each_box(this, atoms, [&](t_jbox* b) { object_attr_setlong(b, sym::background, how == sym::includebg); });
}

// Switches objects that can be disabled, such as those for MIDI, on or off; with `is_deep` also in subpatchers.
void t_jpatcher::enable(int32_t flag, int32_t is_deep)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    for (auto* b : boxes()) {
        auto* x = is_object(b) ? object_of(b) : nullptr;
        if (is_patcher(x) && is_deep)
            static_cast<t_jpatcher*>(x)->enable(flag, is_deep);
        else if (x && !is_patcher(x) && zgetfn(x, sym::enable))
            object_method_long(x, sym::enable, flag, nullptr);      // some take a second number
    }
}
