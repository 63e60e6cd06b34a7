// What a box asks its patcher's editing controller, so that it can be undone.
#pragma once

#include <kiv/jbox.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_controller {

inline constexpr kiv::Message<int32_t(t_jbox* b, t_symbol* name)> applyprototype { sym::applyprototype };

}
