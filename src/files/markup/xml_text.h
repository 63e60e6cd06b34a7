// The four characters that are special in XML, and the entities that stand for them.
#pragma once

#include <string>
#include <string_view>

std::string xml_escaped(std::string_view text);
std::string xml_unescaped(std::string_view text);
