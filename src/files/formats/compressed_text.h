// Patchers as text that survives mail and web pages: packed with zlib, in 64 characters, between two marker lines.
#pragma once

#include <kiv/compression.h>

#include <optional>
#include <string>
#include <string_view>

std::string compressed_text(std::string_view bytes);
std::optional<std::string> decompressed(std::string_view text);      // nothing when it is damaged
