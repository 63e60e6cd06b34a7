// Which file a name means. A song's own files come first: the one beside the patcher that asks, then beside those around it, from the
// inside out, as far as they lie in the document's folder or below it. Then come the files beside patchers from elsewhere, such as a
// library's, and last the search path. In a project, the project answers in the place of the document's folder, whether it is open or
// not. What else is open plays no part. Only who has no folder at all, such as an untitled patcher, a text of messages or the remote
// control, asks for the document that was opened last. The program's own windows ask from the program's folder.
//
// What is written replaces the file that the name means among the song's own ones, else it is a new file beside the document; or in the
// song's own folder that the name says, as "takes/new.wav" does. Nothing is written beside patchers from elsewhere.
#pragma once

#include <string>
#include <vector>

#include "files/hooks.h"
#include "files/io/folder_watch.h"

Asker asker_now(uint32_t renewals = take_folder_reports());      // for whatever this thread works (core/messages/working_for.h)

// For a patcher: the places of that and of those around it, from the inside out, each once; its document's; and who has opened that.
Asker asker_in(const std::vector<Place>& around, const Place& document, t_object* project);

bool locate_for(const Asker& asker, std::string_view name, Types types, FoundFile& found, uint32_t renewals);

t_pathid folder_for(std::string_view name);      // where a name without a path is written

bool find_beside(t_pathid folder, std::string_view name, Types types, FoundFile& found, uint32_t renewals);
std::vector<std::string> base_names_beside(const Asker& asker, Types types);      // by which files are found without a suffix
