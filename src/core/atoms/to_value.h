// What is asked of objects that stand for a value: strings, lists of atoms, dictionaries.
#pragma once

#include <kiv/memory.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_value {

using kiv::Message;

inline constexpr Message<const char*()> getptr { sym::getptr };      // a string's text

// Its bytes, as they travel between programs. The answer is 0, or an error.
inline constexpr Message<int32_t(t_handle* bytes)> serializeblob { sym::serializeblob };      // the caller frees them
inline constexpr Message<int32_t(int32_t size, const char* bytes)> deserializeblob { sym::deserializeblob };

}
