// What a dictionary is asked by whoever only knows that the object holds values.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_dictionary {

// The dictionary that it keeps under this key. The answer is 0 when there is one.
inline constexpr kiv::Message<int32_t(t_symbol* key, t_dictionary** value)> getdictionary { sym::getdictionary };

}
