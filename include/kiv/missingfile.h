// For authors in C++ (box.h): the end of a line that says that a file or a device wasn't found.
//
//     object_error(this, "can't find file %s%s", name, kiv::hint_at_quotes(name));
#pragma once

#include <cstring>

namespace kiv {

// "open my chime.wav" asks for "my", and nobody would guess why that is missing.
inline const char* hint_at_quotes(const char* name)
{
    auto* suffix = std::strrchr(name, '.');
    bool is_whole = std::strchr(name, ' ') || (suffix && suffix[1]);
    return is_whole ? "" : " (a name with blanks stands in quotes)";
}

}
