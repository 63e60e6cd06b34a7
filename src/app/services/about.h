// The About window: a small locked patcher that says what program this is. The kiv object's message "about" shows it.
#pragma once

#include <string>

std::string sysabout_versiontext();      // "Version 6.1.3 (416a295)", in the user's language
