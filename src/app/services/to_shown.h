// What a window asks the object that it shows, such as a view or a text. A view asks its own owner the same things first.
#pragma once

#include <kiv/message.h>
#include <kiv/path.h>

#include "core/atoms/known_symbols.h"

namespace to_shown {

using kiv::Message;

// The window in which it stands, or itself when it is one.
inline constexpr Message<t_object*()> getwind { sym::getwind };

// ---- saving. The answer is 0, or that of an owner who was asked in turn.
inline constexpr Message<int32_t(int32_t* count, uint32_t** types)> gettypelist { sym::gettypelist };
inline constexpr Message<int32_t(uint32_t* type)> getdeftype { sym::getdeftype };
inline constexpr Message<int32_t(char* extension)> getdefext { sym::getdefext };
inline constexpr Message<int32_t(int32_t* is_saved)> rawsave { sym::rawsave };
inline constexpr Message<int32_t(const char* name, t_pathid path, int32_t is_save_path)> saveto { sym::saveto };

}
