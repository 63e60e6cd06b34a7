// What a box "markup" is told, and what it tells its "listener" of the links that are clicked.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_markup {

using kiv::Message;

inline constexpr Message<void(const char* markup)> prepend2 { sym::prepend2 };      // in front of the text
inline constexpr Message<void(const char* link)> action { sym::action };            // a link was clicked

}

// The box's "listenermessage" names it. It brings the words of a link's action, or its text as it was written where "preservehref" is on.
namespace to_markup_listener {

using kiv::UnnamedMessage;

inline constexpr UnnamedMessage<void(int32_t count, t_atom* words)> linkaction;
inline constexpr UnnamedMessage<void(const char* link)> preservedlink;

}
