// What a canvas tells its view, and what the view then tells its owner, with itself in front.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

// Files that are dragged over the canvas.
namespace to_view {

using AboutFiles = kiv::Message<bool(double x, double y, int32_t count, t_atom* files)>;
inline constexpr AboutFiles isinterestedinfiledrag { sym::isinterestedinfiledrag };
inline constexpr AboutFiles dragenter { sym::dragenter }, dragmove { sym::dragmove }, dragexit { sym::dragexit };
inline constexpr AboutFiles dropfiles { sym::dropfiles };

}

namespace to_view_owner {

using AboutFiles = kiv::Message<bool(t_object* view, double x, double y, int32_t count, t_atom* files)>;
inline constexpr AboutFiles isinterestedinfiledrag { sym::isinterestedinfiledrag };      // else: whether it answers dropfiles
inline constexpr AboutFiles dragenter { sym::dragenter }, dragmove { sym::dragmove }, dragexit { sym::dragexit };
inline constexpr AboutFiles dropfiles { sym::dropfiles };

inline constexpr kiv::Message<void(t_object* view)> patcherview_invis { sym::patcherview_invis };

}
