// Which file of a project a name means in its folder. It answers whether it is open or not, since its files may have been sorted into
// other folders. For any thread.
#pragma once

#include <optional>

#include "docs/project_files/lookup.h"
#include "docs/projects/project.h"

std::optional<LocatedFile> project_answer(const Place& asker, std::string_view name, Types types);

bool project_isopen(t_pathid project_folder);
bool project_lists(t_pathid project_folder, const char* file);      // in its document, which may be anybody's

// From then on the project itself answers for its folder, not its document; for the main thread.
void project_beginanswers(t_project* x);
void project_endanswers(t_project* x);
