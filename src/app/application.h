// The program as a user starts it.
#pragma once

#include <span>

// Opens the documents named and goes on until the program is told to quit. Answers its exit status.
int run_application(std::span<const char* const> documents);
