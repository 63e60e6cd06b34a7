// A text as people see it on one line: blanks and line breaks in a row are one blank, and signs that aren't seen are left out.
#pragma once

#include <string>
#include <string_view>

std::string on_one_line(std::string_view text);
