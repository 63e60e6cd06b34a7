// What the menus' editing commands do in an unlocked view: with its selection, through the patcher's controller.
#include "patcherview/editing/editing_commands.h"

#include <kiv/convenience.h>
#include <kiv/menus.h>

#include <algorithm>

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
    if (boxes.empty() && a->name == sym::fonttarget)
        boxes.push_back(v->patcher);
    if (auto* edited = edited_box(v); edited && a->name == sym::fonttarget)
        boxes = { edited };
    AtomList atoms(int32_t(boxes.size()), boxes.data());
    return atoms_copyout(argc, argv, atoms.size(), atoms.data());
}

static void select_boxes(t_patcherview* v, kiv::Atoms boxes) { v->canvas->selected_boxes.selectAtoms(boxes); }
static void select_cords(t_patcherview* v, kiv::Atoms cords) { v->canvas->selected_cords.selectAtoms(cords); }

// ---- commands -------------------------------------------------------------------------------------------------------

namespace {

struct Command {
    t_symbol* name;
    void (*act)(t_patcherview* v);
    bool (*is_enabled)(t_patcherview* v);
    bool waits_for_debugger = true;
};

}

static bool has_boxes(t_patcherview* v) { return !v->canvas->selected_boxes.isEmpty(); }
static bool has_selection(t_patcherview* v) { return has_boxes(v) || !v->canvas->selected_cords.isEmpty(); }
static bool can_paste(t_patcherview*) { return (clipboard_getdatatypes() & (CLIPBOARD_OLD_PATCHER | CLIPBOARD_PATCHER)) != 0; }

static void select_all(t_patcherview* v)
{
    SelectedComponentSet::Batch batch(v->canvas->selected_boxes);
    for (auto* b : v->patcher->boxes())
        if (auto* c = v->canvas->getComponentForObject(b))
            v->canvas->selected_boxes.setSelected(*c, c->isVisible() && !(b->background && v->patcher->bglocked));
}

// Puts the name of the step that would be undone or redone into the menu item.
static bool shows_step(t_symbol* command, const char* step)
{
    if (step && *step)
        jmenu_command_settext(command, (command_label(command) + ' ' + step).c_str());
    return step != nullptr;
}

template<auto Message> static void edit_boxes(t_patcherview* v, t_symbol* selector)
{
    auto boxes = selected_boxes(v);
    EditingIn(v).send(Message, selector, boxes);
}

static const std::vector<Command>& commands()
{
    using C = t_jpatchercontroller;
    using View = t_patcherview;
    static const std::vector<Command> all {
        { sym::undo,
            [](View* v) {
                if (EditingIn editing(v); editing.controller)
                    editing.controller->undo();
            },
            [](View* v) {
                auto* c = controller_of(v->patcher);
                return c && shows_step(sym::undo, c->undo_name());
            } },
        { sym::redo,
            [](View* v) {
                if (EditingIn editing(v); editing.controller)
                    editing.controller->redo();
            },
            [](View* v) {
                auto* c = controller_of(v->patcher);
                return c && shows_step(sym::redo, c->redo_name());
            } },
        { sym::cut, [](View* v) { edit_boxes<&C::cut>(v, sym::cut); }, has_boxes },
        { sym::copy, [](View* v) { edit_boxes<&C::copy>(v, sym::copy); }, has_boxes, false },
        { sym::copycompressed, [](View* v) { edit_boxes<&C::copy>(v, sym::copycompressed); }, has_boxes, false },
        { sym::paste,
            [](View* v) {
                select_cords(v, {});
                t_atom flags = as_atom(TO_FRONT | SCROLL_TO | SELECT | KEEP_ON_SCREEN);
                if (EditingIn editing(v); editing.controller)
                    editing.controller->paste(sym::paste, { &flags, 1 });
            },
            can_paste },
        { sym::contextualpaste,
            [](View* v) {
                select_cords(v, {});
                if (EditingIn editing(v); editing.controller && v->canvas)
                    editing.controller->paste_at(v->canvas->mouse->pressPlace());
            },
            can_paste },
        { sym::clr, [](View* v) { v->canvas->box_gesture->deleteSelection(); }, has_selection },
        { sym::dup, [](View* v) { v->canvas->box_gesture->duplicateSelection(); }, has_boxes },
        { sym::selectall, select_all, [](View* v) { return v->patcher->box_count() > 0; }, false },
    };
    return all;
}

static const Command* find_command(t_symbol* name)
{
    auto found = std::ranges::find(commands(), name, &Command::name);
    return found == commands().end() ? nullptr : &*found;
}

// In the middle of a gesture nothing can be chosen.
bool can_edit(t_patcherview* v, t_symbol* command)
{
    auto* c = find_command(command);
    auto* controller = as_controller(v->patcher->controller);
    bool is_busy = v->canvas->cord_drag->isRunning() || (controller && controller->is_editing())
        || (c && c->waits_for_debugger && msg_stack_isactive());
    return c && !is_busy && c->is_enabled(v);
}

void run_editing_command(t_patcherview* v, t_symbol* command)
{
    CanvasEvent event(*v->canvas, EVENTVARIANT_COMMAND);
    if (can_edit(v, command))
        find_command(command)->act(v);
}

void add_selection(kiv::Class<t_patcherview>& c)
{
    c.attribute<get_boxes, select_boxes>("selectedboxes", ATTR_FLAG_NODICT, sym::object)
        .attribute<get_boxes>("fonttarget", ATTR_FLAG_NODICT, sym::object)
        .attribute<selected_cords, select_cords>("selectedlines", ATTR_FLAG_NODICT);
}
