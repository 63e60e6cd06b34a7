// What is asked of objects of the classes "jsonreader" and "jsonwriter", which lie in a higher layer. The answer is 0 when it went well.
#pragma once

#include <kiv/atom.h>
#include <kiv/message.h>

#include "core/atoms/known_symbols.h"

namespace to_jsonreader {

using kiv::Message;

// The result is a dictionary or an atom array, which is the caller's.
inline constexpr Message<int32_t(const char* text, t_atom* result)> parse { sym::parse };
inline constexpr Message<int32_t(const char* text, int32_t length, t_atom* result)> parse_len { sym::parse_len };
inline constexpr Message<void(const char* text, char* buffer)> errorstring { sym::errorstring };      // of at least 2048 bytes

}

namespace to_jsonwriter {

using kiv::Message;

inline constexpr Message<int32_t(t_dictionary* d)> writedictionary { sym::writedictionary };
inline constexpr Message<int32_t(t_atomarray* array)> writeatomarray { sym::writeatomarray };

// The text stays the writer's, unless it is detached.
inline constexpr Message<int32_t(t_handle* text)> getoutput { sym::getoutput };
inline constexpr Message<void(int32_t is_detached)> detachoutput { sym::detachoutput };

}
