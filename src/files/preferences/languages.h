// The languages that the program speaks: each has a folder in "translations", beside the program, with tables of texts, and
// folders that take the place of the English ones in the search path. The user's choice holds from the next start on.
#pragma once

#include <kiv/path.h>

void translation_init();           // reads the tables
void translation_initpaths();      // and has the translated folders searched
void translation_definepreferences();

// By its two letters, or with them between parentheses, as in "Deutsch (de)".
void translation_choose(t_symbol* name);

// The folder in which a file of the user interface lies. 0 when there is one.
int32_t translation_getinterfacepath(const char* file_name, t_pathid* folder);

// That of the user's system: two letters, and its name in itself, or null.
struct SystemLanguage {
    char code[3];
    const char* name;
};
SystemLanguage translation_getpreferredlanguage();
