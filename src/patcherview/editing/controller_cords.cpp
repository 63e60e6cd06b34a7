// Edits of cords.
#include <kiv/convenience.h>
#include <kiv/outlet.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcherview/editing/controller.h"

// Notifies the object behind an outlet that the user has connected or disconnected it.
static void notify_source(t_outlet* o)
{
    if (is_outlet(o))
        outlet_notify(o);
}

// Makes a cord of the patcher around again, at the inlet or outlet that `iolet` stands for, unless its other end has gone. It
// needs no record: removing that box removes the cord.
static void make_outer_cord(t_jbox* iolet, t_atom record)
{
    auto* holder = iolet ? as_box(iolet->patcher->box) : nullptr;
    if (!holder || !zgetfn(iolet, sym::getindex))
        return;
    auto* cord = dictionary_in(reinterpret_cast<t_dictionary*>(record.o), sym::patchline);
    if (!cord)
        return;
    bool is_inlet = object_classname(iolet) == sym::inlet;
    auto far_end = entry_atoms(cord, is_inlet ? sym::source : sym::destination);
    auto* other = far_end.size() == 2 ? holder->patcher->box_by_id(atom_getsym(&far_end[0])) : nullptr;
    if (!other)
        return;
    int32_t here = static_cast<int32_t>(object_method(iolet, sym::getindex)) - 1, there = atom_getlong(&far_end[1]);
    if (!(is_inlet ? jbox_canconnect(holder, other, there, here) : jbox_canconnect(other, holder, here, there)))
        return;
    auto near_end = atoms_of(holder->id, here);
    put_atoms(cord, is_inlet ? sym::destination : sym::source, near_end);
    if (t_atom made; holder->patcher->new_line(nullptr, { &record, 1 }, &made) == 0)
        notify_source(static_cast<t_jpatchline*>(made.o)->outlet);
}

t_word t_jpatchercontroller::make_cords(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return -1;
    Transaction transaction(this, transaction_label(atoms.size() == 1 ? sym::insertline : sym::insertlines));
    GatheredChanges changes(patcher);
    std::vector<t_atom> references, cords;
    int32_t result = 0;
    for (auto& atom : atoms) {
        if (t_symbol * id;
            atomisdictionary(&atom) && dictionary_getsym(reinterpret_cast<t_dictionary*>(atom.o), sym::box, &id) == 0) {
            make_outer_cord(patcher->box_by_id(id), atom);
            continue;
        }
        t_atom made;
        result = patcher->new_line(nullptr, { &atom, 1 }, &made);
        if (result != 0 || !is_object(made.o))
            continue;
        references.push_back(as_atom(static_cast<t_object*>(jpatcher_make_objectref(made.o))));
        cords.push_back(made);
        notify_source(static_cast<t_jpatchline*>(made.o)->outlet);
    }
    if (is_object(view) && object_attr_get(view, sym::selectedlines))
        object_attr_setvalueof(view, sym::selectedlines, int32_t(cords.size()), cords.data());
    if (!references.empty())
        open_group().add(edits::removelines(std::move(references)));
    return result;
}

t_word t_jpatchercontroller::remove_cords(t_symbol*, kiv::Atoms atoms)
{
    auto cords = cords_in(atoms);
    Transaction transaction(this, transaction_label(atoms.size() == 1 ? sym::removeline : sym::removelines));
    record_cords(open_group(), cords);
    for (auto* l : cords) {
        if (!is_object(l))
            continue;
        auto* o = l->outlet;
        object_free(l);
        notify_source(o);
    }
    return transaction.end();
}

t_word t_jpatchercontroller::complete_connection(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 3 || atoms[0].type != ATOM_OBJECT || atoms[1].type != ATOM_OBJECT || atoms[2].type != ATOM_LONG)
        return -1;
    if (object_class(atoms[0].o) != kiv::class_of<t_jpatchline>)
        return -1;
    auto* l = static_cast<t_jpatchline*>(atoms[0].o);
    Transaction transaction(this, transaction_label(sym::connect));
    int32_t result = l->complete(atoms[1].o, atoms[2].l);
    if (result == 0 && is_object(l)) {
        t_atom reference = as_atom(static_cast<t_object*>(jpatcher_make_objectref(l)));
        open_group().add(edits::removelines({ reference }), "Connect");
        notify_source(l->outlet);
    }
    return result;
}

t_word t_jpatchercontroller::straighten(t_symbol* how, kiv::Atoms atoms)
{
    auto cords = cords_in(atoms);
    Transaction transaction(this, command_label(how == sym::route ? sym::route : sym::lineup));
    record_attribute(sym::midpoints, std::vector<t_object*>(cords.begin(), cords.end()));
    for (auto* l : cords) {
        if (!is_object(l))
            continue;
        if (how == sym::route)
            l->route();
        else
            l->line_up();
    }
    return 0;
}

// ---- gestures -------------------------------------------------------------------------------------------------------

void t_jpatchercontroller::save_midpoints(Objects cords)
{
    Transaction transaction(this, transaction_label(sym::movelines));
    record_attribute(sym::midpoints, cords);
}

int32_t t_jpatchercontroller::remove_segment(t_jpatchline* l, int32_t index)
{
    Transaction transaction(this, transaction_label(sym::removesegment));
    t_object* cord = l;
    record_attribute(sym::midpoints, { &cord, 1 });
    return l->remove_segment(index);
}

int32_t t_jpatchercontroller::move_segment(t_jpatchline* l, bool is_recorded, int32_t index, double dx, double dy)
{
    t_object* cord = l;
    if (is_recorded)
        save_midpoints({ &cord, 1 });
    return l->move_segment(index, dx, dy);
}
