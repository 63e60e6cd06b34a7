// What the window of search paths asks and tells the object whose folders it edits. Slots are counted from 1.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_path_client {

using kiv::Message;

inline constexpr Message<int32_t()> pathslot_getprefsize { sym::pathslot_getprefsize };      // how many slots there are
inline constexpr Message<bool(int32_t slot)> pathslot_isreadonly { sym::pathslot_isreadonly };
inline constexpr Message<void(int32_t slot, t_symbol** name)> pathslot_getname { sym::pathslot_getname };
inline constexpr Message<void(int32_t slot, t_symbol* name)> pathslot_setname { sym::pathslot_setname };
inline constexpr Message<void(int32_t slot, t_symbol** folder)> pathslot_getpath { sym::pathslot_getpath };
inline constexpr Message<void(int32_t slot, t_symbol* folder)> pathslot_setpath { sym::pathslot_setpath };

// The flags are 1 when the folders in it count, too.
inline constexpr Message<void(int32_t slot, int32_t* flags)> pathslot_getflags { sym::pathslot_getflags };
inline constexpr Message<void(int32_t slot, int32_t flags)> pathslot_setflags { sym::pathslot_setflags };
inline constexpr Message<void(int32_t slot, t_symbol* folder, int32_t flags, t_symbol* name)> pathslot_addslot {
    sym::pathslot_addslot
};
inline constexpr Message<void(int32_t slot)> pathslot_removeslot { sym::pathslot_removeslot };

inline constexpr Message<void()> wclose { sym::wclose };      // the user has closed the window

}
