// Presets remember what objects say of themselves. One that wants to be remembered has a method "preset" without arguments,
// and calls these from it; when the preset is recalled it gets the messages that they made. Outside of such a call they do
// nothing.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

void preset_int(void* x, int32_t value) noexcept;      // "int" and the value
void preset_set(void* x, int32_t value) noexcept;      // "set" and the value

// Any message, as binbuf_vinsert takes it: "ossl", object, its class's name, selector, value.
void preset_store(const char* format, ...) noexcept;

KIV_END
