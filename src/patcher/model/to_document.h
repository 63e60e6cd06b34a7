// What a document is told by whoever has read it from a file.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_document {

// The format is 0 for today's documents and texts, 1 and 2 for the old binary ones.
inline constexpr kiv::Message<void(const char* name, int32_t folder, int32_t format)> filename { sym::filename };

}
