// What plug-ins say of themselves (kiv/plugin.h), read from their files: no code of theirs runs for a question.
#pragma once

#include <kiv/path.h>

// A property of a plug-in, or null. With path 0 the file is looked for in the search path. Each file is read once.
t_symbol* versioninfo_getvalue(t_symbol* file_name, t_pathid path, t_symbol* key);

// Compares a plug-in's version with the one that came with the program: 0, -1 for an older one, 1 for a newer one.
int32_t external_checkversion(t_pathid path, const char* file_name, const char* shown_name, bool posts);

// The contents of an ELF file's section; empty when it has none, or is damaged.
std::string_view elf_section(std::string_view file, std::string_view name);
