// Hands an address or a document to whatever program the user has for it. Any patcher may ask for this, so nothing here can
// start a program that the sender chose: only addresses of the web and of mail are opened, folders, and files that can't run.
#pragma once

#include <string_view>

int open_external(std::string_view address);      // 0 or an errno; ENOPKG without xdg-open
