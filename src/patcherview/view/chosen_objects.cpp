#include "patcherview/view/chosen_objects.h"

#include "core/atoms/known_symbols.h"
#include "patcher/classes/object_data.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/editing/editing_in.h"

// The empty box that a double click has left for the explorer, unless the user has typed into it meanwhile.
static t_object* waiting_box(t_patcherview* v)
{
    return is_box(v->explorertarget) && object_of(as_box(v->explorertarget)) == v->explorertarget ? v->explorertarget : nullptr;
}

static t_word insert_named(t_patcherview* v, t_symbol* name, t_pt point)
{
    CanvasEvent event(*v->canvas, EVENTVARIANT_COMMAND);
    v->canvas->endEditingBox();
    EditingIn editing(v);
    if (!editing.controller || v->is_locked() || name == sym::empty)
        return -1;
    int32_t flags = TO_FRONT | SELECT;
    if (point.x == 0 && point.y == 0) {
        t_rect seen = v->canvas->visibleArea();
        point = { std::round(seen.x + seen.width / 2), std::round(seen.y + seen.height / 2) };
        flags |= AVOID_OVERLAP;
    }
    auto* d = objdata_boxforname(name);
    auto place = atoms_of(point.x, point.y);
    dictionary_appendatoms(d, sym::patching_position, 2, place.data());

    Transaction transaction(editing.controller, transaction_label(sym::insertobject));
    if (auto* waiting = waiting_box(v))
        editing.send(&t_jpatchercontroller::remove_boxes, sym::removeobjects, { waiting });
    auto* b = jpatchercontroller_createobject(editing.controller, d, flags);
    transaction.end();
    if (v->canvas->isShowing())
        v->canvas->grabKeyboardFocus();      // the Edit menu goes on with the new box
    if (name == sym::newobj && is_object(b))
        v->canvas->beginEditingWithKey(b, nullptr);
    return b ? 0 : -1;
}

t_word patcherview_insertincenter(t_patcherview* v, t_symbol*, int32_t argc, t_atom* argv)
{
    t_pt point = argc >= 4 ? t_pt { atom_getfloat(&argv[2]), atom_getfloat(&argv[3]) } : t_pt {};
    return argc > 0 ? insert_named(v, atom_getsym(argv), point) : -1;
}

t_word patcherview_dragincenter(t_patcherview* v, t_jdrag* drag)
{
    return insert_named(v, gensym(jdrag_getitemstring(drag, 0, 0, 0)), {});
}
