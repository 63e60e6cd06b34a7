// The four characters that XML has other uses for, and how they are written instead.
#pragma once

#include <string>
#include <string_view>

std::string xml_escaped(std::string_view text);
std::string xml_unescaped(std::string_view text);
