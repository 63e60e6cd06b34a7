// What is asked of an attribute of any kind.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_attribute {

inline constexpr kiv::Message<t_symbol*()> getname { sym::getname };
inline constexpr kiv::Message<int32_t()> getoffset { sym::getoffset };      // of its field in the object; 0: it has none

}
