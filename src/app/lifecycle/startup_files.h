// What the program opens by itself while it starts: the files in the folders "init" and "extensions", and the collective that
// lies beside it and makes it a standalone.
#pragma once

void startup_load(const char* folder);

void single_open();      // the standalone's collective ...
void kernel_init();      // ... whose contents are loaded once the program runs

void onecopy_init();      // the box "onecopy", which does nothing itself
