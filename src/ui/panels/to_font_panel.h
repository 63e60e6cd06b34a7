// What the font panel is told, and what it tells and asks in turn.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_font_panel {

inline constexpr kiv::Message<void(int32_t count, t_atom* targets, t_object* client)> set { sym::set };
inline constexpr kiv::Message<void()> show { sym::show };

}

// Each target, when it has got the font that the user has chosen.
namespace to_font_target {

inline constexpr kiv::Message<void()> fontinfochanged { sym::fontinfochanged };

}

// Whoever owns a new client: whether it is an inspector of the very targets.
namespace to_font_client_owner {

inline constexpr kiv::Message<bool(int32_t count, t_object** targets)> matchinspectees { sym::matchinspectees };

}
