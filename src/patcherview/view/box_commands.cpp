#include "patcherview/view/box_commands.h"

#include "core/atoms/known_symbols.h"
#include "patcherview/components/box_component.h"

static t_jbox* focused_box(t_patcherview* v, t_symbol* command)
{
    auto is = [=](auto*... names) { return ((command == names) || ...); };
    if (!is(sym::undo, sym::redo, sym::cut, sym::copy, sym::copycompressed, sym::paste, sym::clr, sym::dup, sym::selectall))
        return nullptr;
    auto* c = BoxComponent::findEnclosingBoxComponent(juce::Component::getCurrentlyFocusedComponent());
    return c && c->view() == v && zgetfn(c->box(), sym::copy_forview) ? c->box() : nullptr;
}

std::optional<bool> is_enabled_in_focused_box(t_patcherview* v, t_symbol* command)
{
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
    auto* b = focused_box(v, command);
    if (b && command == sym::copy)
        object_method(b, sym::copy_forview, v);
    else if (b && command == sym::selectall)
        object_method(b, sym::selectall_forview, v);
    else if (b && command == sym::paste)
        object_method_typed(b, command, 0, nullptr, nullptr);
    return b != nullptr;
}
