// What a window's view asks and tells the controller of its drawer.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_drawer_controller {

using kiv::Message;

inline constexpr Message<t_symbol*()> getfirsttab { sym::getfirsttab };
inline constexpr Message<void(t_symbol* name)> selecttab { sym::selecttab };
inline constexpr Message<void()> showreference { sym::showreference };
inline constexpr Message<void(int32_t in_drawer)> showconsole { sym::showconsole };      // else in a window of its own

}
