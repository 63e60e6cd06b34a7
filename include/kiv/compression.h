// Patchers as text that survives mail and web pages, as Copy Compressed writes it. The handles are resized; 0 is success.
#pragma once

#include <kiv/memory.h>

KIV_BEGIN

int32_t compression_compressjson(const char* bytes, int32_t length, t_handle text) noexcept;
int32_t compression_decompressjson(const char* text, int32_t length, t_handle bytes) noexcept;      // with a zero byte behind
int32_t compression_iscompressedjson(const char* text, int32_t length) noexcept;                    // 1 for such a text

KIV_END
