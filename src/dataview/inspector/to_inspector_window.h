// What an inspector asks the window that it stands in.
#pragma once

#include "patcher/settings/to_inspected.h"

namespace to_inspector_window {

inline constexpr kiv::Message<t_symbol*()> getcommontabname { sym::getcommontabname };
inline constexpr kiv::Message<AttributeFilter()> getcommontabfiltermethod { sym::getcommontabfiltermethod };

// Whose font the font panel changes. The window may put another target into the list.
inline constexpr kiv::Message<t_object*(t_atom* targets)> getfontview { sym::getfontview };

}
