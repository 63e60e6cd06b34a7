// What the reader of documents tells the kiv object.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_kiv {

inline constexpr kiv::Message<void(int32_t major)> checkpatcherversion {
    sym::checkpatcherversion
};      // of the program that wrote it

}
