#include "ui/dialogs/modality.h"

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "ui/windows/window_object.h"

static juce::ComponentPeer* topmost_dialog(const juce::Component* except)
{
    for (int i = 0; auto* modal = juce::Component::getCurrentlyModalComponent(i); ++i)
        if (auto* peer = modal != except && modal->isOnDesktop() ? modal->getPeer() : nullptr)
            if (!(peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary)
                && !modal->getProperties()["goesOnClickOutside"])
                return peer;
    return nullptr;
}

bool is_dialog_open() { return topmost_dialog(nullptr) != nullptr; }

juce::ComponentPeer* parent_of_dialog(const juce::Component* dialog)
{
    if (auto* outer = topmost_dialog(dialog))
        return outer;
    auto* in_use = object_attr_getobj(sym::kiv->thing, sym::activewindow);
    auto* x = is_object(in_use) ? as_jwind(in_use) : nullptr;
    return x && x->window && x->window->isVisible() ? x->window->getPeer() : nullptr;
}

juce::Component* window_below_dialog()
{
    auto* parent = parent_of_dialog(nullptr);
    return parent ? &parent->getComponent() : nullptr;
}

// JUCE offers the keyboard to a component, and then to its children in their explicit order.
static bool put_field_first(juce::Component& c)
{
    if (auto* field = dynamic_cast<juce::TextEditor*>(&c))
        return !field->isReadOnly();
    for (auto* child : c.getChildren()) {
        if (!child->isVisible() || !put_field_first(*child))
            continue;
        for (auto* sibling : c.getChildren())
            sibling->setExplicitFocusOrder(sibling == child ? 1 : 0);
        c.setWantsKeyboardFocus(false);
        return true;
    }
    return false;
}

void give_keyboard_to_first_field(juce::Component& dialog) { put_field_first(dialog); }
