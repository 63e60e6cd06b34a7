// Names for the types of files whose four characters don't tell what they are. All others are written out: file_type("TEXT").
#pragma once

#include <kiv/path.h>

inline constexpr uint32_t plugin_type = kiv::file_type("iLaF"), collective_type = kiv::file_type("kv@c"),
                          project_type = kiv::file_type("mPrj"), project_archive_type = kiv::file_type("mZip"),
                          folder_type = kiv::file_type("fold");
inline constexpr uint32_t old_patcher_type = kiv::file_type("kivb");       // in the binary format from before JSON
inline constexpr uint32_t code_patcher_type = kiv::file_type("DwiX");      // for generating code; found, but never run
