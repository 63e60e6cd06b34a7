// What the menus' editing commands do in an unlocked view: with its selection, through the patcher's controller.
#include "patcherview/editing/editing_commands.h"

#include <kiv/convenience.h>
#include <kiv/menus.h>

#include <algorithm>
#include <unordered_set>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/messages/message_stack.h"
#include "core/object/object_range.h"
#include "patcher/cords/patchline.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/editing/controller.h"

// ---- the selection --------------------------------------------------------------------------------------------------

static std::vector<t_object*> selected_boxes(t_patcherview* v)
{
    std::vector<t_object*> found;
    for (auto* b : v->patcher->boxes())
        if (auto* c = v->canvas->getComponentForObject(b); c && c->isSelected())
            found.push_back(b);
    return found;
}

static std::vector<t_object*> selected_cords(t_patcherview* v)
{
    std::vector<t_object*> found;
    for (auto* l : v->patcher->lines())
        if (auto* c = v->canvas->getComponentForPatchline(l); c && c->isSelected())
            found.push_back(l);
    return found;
}

static int32_t answer(const std::vector<t_object*>& objects, int32_t* argc, t_atom** argv)
{
    AtomList atoms(int32_t(objects.size()), objects.data());
    return atoms_copyout(argc, argv, atoms.size(), atoms.data());
}

static std::unordered_set<t_object*> named(t_patcherview* v, int32_t argc, const t_atom* argv)
{
    std::unordered_set<t_object*> found;
    for (int32_t i = 0; i < argc && !v->is_locked(); ++i)
        found.insert(atom_getobj(&argv[i]));
    return found;
}

static int32_t get_boxes(t_patcherview* v, t_attribute* a, int32_t* argc, t_atom** argv)
{
    if (is_object(v->owner) && object_attr_get(v->owner, a->name))
        return object_attr_getvalueof(v->owner, a->name, argc, argv);
    auto boxes = selected_boxes(v);
    if (boxes.empty() && a->name == sym::fonttarget)
        boxes.push_back(v->patcher);
    return answer(boxes, argc, argv);
}

static int32_t set_boxes(t_patcherview* v, t_attribute*, int32_t argc, t_atom* argv)
{
    auto chosen = named(v, argc, argv);
    for (auto* b : v->patcher->boxes())
        if (auto* c = v->canvas->getComponentForObject(b))
            c->setSelected(chosen.contains(b));
    return 0;
}

static int32_t get_cords(t_patcherview* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    return answer(selected_cords(v), argc, argv);
}

static int32_t set_cords(t_patcherview* v, t_attribute*, int32_t argc, t_atom* argv)
{
    auto chosen = named(v, argc, argv);
    for (auto* l : v->patcher->lines())
        if (auto* c = v->canvas->getComponentForPatchline(l))
            c->setSelected(chosen.contains(l));
    return 0;
}

// ---- commands -------------------------------------------------------------------------------------------------------

namespace {

using Message = t_word (t_jpatchercontroller::*)(t_symbol*, kiv::Atoms);

// The controller shows in this view what it makes.
class EditingIn {
public:
    explicit EditingIn(t_patcherview* v)
        : controller(controller_of(v->patcher))
    {
        if (controller) {
            object_retain(controller);
            m_outer = std::exchange(controller->view, v);
        }
    }
    ~EditingIn()
    {
        if (controller) {
            controller->view = m_outer;
            object_release(controller);
        }
    }
    EditingIn(const EditingIn&) = delete;
    EditingIn& operator=(const EditingIn&) = delete;

    void send(Message message, t_symbol* selector, const std::vector<t_object*>& objects)
    {
        AtomList atoms(int32_t(objects.size()), objects.data());
        if (controller && !objects.empty())
            (controller->*message)(selector, atoms);
    }

    t_jpatchercontroller* const controller;

private:
    t_object* m_outer = nullptr;
};

struct Command {
    t_symbol* name;
    void (*act)(t_patcherview* v);
    bool (*is_enabled)(t_patcherview* v);
    bool waits_for_debugger = true;
};

}

static bool has_boxes(t_patcherview* v) { return !selected_boxes(v).empty(); }
static bool has_selection(t_patcherview* v) { return has_boxes(v) || !selected_cords(v).empty(); }
static bool can_paste(t_patcherview*) { return (clipboard_getdatatypes() & (CLIPBOARD_OLD_PATCHER | CLIPBOARD_PATCHER)) != 0; }

static void delete_selection(t_patcherview* v)
{
    auto boxes = selected_boxes(v), cords = selected_cords(v);
    EditingIn editing(v);
    if (!editing.controller || msg_stack_isactive())
        return;
    bool has_both = !boxes.empty() && !cords.empty();
    if (has_both)
        editing.controller->begin(transaction_label(sym::delete_).c_str());
    editing.send(&t_jpatchercontroller::remove_cords, sym::removelines, cords);
    editing.send(&t_jpatchercontroller::remove_boxes, sym::removeobjects, boxes);
    if (has_both)
        editing.controller->end();
}

static void select_all(t_patcherview* v)
{
    for (auto* b : v->patcher->boxes())
        if (auto* c = v->canvas->getComponentForObject(b))
            c->setSelected(c->isVisible() && !(b->background && v->patcher->bglocked));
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
                set_cords(v, nullptr, 0, nullptr);
                t_atom flags = as_atom(TO_FRONT | SCROLL_TO | SELECT | KEEP_ON_SCREEN);
                if (EditingIn editing(v); editing.controller)
                    editing.controller->paste(sym::paste, { &flags, 1 });
            },
            can_paste },
        { sym::clr, delete_selection, has_selection },
        { sym::dup,
            [](View* v) {
                set_cords(v, nullptr, 0, nullptr);
                edit_boxes<&C::duplicate>(v, sym::duplicate);
            },
            has_boxes },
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
    bool is_busy = (controller && controller->is_editing()) || (c && c->waits_for_debugger && msg_stack_isactive());
    return c && !is_busy && c->is_enabled(v);
}

void run_editing_command(t_patcherview* v, t_symbol* command)
{
    EventContext context(EVENTCONTEXT_UI, v, EVENTVARIANT_COMMAND);
    if (can_edit(v, command))
        find_command(command)->act(v);
}

void add_selection(t_class* c)
{
    auto method = [](auto function) { return reinterpret_cast<t_method>(function); };
    auto add = [&](const char* name, auto getter, t_method setter) {
        class_addattr(
            c, attribute_new(name, sym::object, ATTR_FLAG_NODICT | (setter ? 0 : ATTR_FLAG_NOSET), method(getter), setter));
    };
    add("selectedboxes", get_boxes, method(set_boxes));
    add("fonttarget", get_boxes, nullptr);
    add("selectedlines", get_cords, method(set_cords));
}
