// What a patcher's editing controller is asked and told from below it.
#pragma once

#include <kiv/jbox.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_controller {

inline constexpr kiv::Message<int32_t(t_jbox* b, t_symbol* name)> applyprototype { sym::applyprototype };      // can be undone

// All that happens between these two is one step to undo.
inline constexpr kiv::Message<int32_t(const char* label)> begintransaction { sym::begintransaction };
inline constexpr kiv::Message<int32_t()> endtransaction { sym::endtransaction };

}
