#include "patcherview/view/box_commands.h"

#include "core/atoms/known_symbols.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/components/box_component.h"

static BoxComponent* box_with_keyboard()
{
    return BoxComponent::findEnclosingBoxComponent(juce::Component::getCurrentlyFocusedComponent());
}

static t_jbox* focused_box(t_patcherview* v, t_symbol* command)
{
    auto is = [=](auto*... names) { return ((command == names) || ...); };
    if (!is(sym::undo, sym::redo, sym::cut, sym::copy, sym::copycompressed, sym::paste, sym::clr, sym::dup, sym::selectall))
        return nullptr;
    auto* c = box_with_keyboard();
    return c && c->view() == v && zgetfn(c->box(), sym::copy_forview) ? c->box() : nullptr;
}

// A box that shows a page is asked for each command whether that is possible.
namespace {
struct PageCommand {
    t_jbox* box = nullptr;
    t_symbol* question = nullptr;
    t_symbol* message = nullptr;
};
}

static PageCommand command_of_focused_page(t_patcherview* v, t_symbol* command)
{
    auto* c = box_with_keyboard();
    if (!c || !v->canvas->isParentOf(c) || !zgetfn(c->box(), sym::canselectall))      // it may lie in a bpatcher
        return {};
    return command == sym::cut      ? PageCommand { c->box(), sym::cancut, sym::bcut }
        : command == sym::copy      ? PageCommand { c->box(), sym::cancopy, sym::bcopy }
        : command == sym::paste     ? PageCommand { c->box(), sym::canpaste, sym::bpaste }
        : command == sym::selectall ? PageCommand { c->box(), sym::canselectall, sym::selectall }
                                    : PageCommand {};
}

std::optional<bool> is_enabled_in_focused_box(t_patcherview* v, t_symbol* command)
{
    if (auto page = command_of_focused_page(v, command); page.box) {
        char is_possible = 0;
        object_method(page.box, page.question, &is_possible);
        return is_possible != 0;
    }
    auto* b = focused_box(v, command);
    if (!b)
        return {};
    int32_t can_copy = 0;
    if (command == sym::copy)
        object_method(b, sym::cancopy_forview, v, &can_copy);
    return can_copy || command == sym::selectall || (command == sym::paste && zgetfn(b, command));
}

bool run_in_focused_box(t_patcherview* v, t_symbol* command)
{
    if (auto page = command_of_focused_page(v, command); page.box) {
        object_method(page.box, page.message);
        return true;
    }
    auto* b = focused_box(v, command);
    if (b && command == sym::copy)
        object_method(b, sym::copy_forview, v);
    else if (b && command == sym::selectall)
        object_method(b, sym::selectall_forview, v);
    else if (b && command == sym::paste)
        object_method_typed(b, command, 0, nullptr, nullptr);
    return b != nullptr;
}
