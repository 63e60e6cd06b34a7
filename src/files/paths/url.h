// The percent escapes of addresses such as "file:///My%20Songs".
#pragma once

#include <string>
#include <string_view>

std::string percent_decoded(std::string_view text);      // a "%" without two hexadecimal digits stays
std::string percent_encoded(std::string_view text);      // all but letters, digits and "-._~/"
