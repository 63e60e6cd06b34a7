// What a patcher asks its project.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_project {

inline constexpr kiv::Message<t_dictionary*()> serialize { sym::serialize };      // the caller's

}
