// What is asked of a source of names, which adds a category to those of the object data.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_source {

using kiv::Message;

// The arrays are the caller's. Null in the place of the kinds: they aren't wanted.
inline constexpr Message<void(int32_t* count, t_symbol*** names, t_symbol*** kinds)> execute { sym::execute };
inline constexpr Message<void(t_symbol** label)> getlabel { sym::getlabel };      // the category's name

}
