// A library that is open is a part of its file, so whoever copies a new version over that file would change the code while it runs.
#pragma once

// Gives an open library memory of its own in the place of the file's. Compilers and installers put a new file there anyway; cp doesn't.
void keep_from_file(void* module);
