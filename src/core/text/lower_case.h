// For names whose case doesn't count, such as suffixes, schemes and fonts.
#pragma once

#include <string>
#include <string_view>

// Only A to Z change, whatever the locale.
inline std::string in_lower_case(std::string_view text)
{
    std::string result(text);
    for (char& c : result)
        if (c >= 'A' && c <= 'Z')
            c += 'a' - 'A';
    return result;
}
