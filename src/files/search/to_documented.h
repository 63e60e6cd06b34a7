// What is asked of an object whose pages aren't named after its class.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_documented {

inline constexpr kiv::Message<void(char* name)> helpname { sym::helpname };      // which has 2048 bytes

}
