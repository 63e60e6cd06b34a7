// What a patcher's view is told and asked. Places are those of its canvas.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/geometry.h>
#include <kiv/jgraphics.h>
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

// ---- places and pictures
inline constexpr Message<void(double x, double y, int32_t* screen_x, int32_t* screen_y)> canvastoscreen { sym::canvastoscreen };
inline constexpr Message<int32_t(t_symbol* command, t_rect* bounds)> gettoolbaritemscreenbounds {
    sym::gettoolbaritemscreenbounds
};
inline constexpr Message<t_jsurface*(t_rect* area, double zoom)> getzoomedimage { sym::getzoomedimage };      // the caller's

// Appends the messages that would make its window as it is, for this receiver.
inline constexpr Message<void(t_binbuf* text, t_symbol* receiver)> savewindow { sym::savewindow };

// ---- marks. A persistent tinge is answered.
inline constexpr Message<void*(
    int32_t count, t_atom* boxes, t_atom* colors, int32_t scrolls, int32_t is_animated, int32_t is_persistent)>
    tinge { sym::tinge };
inline constexpr Message<void(int32_t flag)> dragactive { sym::dragactive };      // while a drag is over it

// ---- files that are dragged over the canvas
using AboutFiles = Message<bool(double x, double y, int32_t count, t_atom* files)>;
inline constexpr AboutFiles isinterestedinfiledrag { sym::isinterestedinfiledrag };
inline constexpr AboutFiles dragenter { sym::dragenter }, dragmove { sym::dragmove }, dragexit { sym::dragexit };
inline constexpr AboutFiles dropfiles { sym::dropfiles };

}
