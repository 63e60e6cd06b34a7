// What a drag tells its items. Their names are asked with "getname", which is no message of our own alone.
#pragma once

#include <kiv/jbox.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_drag_item {

inline constexpr kiv::Message<void(int32_t* selects_new_box)> selectdropped { sym::selectdropped };
inline constexpr kiv::Message<void(t_object* made)> dragobjectcreated { sym::dragobjectcreated };

}
