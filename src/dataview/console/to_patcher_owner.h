// What is asked of the object that owns a patcher, such as a collection of sounds with a window of its own.
#pragma once

#include <kiv/jpatcher.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_patcher_owner {

// Shows the patcher in its own way, and answers the view; null when it has none. An object without a patcher may know who shows it: it is
// asked with null.
inline constexpr kiv::Message<t_object*(t_jpatcher* p)> openassoc { sym::openassoc };

// A tab of the sidebar was chosen. The owner may show something of its own there.
inline constexpr kiv::Message<void(t_object* view, t_symbol* tab, int32_t* is_taken)> drawertabclicked { sym::drawertabclicked };

}
