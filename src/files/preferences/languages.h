// The languages that the program speaks: each has a folder in "translations", beside the program, with tables of texts, and
// folders that take the place of the English ones in the search path. The user's choice holds from the next start on.
#pragma once

#include <kiv/path.h>

#include <optional>

void translation_init();           // reads the tables
void translation_initpaths();      // adds the translated folders to the search path
void translation_definepreferences();

// Chooses a language by its two letters, alone or between parentheses, as in "Deutsch (de)".
void translation_choose(t_symbol* name);

// The version of the translation in a folder; 0 when it names none. A version that is given is written there.
int32_t translation_version(t_pathid folder, std::optional<int32_t> given = {});

// Finds the folder in which a file of the user interface lies. Returns 0 when there is one.
int32_t translation_getinterfacepath(const char* file_name, t_pathid* folder);

// The language of the user's system: its two letters, and its name in that language or null.
struct SystemLanguage {
    char code[3];
    const char* name;
};
SystemLanguage translation_getpreferredlanguage();
