// What boxes ask the windows in which their texts are edited, and what such a window asks its owner. include/kiv/texteditor.h tells it to
// plug-ins.
#pragma once

#include <kiv/geometry.h>
#include <kiv/memory.h>
#include <kiv/message.h>
#include <kiv/path.h>

#include "core/atoms/known_symbols.h"

// 0, or an error.
namespace to_text_window {

using kiv::Message;

inline constexpr Message<int32_t(const char* text, t_symbol* encoding)> settext { sym::settext };
inline constexpr Message<int32_t(const char* text, t_symbol* encoding)> inserttext { sym::inserttext };
inline constexpr Message<int32_t(char** text)> gettext { sym::gettext };      // the caller frees the text

}

namespace to_text_owner {

using kiv::Message;

inline constexpr Message<void(t_handle text, int32_t length, t_object* editor)> edclose { sym::edclose };

// The answer isn't 0 when the owner has saved the text, and no file is wanted.
inline constexpr Message<int32_t(t_handle text, int32_t length, const char* name, t_pathid path)> edsave { sym::edsave };
inline constexpr Message<void(t_symbol** syntax, t_object* editor)> getsyntax { sym::getsyntax };
inline constexpr Message<void(char* text)> geterrorstatus { sym::geterrorstatus };

// It closes. The answer 3 tells that nothing needs saving, 4 that it must stay open, and with 0 the user is asked about changes.
inline constexpr Message<void(const char* question, int16_t* answer)> okclose { sym::okclose };

// Where it stands on the screen. The answer is true when the owner has dealt with it.
using Place = Message<bool(t_object* editor, t_rect* rect)>;
inline constexpr Place getrect { sym::getrect }, setrect { sym::setrect };
inline constexpr Place getwindowrect { sym::getwindowrect }, setwindowrect { sym::setwindowrect };

}
