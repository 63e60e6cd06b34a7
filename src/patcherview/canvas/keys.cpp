// Keys that no box has taken, while a patcher's window has the keyboard: the view's delegate hears of them, and whoever listens
// to all keys.
#include <kiv/keylistener.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "patcherview/canvas/canvas.h"
#include "system/events/event_context.h"
#include "ui/input/keyboard.h"

// Keys that any canvas has reported as pressed and not yet as released.
static std::vector<juce::KeyPress> keys_down;

static void send_to_key_listeners(int32_t (*send)(int32_t, int32_t, int32_t, int32_t), const juce::KeyPress& key)
{
    send(jkeyboard_keypress_tokeycode(key), key.getKeyCode(), modifiers_of(key.getModifiers()),
        jkeyboard_keycode_fromjuce(key.getKeyCode()));
}

static bool forward_key(t_patcherview* view, t_symbol* selector, const juce::KeyPress& key)
{
    auto* x = view->keydelegate;
    return x && zgetfn(x, selector)
        && object_method(x, selector, view, jkeyboard_keycode_fromjuce(key.getKeyCode()), modifiers_of(key.getModifiers()),
               jkeyboard_keypress_tokeycode(key))
        != 0;
}

bool PatcherComponent::handleKey(const juce::KeyPress& key)
{
    EventContext context(EVENTCONTEXT_UI, view, EVENTVARIANT_KEYBOARD);
    juce::Component::SafePointer<PatcherComponent> self(this);
    bool is_used = forward_key(view, sym::key, key);
    bool is_inside_another = self && findParentComponentOfClass<PatcherComponent>();
    if (self && !is_inside_another && std::find(keys_down.begin(), keys_down.end(), key) == keys_down.end()) {
        keys_down.push_back(key);
        send_to_key_listeners(kiv_unicodekeydown, key);
    }
    return is_used;
}

void PatcherComponent::handleKeyState()
{
    releaseKeys([](auto& key) { return !key.isCurrentlyDown(); });
}

// No canvas will hear of the release once the keyboard belongs to another kind of window.
void PatcherComponent::focusOfChildComponentChanged(FocusChangeType)
{
    auto* focused = getCurrentlyFocusedComponent();
    if (!focused || !(dynamic_cast<PatcherComponent*>(focused) || focused->findParentComponentOfClass<PatcherComponent>()))
        releaseKeys([](auto&) { return true; });
}

void PatcherComponent::releaseKeys(bool (*is_released)(const juce::KeyPress& key))
{
    EventContext context(EVENTCONTEXT_UI, view, EVENTVARIANT_KEYBOARD);
    juce::Component::SafePointer<PatcherComponent> self(this);
    for (auto& key : std::vector(keys_down.rbegin(), keys_down.rend())) {
        if (!self || !is_released(key))
            continue;
        std::erase(keys_down, key);
        send_to_key_listeners(kiv_unicodekeyup, key);
        if (self)
            forward_key(view, sym::keyup, key);
    }
}
