// What most tests need: the core running, and the lines that it posted.
#pragma once

#include <string>
#include <vector>

// Takes the core's start-up steps, once for the whole process; the caller's thread becomes the main thread. What earlier
// tests posted is forgotten.
void start_core();

// The texts of the rows posted since the last call of this function or of start_core().
std::vector<std::string> posted();
