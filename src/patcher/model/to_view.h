// What a patcher's view is told and asked. Places are those of its canvas.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace juce {
class Component;
}

namespace to_view {

using kiv::Message;

// ---- the components that it shows. They answer 0, or -1 without one.
inline constexpr Message<int32_t(t_object* box, juce::Component** component)> boxcomponent { sym::boxcomponent };
inline constexpr Message<int32_t(t_object* box, juce::Component* component)> setcontainedcomponent { sym::setcontainedcomponent };
inline constexpr Message<int32_t(juce::Component** component)> patchercontentcomponent { sym::patchercontentcomponent };
inline constexpr Message<int32_t(juce::Component** component)> getframecomponent { sym::getframecomponent };

// ---- files that are dragged over the canvas
using AboutFiles = Message<bool(double x, double y, int32_t count, t_atom* files)>;
inline constexpr AboutFiles isinterestedinfiledrag { sym::isinterestedinfiledrag };
inline constexpr AboutFiles dragenter { sym::dragenter }, dragmove { sym::dragmove }, dragexit { sym::dragexit };
inline constexpr AboutFiles dropfiles { sym::dropfiles };

}
