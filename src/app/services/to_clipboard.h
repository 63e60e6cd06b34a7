// What the clipboard's object is told.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_clipboard {

// Puts it there as text. The answer is 0 when that is done.
inline constexpr kiv::Message<int32_t(t_dictionary* content)> fromdictionary { sym::fromdictionary };

}
