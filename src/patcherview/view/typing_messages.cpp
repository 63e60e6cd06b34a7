#include "patcherview/view/typing_messages.h"

#include <kiv/convenience.h>
#include <kiv/jpatcher.h>

#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/components/text_field_component.h"
#include "patcherview/editing/controller.h"
#include "patcherview/editing/editing_commands.h"
#include "patcherview/gestures/box_gesture.h"
#include "patcherview/typing/box_text_editor.h"
#include "ui/input/text_commands.h"

using View = t_patcherview;

static TextfieldTextEditor* editor_in(View* v)
{
    auto* c = v->canvas ? v->canvas->editingBox() : nullptr;
    return c && c->textField() ? c->textField()->editor() : nullptr;
}

t_jbox* edited_box(View* v) { return editor_in(v) ? v->canvas->editingBox()->box() : nullptr; }

// ---- commands -------------------------------------------------------------------------------------------------------

// The inspector cuts, copies and pastes attributes as well as text, so it decides about its open cell itself.
static bool decides_itself(juce::TextEditor* text, t_symbol* command)
{
    auto* c = BoxComponent::findEnclosingBoxComponent(text);
    return c && zgetfn(c->box(), sym::textselected) && zgetfn(c->box(), command);
}

std::optional<bool> can_edit_field(View*, t_symbol* command)
{
    if (is_toolbar_asking)
        return {};
    auto* text = text_with_keyboard();
    if (auto* in_box = dynamic_cast<TextfieldTextEditor*>(text))
        return in_box->canPerform(command);
    return decides_itself(text, command) ? std::nullopt : can_edit_text(text, command);
}

void edit_field(View*, t_symbol* command, kiv::Atoms)
{
    auto* text = text_with_keyboard();
    if (auto* in_box = dynamic_cast<TextfieldTextEditor*>(text))
        in_box->perform(command);
    else
        edit_text(*text, command);
}

// The arrows of a toolbar mean the patcher's steps. The last one is the text that is typed, if that has changed anything.
static bool is_arrow_of_toolbar(t_symbol* command) { return is_toolbar_asking && (command == sym::undo || command == sym::redo); }

static bool can_take_step(View* v, t_symbol* command)
{
    bool is_typed = v->canvas->editingBox()->textField()->hasChanged();
    return is_typed && !v->is_locked() ? command == sym::undo : can_edit_selection(v, command) == true;
}

static void take_step(View* v, t_symbol* command)
{
    v->canvas->endEditingAnywhere();
    if (is_object(v) && can_edit_selection(v, command) == true)
        edit_selection(v, command, {});
}

std::optional<bool> can_edit_box_text(View* v, t_symbol* command)
{
    auto* editor = editor_in(v);
    if (!editor)
        return {};
    if (is_arrow_of_toolbar(command))
        return can_take_step(v, command);
    return command == sym::dup ? !v->is_locked() : editor->canPerform(command) == true;
}

// Duplicate ends the edit, and then means the box.
void edit_box_text(View* v, t_symbol* command, kiv::Atoms)
{
    auto& canvas = *v->canvas;
    CanvasEvent event(canvas, EVENTVARIANT_COMMAND);
    if (is_arrow_of_toolbar(command))
        return take_step(v, command);
    if (command != sym::dup)
        return editor_in(v)->perform(command);
    if (auto* edited = canvas.endEditingBox()) {
        canvas.selectOnly(*edited);
        canvas.box_gesture->duplicate_selection();
    }
}

// ---- messages -------------------------------------------------------------------------------------------------------

void begin_editing(View* v, t_jbox* b) { v->canvas->beginEditingWithKey(b, nullptr); }

// An edit may go on nevertheless: a box that was typed asks for its file, and counts as a change already.
static void end_editing(View* v)
{
    v->canvas->endEditingAnywhere();
    if (auto* controller = is_object(v) ? as_controller(v->patcher->controller) : nullptr; controller && controller->is_editing())
        jpatcher_dirty_propagate(v->patcher);
}

static void begin_editing_named(View* v, t_symbol*, int32_t argc, t_atom* argv)
{
    auto* b = argc > 0 && argv->type == ATOM_SYMBOL ? v->patcher->box_by_name(argv->s) : nullptr;
    if (auto* c = b || argc < 1 ? nullptr : dynamic_cast<BoxComponent*>(v->canvas->findComponent(*argv)))
        b = c->box();
    if (b)
        begin_editing(v, b);
}

void highlight(View* v, int32_t start, int32_t length)
{
    if (auto* editor = editor_in(v)) {
        int total = editor->getTotalNumChars();
        start = std::clamp(start, 0, total);
        editor->select({ start, length < 0 ? total : start + std::min(length, total - start) });
    }
}

void move_caret(View* v, int32_t position) { highlight(v, position, 0); }

void insert_box_text(View* v, t_jbox* b, const char* text)
{
    CanvasEvent event(*v->canvas);
    if (edited_box(v) != b)
        begin_editing(v, b);
    if (!b || edited_box(v) != b)
        return;
    if (text)
        editor_in(v)->insertText(text_of(text));
    else if (editor_in(v)->isShowing())
        editor_in(v)->grabKeyboardFocus();
}

// The one edited box, or nothing.
static std::vector<t_object*> edited_boxes(View* v)
{
    auto* b = edited_box(v);
    return b ? std::vector<t_object*> { b } : std::vector<t_object*>();
}

void add_typing_messages(kiv::Class<View>& c)
{
    c.raw<begin_editing>("begineditbox")
        .raw<insert_box_text>("insertboxtext")
        .on<end_editing>("endeditbox")
        .on<highlight>("seteditboxhighlightedregion")
        .on<move_caret>("seteditboxcaretposition")
        .attribute<edited_boxes>("editbox");
    class_addtypedwrapper(c.get(), t_method(begin_editing_named), "begineditbox", ATOM_GIMME, 0);
}
