// Where the tests' own files lie. Only folders.cpp knows the paths, so every checkout compiles the tests to the same objects.
#pragma once

#include <string>

std::string in_source_folder(const std::string& name);      // as in "examples/hello.kivpat"
std::string in_build_folder(const std::string& name);       // as in "KivRT"
