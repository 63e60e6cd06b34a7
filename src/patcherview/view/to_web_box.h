// What the menus' commands ask and tell a box "jweb", which shows a page. The answer is 1 when the command would do something.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_web_box {

using Question = kiv::Message<void(char* answer)>;
inline constexpr Question canback { sym::canback }, canforward { sym::canforward };
inline constexpr Question cancut { sym::cancut }, cancopy { sym::cancopy }, canpaste { sym::canpaste };
inline constexpr Question canselectall { sym::canselectall };

using Action = kiv::Message<void()>;
inline constexpr Action bcut { sym::bcut }, bcopy { sym::bcopy }, bpaste { sym::bpaste }, selectall { sym::selectall };

}
