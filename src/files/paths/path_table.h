// The folders behind path ids. An entry is never moved and never removed, so any thread may look one up without a lock.
#pragma once

#include <kiv/path.h>

#include <string>
#include <string_view>

struct PathEntry {
    std::string name;      // full, without a separator at its end (but "/")
    t_pathid id;
};

const PathEntry* path_indexlookup(t_pathid path);      // 0: the folder of the document that asks. Null when unknown

// The id of an existing folder, by its full name. The first function makes one when needed; the second returns 0 then.
// There are few ids, and none is ever free again. So a search, which may meet any number of folders, leaves some to the user.
enum class FolderUse { CHOSEN, SEARCHED };
t_pathid path_newid(std::string_view folder, FolderUse use = FolderUse::CHOSEN);
t_pathid path_findid(std::string_view folder);

inline bool is_collective(t_pathid path) { return path > 0; }

// The full name of a file that need not be there; empty when the folder is unknown.
std::string full_name_in(t_pathid path, std::string_view name);

// Gives an existing file or folder its own name, where that differs only in case. False when there is none.
bool correct_case(std::string& full_name);

// The full name of a file or folder that is there, else empty.
std::string existing_name_in(t_pathid path, std::string_view name);

// A folder's id and a name in it from a full name; a folder leaves the name empty. False when the folder is not there.
struct FilePlace {
    t_pathid path = 0;
    std::string name;
};
bool place_of(std::string full_name, FilePlace& place);

bool is_folder(const std::string& full_name);

std::string real_name(const std::string& full_name);      // with its links resolved; unchanged when the file is not there
bool is_in_folder(
    const std::string& folder, const std::string& full_name);      // at any depth, or the folder itself; by name alone

bool file_time(const std::string& full_name, int64_t& nanoseconds);

// Reading and writing whole files, as in system/os/sysfile.h, but by folder and name. A collective can only be read.
int32_t read_file(const char* name, t_pathid path, std::string& bytes, int64_t largest = UINT32_MAX);
int32_t write_file(const char* name, t_pathid path, std::string_view bytes);
