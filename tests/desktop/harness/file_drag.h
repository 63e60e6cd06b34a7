// Another program that drags files, as a file manager does: it speaks XDND, with a connection of its own.
#pragma once

#include <string>
#include <vector>

#include "desktop/harness/screen.h"

namespace desktop {

// Returns when the window has taken the files. What it does with them may still be to come.
void drop_files(Window target, Point at, const std::vector<std::string>& paths);

}
