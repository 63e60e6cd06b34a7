// What the program says of itself and the machine to patchers and plug-ins. They compare these words with those that they
// were written for, so the words stay whatever the machine is.
#pragma once

inline constexpr const char* platform_name = "windows";
inline constexpr const char* architecture_name = "x86";
inline constexpr const char* version_text = "6.1.3 (416a295)";
