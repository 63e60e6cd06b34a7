// Starting other programs from inside this one. No shell ever reads what they get.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The program, then its arguments. One without a slash in its name is looked for in the PATH. Answers 0 or an errno.
int start_process(std::vector<std::string> words, int32_t* id = nullptr);

// The same for a program that talks with this one over a socket. Our end of it comes in `channel`, and the caller closes it. The
// program finds its own end as the descriptor process_channel, and its standard streams lead nowhere.
constexpr int process_channel = 3;
int start_process_with_channel(std::vector<std::string> words, int* channel);
