// What the lower layers ask a patcher and its parts.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_patcher {

using kiv::Message;

// ---- cords. An end is an inlet or an outlet of the box.
inline constexpr Message<void(void* box, int32_t is_by_box, t_object* end)> freelinesconnectedto { sym::freelinesconnectedto };
inline constexpr Message<t_object*(t_object* source, t_object* destination, int32_t outlet, int32_t inlet)> linefromobjects {
    sym::linefromobjects
};

// What a new box of the class begins with, where the patcher has defaults of its own; else null. Valid until the next question.
inline constexpr Message<t_dictionary*(t_class* c)> getoverriddenprototype { sym::getoverriddenprototype };

// A collective opens it, as one of its top-level patchers.
inline constexpr Message<void(int32_t stays_open)> frontcoll { sym::frontcoll };

}

// The defaults that a patcher has of its own.
namespace to_defaults {

inline constexpr kiv::Message<t_dictionary*(t_class* c)> createoverridenprototype {
    sym::createoverridenprototype
};      // the caller's

}

namespace to_cord {

inline constexpr kiv::Message<void(int32_t is_on)> pulsate { sym::pulsate };      // the message that is held would pass it

}
