// Files that are dragged in from a file browser, which the harness plays in the XDND protocol.
#pragma once

#include <string>

#include "desktop/harness/screen.h"

namespace desktop {

void drop_file(const std::string& full_name, Window target, Point at);      // returns when the program has taken it

}
