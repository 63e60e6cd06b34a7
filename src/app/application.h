// The program as a user starts it.
#pragma once

#include <span>

// Opens the documents named, and answers the program's exit status.
int run_application(std::span<const char* const> documents);
