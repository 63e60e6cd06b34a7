// What is asked of an "mgraphics" and of an "mgraphics_pattern".
#pragma once

#include <kiv/jgraphics.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_mgraphics {

inline constexpr kiv::Message<t_jsurface*()> get_surface_private {
    sym::get_surface_private
};      // on which it draws, or its own

}
