// What a view tells and asks its owner.
#pragma once

#include <kiv/geometry.h>
#include <kiv/jgraphics.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_view_owner {

// Files that are dragged over its canvas.
using AboutFiles = kiv::Message<bool(t_object* view, double x, double y, int32_t count, t_atom* files)>;
inline constexpr AboutFiles isinterestedinfiledrag { sym::isinterestedinfiledrag };      // else: whether it answers dropfiles
inline constexpr AboutFiles dragenter { sym::dragenter }, dragmove { sym::dragmove }, dragexit { sym::dragexit };
inline constexpr AboutFiles dropfiles { sym::dropfiles };

inline constexpr kiv::Message<void(t_object* view)> patcherview_invis { sym::patcherview_invis };

// Where it stands on the screen, by itself and with its bars. The answer is true when the owner has dealt with it.
using Place = kiv::Message<bool(t_rect* rect)>;
inline constexpr Place getrect { sym::getrect }, setrect { sym::setrect };
inline constexpr Place getwindowrect { sym::getwindowrect }, setwindowrect { sym::setwindowrect };

// How it looks. The icon stays the owner's.
inline constexpr kiv::Message<void()> updatelookandfeel { sym::updatelookandfeel };
inline constexpr kiv::Message<t_jsurface*()> geticon { sym::geticon };
inline constexpr kiv::Message<int32_t()> drawsresizer { sym::drawsresizer };
inline constexpr kiv::Message<void(int32_t* is_allowed)> allowmagnifier { sym::allowmagnifier };      // else it isn't

}
