// What the files ask of the layers above. Each of those sets its hooks while it starts; until then nothing is asked of
// the user, and a collective's patchers stay closed.
#pragma once

#include <kiv/path.h>

#include <string>
#include <vector>

#include "files/search/file_index.h"

// Whoever looks for files. It may be handed to another thread.
struct Asker {
    std::vector<t_pathid> folders;      // of its patcher's file, then of those around it
    t_object* project = nullptr;
};

// What a file dialog begins with, and the user's choice. Names are full ones.
struct FileQuestion {
    enum Kind { OPEN, SAVE, FOLDER } kind;
    std::string prompt;
    std::string folder;
    std::string name;      // proposed
    Types types;           // none: any
};

struct FileHooks {
    // Shows a file dialog; null while nothing can be shown. False when the user cancelled.
    bool (*ask_for_file)(const FileQuestion& question, std::string& choice) = nullptr;

    // For an object in a patcher, a patcher, or a project.
    Asker (*asker_of)(t_object* x) = [](t_object*) { return Asker {}; };
    bool (*locate_in_project)(const Asker& asker, std::string_view name, Types types,
        FoundFile& found) = [](const Asker&, std::string_view, Types, FoundFile&) { return false; };
    bool (*is_in_project)(t_object* project, t_pathid folder) = [](t_object*, t_pathid) { return false; };

    void (*packages_changed)() = [] {};
    void (*search_path_changed)() = [] {};      // a folder was added or removed

    // Opens a file by its type, with these arguments; the patcher, or null.
    t_object* (*load_file)(const char* name, t_pathid path, uint32_t type, int32_t argc,
        const t_atom* argv) = [](const char*, t_pathid, uint32_t, int32_t, const t_atom*) -> t_object* { return nullptr; };

    bool keeps_top_patchers_open = false;      // the user cannot close the top-level patchers of this standalone
};

inline FileHooks file_hooks;
