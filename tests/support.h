// What most tests need: the core running, and the lines that it posted.
#pragma once

#include <string>
#include <vector>

// Takes the core's start-up steps, once for the whole process; the caller's thread becomes the main thread.
void start_core();

// The texts of the rows posted since the last call.
std::vector<std::string> posted();
