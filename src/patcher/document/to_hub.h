// What a top-level patcher asks the hub of its parameters.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_hub {

inline constexpr kiv::Message<void(t_dictionary* document)> appendtodictionary { sym::appendtodictionary };

}

// Adds the names that the document gives to parameters: to all when it is open by itself, else to those in abstractions within its file.
void write_parameter_names(t_jpatcher* p, t_dictionary* d);
