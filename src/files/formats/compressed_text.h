// Patchers as text that survives mail and web pages: packed with zlib, in 64 characters, between two marker lines.
#pragma once

#include <kiv/memory.h>

#include <optional>
#include <string>
#include <string_view>

std::string compressed_text(std::string_view bytes);
std::optional<std::string> decompressed(std::string_view text);      // nothing when it is damaged

// Compressing and decompressing into handles, which are resized.
int32_t compression_compressjson(const char* bytes, int32_t length, t_handle text);
int32_t compression_decompressjson(const char* text, int32_t length, t_handle bytes);      // with a zero byte behind
int32_t compression_iscompressedjson(const char* text, int32_t length);
