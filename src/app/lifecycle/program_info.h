// What the program knows about its own start, besides the functions of kiv/application.h.
#pragma once

#include <string>
#include <vector>

const std::vector<std::string>& command_line_words();      // the program's name, then its arguments
