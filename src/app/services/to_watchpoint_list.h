// What the list of all watchpoints is told.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

struct t_wiretap;

namespace to_watchpoint_list {

inline constexpr kiv::Message<void(t_wiretap* added)> addwiretap { sym::addwiretap };
inline constexpr kiv::Message<void()> redrawrows { sym::redrawrows };

}
