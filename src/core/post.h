// Lines of the program's own code, beside those of the interface (kiv/post.h).
#pragma once

#include <kiv/post.h>

void post_warn(const char* format, ...) noexcept KIV_FORMAT(1, 2);
void post_bug(const char* format, ...) noexcept KIV_FORMAT(1, 2);
