// Key presses and releases that nothing in a patcher's view has taken. The view hands them on here: first to the function
// that is the thing of "##keylistener##" or "##keyuplistener##", then to the key and keyup boxes.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

typedef void (*t_keylistener)(int32_t character, int32_t key, int32_t modifiers, int32_t code);

// `character` is 0 for a key without one, `key` the platform's code or -1, `code` the same on every platform, and the
// modifiers are those of every mouse and key message. They answer 1 when any box of the kind was ever made.
int32_t kiv_unicodekeydown(int32_t character, int32_t key, int32_t modifiers, int32_t code) noexcept;
int32_t kiv_unicodekeyup(int32_t character, int32_t key, int32_t modifiers, int32_t code) noexcept;

KIV_END
