// What the reference bar tells its list, a box "refbar".
#pragma once

#include <kiv/dictionary.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_reference_list {

// Each category is a name with the dictionary of its entries.
inline constexpr kiv::Message<void(t_dictionary* categories)> dictionary_categories { sym::dictionary_categories };

}
