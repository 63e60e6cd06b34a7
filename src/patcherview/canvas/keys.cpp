// Keys that no box has taken, while a patcher's window has the keyboard: they edit an unlocked patcher, and reach the
// view's delegate and whoever listens to all keys.
#include <kiv/keylistener.h>

#include <algorithm>

#include "core/messages/message_stack.h"
#include "patcher/box/to_box.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/gestures/cord_drag.h"
#include "patcherview/gestures/editing_keys.h"
#include "patcherview/view/search.h"
#include "ui/input/keyboard.h"

// Keys whose release is still to come. Nobody hears of those that were pressed while a cord was dragged.
struct KeyDown {
    juce::KeyPress key;
    bool is_heard;
};
static std::vector<KeyDown> keys_down;

static void send_to_key_listeners(int32_t (*send)(int32_t, int32_t, int32_t, int32_t), const juce::KeyPress& key)
{
    send(jkeyboard_keypress_tokeycode(key), key.getKeyCode(), modifiers_of(key.getModifiers()),
        jkeyboard_keycode_fromjuce(key.getKeyCode()));
}

// The view's delegate hears of keys as a box does.
static bool forward_key(t_patcherview* view, const to_box::Key& message, const juce::KeyPress& key, bool is_repeat = false)
{
    return message(view->keydelegate, view, jkeyboard_keycode_fromjuce(key.getKeyCode()),
        modifiers_of(key.getModifiers()) | (is_repeat ? MODIFIER_REPEATED : 0), jkeyboard_keypress_tokeycode(key));
}

bool PatcherComponent::handleKey(const juce::KeyPress& key)
{
    CanvasEvent event(*this, EVENTVARIANT_KEYBOARD);
    bool is_heard = !cord_drag->is_running();
    bool is_repeat = std::ranges::any_of(keys_down, [&](auto& down) { return down.key.getKeyCode() == key.getKeyCode(); });
    bool is_used = handle_editing_key(*this, key, is_repeat) || (!m_is_closed && forward_key(view, to_box::key, key, is_repeat));
    if (!is_repeat && !m_is_closed && !findParentComponentOfClass<PatcherComponent>() && !msg_stack_isactive()) {
        keys_down.push_back({ key, is_heard });
        if (is_heard)
            send_to_key_listeners(kiv_unicodekeydown, key);
    }
    if (!is_used && !m_is_closed && key.isKeyCode(juce::KeyPress::escapeKey))
        view->search->hide_bar();
    return is_used;
}

void PatcherComponent::handleKeyState()
{
    releaseKeys([](auto& key) { return !key.isCurrentlyDown(); });
}

// No canvas will hear of the release once the keyboard belongs to another kind of window.
void PatcherComponent::focusOfChildComponentChanged(FocusChangeType)
{
    if (m_is_closed && m_events == 0)
        return;      // in the destructor
    auto* focused = getCurrentlyFocusedComponent();
    if (!focused || !(dynamic_cast<PatcherComponent*>(focused) || focused->findParentComponentOfClass<PatcherComponent>()))
        releaseKeys([](auto&) { return true; });
}

void PatcherComponent::releaseKeys(bool (*is_released)(const juce::KeyPress& key))
{
    CanvasEvent event(*this, EVENTVARIANT_KEYBOARD);
    for (auto& [key, is_heard] : std::vector(keys_down.rbegin(), keys_down.rend())) {
        if (!is_released(key))
            continue;
        std::erase_if(keys_down, [&](auto& down) { return down.key == key; });
        if (!is_heard)
            continue;
        send_to_key_listeners(kiv_unicodekeyup, key);
        if (!m_is_closed)
            forward_key(view, to_box::keyup, key);
    }
}
