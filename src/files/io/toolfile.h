#pragma once

#include <kiv/toolfile.h>

// Closes the file, as freeing does, and reports whether all was read or written: 0, or -1. A file that could not be
// written whole leaves the old one in its place.
int32_t toolfile_close(t_toolfile* x);

void toolfile_initclass();
