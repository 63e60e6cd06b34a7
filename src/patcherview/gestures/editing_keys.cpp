#include "patcherview/gestures/editing_keys.h"

#include <kiv/jpatcher.h>
#include <kiv/preferences.h>

#include <algorithm>
#include <optional>

#include "app/keys/key_commands.h"
#include "app/keys/latin_keys.h"
#include "core/atoms/atomarray.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "patcherview/companions/companions.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/gestures/cord_drag.h"
#include "patcherview/gestures/mouse.h"

using juce::KeyPress;

// ---- arrows ---------------------------------------------------------------------------------------------------------

static std::optional<Direction> direction_of(const KeyPress& key)
{
    const std::pair<int, Direction> arrows[] { { KeyPress::upKey, Direction::UP }, { KeyPress::downKey, Direction::DOWN },
        { KeyPress::leftKey, Direction::LEFT }, { KeyPress::rightKey, Direction::RIGHT } };
    for (auto [code, direction] : arrows)
        if (key.isKeyCode(code))
            return direction;
    return {};
}

static bool select_neighbour(PatcherComponent& canvas, Direction direction)
{
    auto selected = canvas.selectedBoxes();
    auto* b = selected.empty() ? canvas.patcher->first_box()
                               : jpatcher_nearestboxindirection(canvas.view, canvas.patcher, selected[0], direction);
    auto* c = canvas.getComponentForObject(b);
    if (!c || !c->isVisible())
        return false;
    canvas.selectOnly(*c);
    canvas.scrollToShowSelection(true);
    return true;
}

static void nudge(PatcherComponent& canvas, Direction direction, bool has_shift)
{
    t_pt step { 1, 1 };
    if (has_shift != (canvas.view->gridsnap != 0))
        jpatcher_get_gridsize(canvas.patcher, &step.x, &step.y);
    step.x *= (direction == Direction::RIGHT) - (direction == Direction::LEFT);
    step.y *= (direction == Direction::DOWN) - (direction == Direction::UP);
    canvas.box_gesture->start_move_selection(false);
    canvas.box_gesture->move_boxes_by(step, {});
    canvas.box_gesture->end_move_boxes();
}

// ---- typing and key commands ----------------------------------------------------------------------------------------

static bool type_into_selected_box(PatcherComponent& canvas, const KeyPress& key)
{
    auto* preference = canvas.view->presentation ? "autoboxedit_presentation" : "autoboxedit_patching";
    if (canvas.selected_boxes.size() != 1 || !canvas.selected_cords.is_empty() || key.isKeyCode(KeyPress::escapeKey)
        || key.getModifiers().isAltDown() || msg_stack_isactive()
        || !(key.isKeyCode(KeyPress::returnKey) || preferences_getlong(preference))
        || !static_cast<BoxComponent*>(*canvas.selected_boxes.begin())->beginEditing(&key))
        return false;
    canvas.selected_boxes.deselect_all();
    return true;
}

// Where the pointer is on the canvas; when it is outside of the view, the nearest place at which a box can be seen.
static t_pt insertion_place(PatcherComponent& canvas)
{
    constexpr double least_seen = 40;
    t_pt p = canvas.getPeer() ? canvas.componentToCanvasPoint(canvas.getMouseXYRelative().toFloat(), canvas)
                              : canvas.mouse->lastPlace();
    t_rect seen = canvas.visibleArea();
    auto within = [&](double x, double from, double size) {
        return std::max(from, x < from + size ? x : from + size - least_seen);
    };
    p = { within(p.x, seen.x, seen.width), within(p.y, seen.y, seen.height) };
    if (canvas.view->gridsnap)
        jpatcher_snaptogrid(&p.x, canvas.patcher, &p.y);
    return p;
}

static bool run_key_command(PatcherComponent& canvas, juce::juce_wchar character)
{
    using Characters = juce::CharacterFunctions;
    t_object* command = nullptr;
    for (auto typed : { character, juce::juce_wchar(latin_letter(int32_t(character))) })
        for (auto c : { typed, Characters::toLowerCase(typed), Characters::toUpperCase(typed) })
            if (!command && c != 0)
                command = keycommand(sym::patcher, gensym(juce::String::charToString(c).toRawUTF8()));
    if (!keycommand_isinsertion(command, canvas.patcher->class_space))
        return false;
    auto& stored = reinterpret_cast<t_atomarray*>(command)->atoms;
    std::vector<t_atom> record(stored.data(), stored.data() + stored.size());
    auto* selector = atom_getsym(&record[2]);
    t_pt place = insertion_place(canvas);

    // Any text may define a key command, and only methods with these very parameters can be called so.
    if (selector == sym::insertobj || (selector == sym::keycommandmenu && zgetfn(canvas.view, selector)))
        object_method(canvas.view, selector, int32_t(record.size() - 3), record.data() + 3, place.x, place.y);
    else if (record.size() == 3)
        object_method_typed(canvas.view, selector, 0, nullptr, &record[0]);
    return true;
}

static void show_help(PatcherComponent& canvas)
{
    t_atom unread;
    if (canvas.selected_boxes.size() == 1)
        object_method_typed(canvas.view, sym::help, 0, nullptr, &unread);
    else
        object_method_typed(sym::kiv->thing, sym::docintro, 0, nullptr, &unread);
}

bool handle_editing_key(PatcherComponent& canvas, const KeyPress& key, bool is_repeat)
{
    if (canvas.cord_drag->is_running()) {
        if (key.isKeyCode(KeyPress::escapeKey))
            canvas.cord_drag->end_cord_drag();
        return true;
    }
    if (canvas.view->is_locked() || canvas.mouse->isButtonDown() || canvas.editingBox())
        return false;
    auto direction = direction_of(key);
    bool has_boxes = !canvas.selected_boxes.is_empty();
    if (key.getModifiers().isCtrlDown())
        return direction && select_neighbour(canvas, *direction);

    if (key.isKeyCode(KeyPress::tabKey)) {
        canvas.deselectAll();
        if (canvas.isShowing())
            canvas.grabKeyboardFocus();
    } else if (direction && has_boxes) {
        nudge(canvas, *direction, key.getModifiers().isShiftDown());
    } else if ((key.isKeyCode(KeyPress::deleteKey) || key.isKeyCode(KeyPress::backspaceKey))
        && (has_boxes || !canvas.selected_cords.is_empty())) {
        canvas.box_gesture->delete_selection();
    } else if (key.isKeyCode(KeyPress::F1Key)) {
        show_help(canvas);
    } else if (key.isKeyCode(KeyPress::escapeKey) && canvas.companions->has_box_menu()) {
        canvas.companions->remove_box_companions();
    } else {
        return type_into_selected_box(canvas, key) || (!is_repeat && run_key_command(canvas, key.getTextCharacter()));
    }
    return true;
}
