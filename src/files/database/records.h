// Fills the database with the files of some folders: patchers, plug-ins and the pages of the documentation.
#pragma once

#include <kiv/object.h>

#include <string>
#include <vector>

// On any thread. Files that have not changed since they were recorded are not read again; the others' objects that are
// gone lose their validity.
void record_files(t_object* database, const std::vector<std::string>& folders);

// What a reader would see of a page in XML, with single blanks.
std::string plain_text_of(std::string_view xml);
