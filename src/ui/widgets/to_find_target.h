// What a find bar tells whoever searches for it, and what a view asks before it shows the bar.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_find_target {

using Action = kiv::Message<void()>;
inline constexpr Action findtextchanged { sym::findtextchanged }, findreturnkeypressed { sym::findreturnkeypressed };
inline constexpr Action findnextclicked { sym::findnextclicked }, findprevclicked { sym::findprevclicked };
inline constexpr Action findselectallclicked { sym::findselectallclicked }, finddoneclicked { sym::finddoneclicked };

// A text that tells how much was found. The place is the one on the screen below it.
using ResultsClick = kiv::Message<void(double x, double y)>;
inline constexpr ResultsClick findresults1clicked { sym::findresults1clicked }, findresults2clicked { sym::findresults2clicked };

// Whether there may be a find bar, and whether it has a button "Select All".
inline constexpr kiv::Message<void(int32_t* answer)> showfind { sym::showfind };
inline constexpr kiv::Message<bool()> find_enableselectall { sym::find_enableselectall };

}
