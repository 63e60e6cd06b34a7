// Starting other programs from inside this one. No shell ever reads what they get.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The program, then its arguments. One without a slash in its name is looked for in the PATH. Answers 0 or an errno.
int start_process(std::vector<std::string> words, int32_t* id = nullptr);
