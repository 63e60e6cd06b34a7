// What the editing controller of a patcher is told from below it. All that happens between these two is one step to undo.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_editing_controller {

inline constexpr kiv::Message<int32_t(const char* label)> begintransaction { sym::begintransaction };
inline constexpr kiv::Message<int32_t()> endtransaction { sym::endtransaction };

}
