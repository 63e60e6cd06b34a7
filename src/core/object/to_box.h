// What an object tells the box that holds it.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_box {

inline constexpr kiv::Message<void(t_object* x)> objectended { sym::objectended };      // it is being freed, and the box goes on

}
