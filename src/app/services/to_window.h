// What a window is told and asked by whoever stands in it, and by the program. Its class is that of a window of its own ("jwind"), of a
// popup, or of what stands in the place of a window, such as the box around a subpatcher. A view passes some of it on to its window.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/geometry.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace juce {
class Component;
class ComponentPeer;
}

namespace to_window {

using kiv::Message;

// ---- showing
inline constexpr Message<void(int32_t is_in_front)> vis { sym::vis };
inline constexpr Message<void(int32_t is_closing)> invis { sym::invis };
inline constexpr Message<void()> bringtofront { sym::bringtofront }, sendtoback { sym::sendtoback };
inline constexpr Message<void()> movetomainscreen { sym::movetomainscreen };
inline constexpr Message<bool()> canclose { sym::canclose };
inline constexpr Message<void()> retain { sym::retain }, imbed { sym::imbed };      // somebody else counts on it

// ---- its place on the screen. The answer isn't 0 when that is done.
inline constexpr Message<int32_t(t_rect* rect)> getrect { sym::getrect };
inline constexpr Message<int32_t(const t_rect* rect)> setrect { sym::setrect };
inline constexpr Message<void()> moveifoffdisplay { sym::moveifoffdisplay };
using Switch = Message<void(t_object* sender, int32_t is_on)>;
inline constexpr Switch fullscreen { sym::fullscreen }, topmost { sym::topmost };

// A step of a script that shapes it, as users write it: "flags float", "exec".
inline constexpr Message<int32_t(t_symbol* selector, int32_t argc, t_atom* argv)> window { sym::window };

// Appends the messages that would make it as it is, for this receiver.
inline constexpr Message<void(t_binbuf* text, t_symbol* receiver)> savewindow { sym::savewindow };

// ---- what belongs to it
inline constexpr Message<t_object*()> getassoc { sym::getassoc };      // who gets its commands
inline constexpr Message<t_object*()> getowner { sym::getowner };
inline constexpr Message<void*()> getsyswind { sym::getsyswind };
inline constexpr Message<void(juce::ComponentPeer** peer)> getcomponentpeer { sym::getcomponentpeer };

// ---- who gets the keyboard when it is shown: a component, or a box of the patcher when the second answers
inline constexpr Message<void(juce::Component** component)> getdefaultfocuscomponent { sym::getdefaultfocuscomponent };
inline constexpr Message<bool()> focusonvis { sym::focusonvis };

}
