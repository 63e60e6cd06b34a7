#include "patcherview/view/box_commands.h"

#include "core/atoms/known_symbols.h"
#include "patcher/box/to_box.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/components/box_component.h"
#include "patcherview/view/to_web_box.h"
#include "ui/input/text_commands.h"

static BoxComponent* box_around_keyboard()
{
    return BoxComponent::findEnclosingBoxComponent(juce::Component::getCurrentlyFocusedComponent());
}

// ---- a page ---------------------------------------------------------------------------------------------------------

namespace {
struct PageCommand {
    t_jbox* box = nullptr;
    const to_web_box::Question* question = nullptr;
    const to_web_box::Action* action = nullptr;
};
}

static PageCommand page_command(t_patcherview* v, t_symbol* command)
{
    auto* c = box_around_keyboard();
    if (!c || !v->canvas->isParentOf(c) || !to_web_box::canselectall.is_answered_by(c->box()))      // it may lie in a bpatcher
        return {};
    return command == sym::cut      ? PageCommand { c->box(), &to_web_box::cancut, &to_web_box::bcut }
        : command == sym::copy      ? PageCommand { c->box(), &to_web_box::cancopy, &to_web_box::bcopy }
        : command == sym::paste     ? PageCommand { c->box(), &to_web_box::canpaste, &to_web_box::bpaste }
        : command == sym::selectall ? PageCommand { c->box(), &to_web_box::canselectall, &to_web_box::selectall }
                                    : PageCommand {};
}

std::optional<bool> can_edit_page(t_patcherview* v, t_symbol* command)
{
    auto page = page_command(v, command);
    if (!page.box)
        return {};
    char is_possible = 0;
    (*page.question)(page.box, &is_possible);
    return is_possible != 0;
}

void edit_page(t_patcherview* v, t_symbol* command, kiv::Atoms)
{
    auto page = page_command(v, command);
    (*page.action)(page.box);
}

// ---- program text ---------------------------------------------------------------------------------------------------

static t_jbox* code_box(t_patcherview* v)
{
    auto* c = box_around_keyboard();
    return c && c->view() == v && to_box::copy_forview.is_answered_by(c->box()) ? c->box() : nullptr;
}

std::optional<bool> can_edit_code(t_patcherview* v, t_symbol* command)
{
    auto* b = code_box(v);
    if (!b || !is_editing_command(command))
        return {};
    int32_t can_copy = 0;
    if (command == sym::copy)
        to_box::cancopy_forview(b, v, &can_copy);
    return can_copy || command == sym::selectall || (command == sym::paste && zgetfn(b, command));
}

void edit_code(t_patcherview* v, t_symbol* command, kiv::Atoms)
{
    auto* b = code_box(v);
    if (command == sym::paste)
        object_method_typed(b, command, 0, nullptr, nullptr);
    else if (command == sym::copy)
        to_box::copy_forview(b, v);
    else
        to_box::selectall_forview(b, v);
}

// ---- any box of a locked patcher ------------------------------------------------------------------------------------

static t_jbox* focused_box(t_patcherview* v)
{
    auto* c = dynamic_cast<BoxComponent*>(juce::Component::getCurrentlyFocusedComponent());
    c = c ? c : box_around_keyboard();
    return c && c->view() == v ? c->box() : nullptr;
}

static t_symbol* message_for_box(t_symbol* command)
{
    return command == sym::cut  ? sym::bcut
        : command == sym::copy  ? sym::bcopy
        : command == sym::paste ? sym::bpaste
        : command == sym::clr   ? sym::bclear
                                : nullptr;
}

std::optional<bool> can_edit_locked_box(t_patcherview* v, t_symbol* command)
{
    if (!v->is_locked())
        return {};
    auto* b = focused_box(v);
    auto* message = message_for_box(command);
    return b && message && zgetfn(object_of(b), message);
}

void edit_locked_box(t_patcherview* v, t_symbol* command, kiv::Atoms)
{
    auto* b = focused_box(v);
    object_method(object_of(b), message_for_box(command), b);
}
