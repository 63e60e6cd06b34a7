// Keys pressed and released in the program's windows, on their way to the boxes that report them. A window that gets one
// hands it on here, on the main thread.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

// The character is 0 for keys without one, the platform's key code -1 when there is none; the modifiers are those that boxes
// get. They answer whether any box listens. The things of the symbols "##keylistener##" and "##keyuplistener##" may be
// functions; they are called first, with the same four.
int32_t kiv_unicodekeydown(int32_t character, int32_t platform_key, int32_t modifiers, int32_t key) noexcept;
int32_t kiv_unicodekeyup(int32_t character, int32_t platform_key, int32_t modifiers, int32_t key) noexcept;

KIV_END
