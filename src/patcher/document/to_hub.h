// What a top-level patcher asks the hub of its parameters.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_hub {

inline constexpr kiv::Message<void(t_dictionary* document)> appendtodictionary { sym::appendtodictionary };

}
