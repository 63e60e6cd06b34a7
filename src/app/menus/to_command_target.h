// What menus, keys and toolbars ask whoever gets their commands: the kiv object, a window's view or text, and what stands behind that.
// The commands themselves are messages of users.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_command_target {

// Whether the command can be chosen now: 0 it can't, -1 its entry stays as it is. `is_known` tells whoever asks an owner first, and
// itself next, that there is no need for the latter.
inline constexpr kiv::Message<int32_t(t_symbol* command, int32_t* is_known)> updatecommand { sym::updatecommand };

}
