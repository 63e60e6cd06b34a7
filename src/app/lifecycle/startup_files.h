// What the program opens by itself while it starts: the files in the folders "init" and "extensions", and the collective that
// lies beside it and makes it a standalone.
#pragma once

void startup_load(const char* folder);

void single_open();      // opens the standalone's collective
void kernel_init();      // loads that collective's contents, once the program runs

void onecopy_init();      // the box "onecopy", which does nothing itself
