// Where things are on this machine: the program, the user's own folders, and a folder for temporary files. All names are
// full ones, without a separator at their end.
#pragma once

#include <kiv/path.h>

#include <string>

std::string home_folder();
std::string configuration_folder();      // the user's, where preferences are
std::string data_folder();               // the user's, for what the program remembers by itself

// The user's, as the desktop's settings name them; they need not be there.
std::string documents_folder();
std::string desktop_folder();
std::string downloads_folder();
std::string user_folder(const std::string& variable, const char* usual_name);      // any other, such as "XDG_MUSIC_DIR", "Music"

std::string program_file();
std::string standalone_name();      // of the collective that makes the program a standalone, when it lies beside it
t_pathid path_application();        // the folder that the program lies in
t_pathid path_system();             // the maker's folder there, or the same

// A folder that only this user can read, for this run of the program alone. It is deleted at the end.
std::string private_folder();
std::string make_private_folder(const char* purpose);      // a new one inside it

// Makes a folder and its parents; false when it is not there and can't be made.
bool make_folders(const std::string& name, bool is_private = false);

// Deletes all that path_copytotempfile has made.
void path_deletetempfiles();
