// What boxes ask the windows in which their texts are edited.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

// 0, or an error.
namespace to_text_window {

using kiv::Message;

inline constexpr Message<int32_t(const char* text, t_symbol* encoding)> settext { sym::settext };
inline constexpr Message<int32_t(const char* text, t_symbol* encoding)> inserttext { sym::inserttext };
inline constexpr Message<int32_t(char** text)> gettext { sym::gettext };      // the caller frees the text

}
