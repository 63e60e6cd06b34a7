// Which project a folder belongs to. For any thread.
#pragma once

#include <kiv/path.h>

#include <cstdint>
#include <string>

// The folder of the innermost project around this one; 0 without any. `renewals` is what take_folder_reports answered.
t_pathid project_folderaround(t_pathid folder, uint32_t renewals);

std::string project_documentin(t_pathid project_folder);
