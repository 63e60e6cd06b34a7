// What the undo history asks what it holds: single commands, and groups of them.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_undo_element {

inline constexpr kiv::Message<void(t_object* target)> execute { sym::execute };
inline constexpr kiv::Message<void(t_dictionary* d)> appendtodictionary { sym::appendtodictionary };

}
