// Opens files of every kind that the program knows, each in its own way: documents, plug-ins, collectives. A file that asks
// for itself is refused, and whatever a load binds while it runs is as before when it is over.
#pragma once

#include <kiv/loader.h>

// False when nothing opens this kind of file.
bool open_file_bytype(const char* name, t_pathid path);

void loader_init();      // from then on boxes find their files
