// What a window asks the object that it shows, such as a view or a text. A view asks its own owner the same things first.
#pragma once

#include <kiv/geometry.h>
#include <kiv/message.h>
#include <kiv/path.h>

#include "core/atoms/known_symbols.h"

namespace juce {
class Component;
}

namespace to_shown {

using kiv::Message;

// The window in which it stands, or itself when it is one.
inline constexpr Message<t_object*()> getwind { sym::getwind };

// What fills its window, and the part of it that limits the window's size. The answer is 0.
inline constexpr Message<int32_t(juce::Component** component)> getcomponent { sym::getcomponent };
inline constexpr Message<int32_t(juce::Component** component)> patchercomponent { sym::patchercomponent };

inline constexpr Message<void()> vis { sym::vis };
inline constexpr Message<void(t_pt point, int32_t is_animated)> scrollto { sym::scrollto };

// ---- what happens to its window
inline constexpr Message<void(int32_t is_active)> activate { sym::activate };      // the user works in it, or in another
inline constexpr Message<void(int32_t is_in_front)> processactive { sym::processactive };      // the program
inline constexpr Message<void()> invalidatetoolbar { sym::invalidatetoolbar };
// Before and after it is made anew.
inline constexpr Message<void()> recreate_invis { sym::recreate_invis }, recreate_vis { sym::recreate_vis };

// F1 in the menu bar: whether it shows a page about what is selected.
inline constexpr Message<bool()> helpkey { sym::helpkey };

// ---- closing. It settles what becomes of changes: 2 they are discarded, 3 they need no saving, 4 it stays open, 0 the window asks the
// user. What a view's owner answers is the view's answer, unless it is 0.
inline constexpr Message<int32_t(const char* question, int16_t* settled)> okclose { sym::okclose };
inline constexpr Message<void()> close { sym::close };
inline constexpr Message<bool()> forbidclose { sym::forbidclose };

// A window that others hold, too, is only hidden, by itself or by what it shows.
inline constexpr Message<bool()> refcountoverride { sym::refcountoverride };      // it closes all the same
inline constexpr Message<void()> hidewindow { sym::hidewindow };

// ---- saving. The answer is 0, or that of an owner who was asked in turn.
inline constexpr Message<int32_t(int32_t* count, uint32_t** types)> gettypelist { sym::gettypelist };
inline constexpr Message<int32_t(uint32_t* type)> getdeftype { sym::getdeftype };
inline constexpr Message<int32_t(char* extension)> getdefext { sym::getdefext };
// Where "Save As" begins for what has no file yet: a name, or none, and a folder, or 0 for the one that was used last.
inline constexpr Message<void(char* name, t_pathid* folder)> getfolderpath { sym::getfolderpath };
inline constexpr Message<int32_t(int32_t* is_saved)> rawsave { sym::rawsave };
inline constexpr Message<int32_t(const char* name, t_pathid path, int32_t is_save_path)> saveto { sym::saveto };

}
