// Fills the database with the files of some folders: patchers, plug-ins and the pages of the documentation.
#pragma once

#include <kiv/object.h>

#include <string>
#include <vector>

// Records the folders' files, on any thread. Unchanged files are not read again; objects that have gone from a changed file
// are marked as no longer valid.
void record_files(t_object* database, const std::vector<std::string>& folders);

// What a reader would see of a page in XML, with single blanks.
std::string plain_text_of(std::string_view xml);
