// Which file a name means. It is looked for beside the patcher that asks, then beside those around it, and last in its project or
// the search path; a project answers for all that lies in its folder. What else is open plays no part. Only who has no folder, such
// as an untitled patcher, a text of messages or the remote control, asks for the document that was opened last. The program's own
// windows ask from the program's folder.
#pragma once

#include <string>
#include <vector>

#include "files/hooks.h"

Asker asker_now();      // of whatever this thread works for (core/messages/working_for.h)

// Where a name without a path is written: over the file that it means beside these patchers or in the project's folder, else
// beside the outermost one.
t_pathid folder_for(std::string_view name);

// How a document names a file or page: from its patcher's folder on, if it lies there.
std::string name_beside(const Asker& asker, std::string_view full_name);

bool find_beside(const Asker& asker, std::string_view name, Types types, FoundFile& found, uint32_t renewals);
std::vector<std::string> base_names_beside(const Asker& asker, Types types);      // by which files are found without a suffix
