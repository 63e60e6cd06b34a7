// How an object shapes the window that inspects it, such as the program's preferences, and the values that any inspector shows. It
// answers what it likes.
#pragma once

#include <kiv/geometry.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

// Whether a tab of an inspector shows the attribute: not 0.
using AttributeFilter = t_word (*)(t_object* x, t_symbol* name);

namespace to_inspected {

using kiv::Message;

// ---- the window
inline constexpr Message<t_symbol*()> inspector_title { sym::inspector_title };
inline constexpr Message<t_symbol*()> inspector_toolbarid { sym::inspector_toolbarid };
inline constexpr Message<void(t_rect* rect)> inspector_rect { sym::inspector_rect };      // what stays 0 is as usual

// ---- its table
inline constexpr Message<void(t_object* inspector)> inspector_customize { sym::inspector_customize };      // before it is filled
inline constexpr Message<void(t_object* inspector)> inspector_editor { sym::inspector_editor };            // afterwards
inline constexpr Message<t_symbol*()> inspector_clueclass { sym::inspector_clueclass };
inline constexpr Message<t_symbol*()> inspector_getcommontabname { sym::inspector_getcommontabname };
inline constexpr Message<AttributeFilter()> inspector_getcommontabfiltermethod { sym::inspector_getcommontabfiltermethod };

// The names of its attributes that the font panel changes; null where it has none.
inline constexpr Message<void(t_symbol** name, t_symbol** size, t_symbol** face)> inspector_fontattr { sym::inspector_fontattr };

// ---- the value of an attribute
inline constexpr Message<void(t_symbol* name, t_atom* value, int32_t* length, const char** text)> getattrtext {
    sym::getattrtext
};
inline constexpr Message<void(t_symbol* name, char* text)> getunitstext { sym::getunitstext };
inline constexpr Message<void(t_symbol* name, t_symbol* unit)> setunitsym { sym::setunitsym };

// What can be chosen for a file. The attribute's "filetypemessage" names it.
inline constexpr kiv::UnnamedMessage<void(int32_t* count, uint32_t** types, char* must_free)> filetypes;

// ---- whether it takes a command; the name is that of the selected attribute, or null
inline constexpr Message<bool()> addattr_enable { sym::addattr_enable };
inline constexpr Message<bool(t_symbol* name)> removeattr_enable { sym::removeattr_enable };
inline constexpr Message<bool(t_symbol* command, t_symbol* name)> command_enable { sym::command_enable };

}
