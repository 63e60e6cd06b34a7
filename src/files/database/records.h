// Fills the database with the files of some folders: patchers, plug-ins and the pages of the documentation.
#pragma once

#include <kiv/object.h>

#include <string>
#include <vector>

// Records the folders' files, on any thread. Unchanged files are not read again; the objects of files that have gone get the
// validity -1. Answers 0, or the database's error, and then nothing has changed.
int32_t record_files(t_object* database, const std::vector<std::string>& folders);

// What a reader would see of a page in XML, with single blanks.
std::string plain_text_of(std::string_view xml);
