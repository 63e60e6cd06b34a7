#include "objects/keylisteners.h"

#include <algorithm>

#include "core/symbols.h"

namespace {

using Listener = void (*)(int32_t character, int32_t platform_key, int32_t modifiers, int32_t key);

constexpr int32_t is_not_reported = 512;

// As the boxes give them out, for each of the bits that components know.
int32_t modifier_number(int32_t modifiers)
{
    constexpr struct {
        int32_t bit, number;
    } numbers[] = { { 1, 256 }, { 2, 512 }, { 256, 1024 }, { 8, 2048 }, { 4, 4096 } };
    int32_t result = 0;
    for (auto [bit, number] : numbers)
        if (modifiers & bit)
            result |= number;
    return result;
}

void send(t_outlet* o, int32_t value)
{
    if (o)
        outlet_int(o, value);
}

int32_t report(t_symbol* listener, const KeyOutlets& outlets, int32_t character, int32_t platform_key, int32_t modifiers, int32_t key)
{
    if (auto function = reinterpret_cast<Listener>(listener->thing))
        function(character, platform_key, modifiers, key);
    if (std::none_of(outlets.begin(), outlets.end(), [](auto* o) { return o; }))
        return 0;
    if (modifiers & is_not_reported)
        return 1;
    send(outlets[3], key);
    send(outlets[2], modifier_number(modifiers));
    if (platform_key != -1)
        send(outlets[1], platform_key);
    if (character != 0)
        send(outlets[0], character);
    return 1;
}

}

int32_t kiv_unicodekeydown(int32_t character, int32_t platform_key, int32_t modifiers, int32_t key) noexcept
{
    return report(sym::keylistener, pressed_key_outlets, character, platform_key, modifiers, key);
}

int32_t kiv_unicodekeyup(int32_t character, int32_t platform_key, int32_t modifiers, int32_t key) noexcept
{
    return report(sym::keyuplistener, released_key_outlets, character, platform_key, modifiers, key);
}
