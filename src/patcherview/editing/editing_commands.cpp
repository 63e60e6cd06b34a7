// What the menus' editing commands do in an unlocked view: with its selection, through the patcher's controller.
#include "patcherview/editing/editing_commands.h"

#include <kiv/convenience.h>
#include <kiv/menus.h>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/messages/message_stack.h"
#include "core/object/object_range.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"
#include "patcherview/editing/editing_in.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/gestures/cord_drag.h"
#include "patcherview/gestures/mouse.h"
#include "patcherview/view/typing_messages.h"

// ---- the selection --------------------------------------------------------------------------------------------------

static std::vector<t_object*> selected_boxes(t_patcherview* v) { return v->canvas->selected_boxes.objects(); }
static std::vector<t_object*> selected_cords(t_patcherview* v) { return v->canvas->selected_cords.objects(); }

static int32_t get_boxes(t_patcherview* v, t_attribute* a, int32_t* argc, t_atom** argv)
{
    if (is_object(v->owner) && object_attr_get(v->owner, a->name))
        return object_attr_getvalueof(v->owner, a->name, argc, argv);
    auto boxes = selected_boxes(v);
    if (a->name == sym::fonttarget) {
        if (auto* edited = edited_box(v))
            boxes = { edited };
        if (boxes.empty())
            boxes = { v->patcher };
        if (v->patcher->is_tool)
            boxes.clear();      // the texts of the program's own windows are not the user's
    }
    AtomList atoms(int32_t(boxes.size()), boxes.data());
    return atoms_copyout(argc, argv, atoms.size(), atoms.data());
}

static void select_boxes(t_patcherview* v, kiv::Atoms boxes) { v->canvas->selected_boxes.select_atoms(boxes); }
static void select_cords(t_patcherview* v, kiv::Atoms cords) { v->canvas->selected_cords.select_atoms(cords); }

// ---- commands -------------------------------------------------------------------------------------------------------

namespace {

using Controller = t_jpatchercontroller;
using View = t_patcherview;

// While the debugger holds a message, what it works on stays as it is.
template<bool (*Can)(View&)> bool may_change(View& v) { return !msg_stack_isactive() && Can(v); }

bool has_boxes(View& v) { return !v.canvas->selected_boxes.is_empty(); }
bool has_selection(View& v) { return has_boxes(v) || !v.canvas->selected_cords.is_empty(); }
bool can_paste(View&) { return (clipboard_getdatatypes() & (CLIPBOARD_OLD_PATCHER | CLIPBOARD_PATCHER)) != 0; }

// Puts the name of the step that would be undone or redone into the menu item.
bool shows_step(t_symbol* command, const char* step)
{
    if (step && *step)
        jmenu_command_settext(command, (command_label(command) + ' ' + step).c_str());
    return step != nullptr;
}

bool can_undo(View& v)
{
    auto* c = controller_of(v.patcher);
    return c && shows_step(sym::undo, c->undo_name());
}

bool can_redo(View& v)
{
    auto* c = controller_of(v.patcher);
    return c && shows_step(sym::redo, c->redo_name());
}

template<auto Step> void take_step(View& v)
{
    if (EditingIn editing(&v); editing.controller)
        (editing.controller->*Step)();
}

template<auto Message> void edit_boxes(View& v, t_symbol* selector)
{
    auto boxes = selected_boxes(&v);
    EditingIn(&v).send(Message, selector, boxes);
}

void paste(View& v)
{
    select_cords(&v, {});
    t_atom flags = as_atom(TO_FRONT | SCROLL_TO | SELECT | KEEP_ON_SCREEN);
    if (EditingIn editing(&v); editing.controller)
        editing.controller->paste(sym::paste, { &flags, 1 });
}

void paste_where_pressed(View& v)
{
    select_cords(&v, {});
    if (EditingIn editing(&v); editing.controller && v.canvas)
        editing.controller->paste_at(v.canvas->mouse->pressPlace());
}

void select_all(View& v)
{
    SelectedComponentSet::Batch batch(v.canvas->selected_boxes);
    for (auto* b : v.patcher->boxes())
        if (auto* c = v.canvas->getComponentForObject(b))
            v.canvas->selected_boxes.set_selected(*c, c->isVisible() && !(b->background && v.patcher->bglocked));
}

constexpr Command<View> commands[] = {
    { "undo", take_step<&Controller::undo>, may_change<can_undo> },
    { "redo", take_step<&Controller::redo>, may_change<can_redo> },
    { "cut", [](View& v) { edit_boxes<&Controller::cut>(v, sym::cut); }, may_change<has_boxes> },
    { "copy", [](View& v) { edit_boxes<&Controller::copy>(v, sym::copy); }, has_boxes },
    { "copycompressed", [](View& v) { edit_boxes<&Controller::copy>(v, sym::copycompressed); }, has_boxes },
    { "paste", paste, may_change<can_paste> },
    { "contextualpaste", paste_where_pressed, may_change<can_paste> },
    { "clr", [](View& v) { v.canvas->box_gesture->delete_selection(); }, may_change<has_selection> },
    { "dup", [](View& v) { v.canvas->box_gesture->duplicate_selection(); }, may_change<has_boxes> },
    { "selectall", select_all, [](View& v) { return v.patcher->box_count() > 0; } },
};

}

std::span<const Command<View>> editing_commands() { return commands; }

// In the middle of a gesture nothing can be chosen.
std::optional<bool> can_edit_selection(View* v, t_symbol* command)
{
    if (v->is_locked())
        return {};
    auto* controller = as_controller(v->patcher->controller);
    bool is_busy = v->canvas->cord_drag->is_running() || (controller && controller->is_editing());
    return !is_busy && can_run(commands, *v, command) == true;
}

void edit_selection(View* v, t_symbol* command, kiv::Atoms)
{
    CanvasEvent event(*v->canvas, EVENTVARIANT_COMMAND);
    run_command(commands, *v, command);
}

void add_selection(kiv::Class<t_patcherview>& c)
{
    c.attribute<get_boxes, select_boxes>("selectedboxes", ATTR_FLAG_NODICT, sym::object)
        .attribute<get_boxes>("fonttarget", ATTR_FLAG_NODICT, sym::object)
        .attribute<selected_cords, select_cords>("selectedlines", ATTR_FLAG_NODICT);
}
