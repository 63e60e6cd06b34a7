// Keeps an export from replacing a file of another kind: any patcher may name the file that is written.
#pragma once

#include <kiv/path.h>

#include <string_view>

// True when there is no such file, or when it begins with the signature of the kind that is to be written.
bool may_replace_file(const char* name, t_pathid path, std::string_view signature);
