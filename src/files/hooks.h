// What the files ask of the layers above. Each of those sets its hooks while it starts; until then nothing is asked of
// the user, and a collective's patchers stay closed.
#pragma once

#include <kiv/path.h>

#include <string>
#include <vector>

#include "files/search/file_index.h"

// Where the file of a patcher lies. What lies beside it answers for a name, or the project in whose folder it is.
struct Place {
    t_pathid folder;
    t_pathid project = 0;      // that project's folder; 0: none answers here
};

// Whoever looks for files. It may be handed to another thread.
struct Asker {
    std::vector<Place> places {};      // of its patcher and of those around it, in the order in which they are asked
    size_t own = 0;             // so many of them are the document's: its folder, and what lies below that or in its project
    t_pathid document = 0;      // the document's folder; 0 when it has no file
    t_object* project = nullptr;      // that has opened the document, or looks for files itself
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

    // For an object in a patcher, a patcher, or a project. `renewals` is what take_folder_reports answered.
    Asker (*asker_of)(t_object* x, uint32_t renewals) = [](t_object*, uint32_t) { return Asker {}; };

    // Looks among the files of the project in whose folder the place lies; then for a project, there and everywhere else.
    bool (*find_in_project)(const Place& place, std::string_view name, Types types,
        FoundFile& found) = [](const Place&, std::string_view, Types, FoundFile&) { return false; };
    bool (*locate_for_project)(t_object* project, std::string_view name, Types types,
        FoundFile& found) = [](t_object*, std::string_view, Types, FoundFile&) { return false; };

    void (*packages_changed)() = [] {};
    void (*search_path_changed)() = [] {};      // a folder was added or removed

    // Opens a file by its type, with these arguments; the patcher, or null.
    t_object* (*load_file)(const char* name, t_pathid path, uint32_t type, int32_t argc,
        const t_atom* argv) = [](const char*, t_pathid, uint32_t, int32_t, const t_atom*) -> t_object* { return nullptr; };

    bool keeps_top_patchers_open = false;      // the user cannot close the top-level patchers of this standalone
};

inline FileHooks file_hooks;
