// What is asked of whoever receives what comes in through an inlet.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_inlet {

inline constexpr kiv::Message<t_word(t_symbol* type)> checkin { sym::checkin };      // 0 when such messages may come

}
