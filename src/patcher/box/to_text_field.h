// What is asked of a box's text field, and what the box hears of its text.
#pragma once

#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_text_field {

using kiv::Message;

// 0, or an error.
inline constexpr Message<int32_t(const char* text)> settext { sym::settext };
inline constexpr Message<char*()> getptr { sym::getptr };      // its buffer, into which the sender may write
inline constexpr Message<const char*()> getconstptr { sym::getconstptr };

// The text as a view shows it; null means the one that is edited.
inline constexpr Message<const char*(t_object* view)> getptr_forview { sym::getptr_forview };
inline constexpr Message<int32_t(t_object* view)> seteditview { sym::seteditview };      // null when the edit has ended
inline constexpr Message<void(t_object* view)> paint { sym::paint };

// The size goes in as the room that there is, and comes out as what the text needs.
using Layout =
    Message<void(int32_t with_spaces, double* width, double* height, int32_t* lines, double* line_width, double* line_height)>;
inline constexpr Layout getlayoutinfo { sym::getlayoutinfo };
inline constexpr Layout getformerlayoutinfo { sym::getformerlayoutinfo };      // before another thread set the font

}

namespace to_text_box {

using kiv::Message;

inline constexpr Message<void(const char* text)> settext { sym::settext };      // with each key that is typed
inline constexpr Message<void()> enter { sym::enter };                          // the edit has ended
inline constexpr Message<void()> textchanged { sym::textchanged };
inline constexpr Message<const char*(t_object* field, t_object* view)> getptr_forview { sym::getptr_forview };

}
