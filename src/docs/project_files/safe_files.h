// How a project changes the disk. No function here replaces a file or goes through a link to a folder. What is mounted inside
// the project folder is left alone too: it may be a library, or a second way to the project's own files. Names are full ones, and
// after a failure errno tells why.
#pragma once

#include <kiv/path.h>

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "docs/project_files/work_folder.h"

inline constexpr const char* deleted_items_name = "_DeletedItems";
inline constexpr const char* consolidation_folder_name = "_ConsolidateTemp";

// What a folder holds, in alphabetical order and without what is hidden or mounted. A link counts as a file.
struct FolderContents {
    explicit FolderContents(const std::string& folder);
    std::vector<std::string> folders, files;
};

// Neither a link nor a mount point is one of the first two.
bool is_plain_folder(const std::string& name);
bool is_plain_file(const std::string& name);
bool is_link(const std::string& name);

bool have_same_bytes(const std::string& a, const std::string& b);

// The subfolder of exactly this name, made when it is missing; empty when something else has the name.
std::string make_subfolder(const std::string& folder, const std::string& name);

// A link leads to the same file afterwards.
bool move_unless_taken(const std::string& from, const std::string& to);

// Moves a file of the project folder's tree to the same place below "_DeletedItems", where it may get a number, as in "take 2.wav".
// Answers its new name; empty after a failure, which is posted.
std::string set_aside(const std::string& project_folder, const std::string& file);

// A whole copy of a file under a hidden name in the folder, where it lies until it is moved. If it isn't, it is deleted at the end of its
// scope.
class PendingCopy {
public:
    static constexpr const char* prefix = ".kiv-copy-";
    PendingCopy(t_pathid source, const std::string& name, const WorkFolder& folder);
    ~PendingCopy();
    PendingCopy(const PendingCopy&) = delete;
    PendingCopy& operator=(const PendingCopy&) = delete;

    bool is_whole() const { return m_is_whole; }
    const std::string& name() const { return m_name; }

private:
    std::string m_name;
    bool m_is_whole = false;
};

// A folder that gets many files, and is read only once to learn which names are taken.
class TargetFolder {
public:
    explicit TargetFolder(std::string name);

    const std::string& name() const { return m_name; }
    std::string namesake_of(const std::string& own_name);      // what has this name there, whatever its case; or empty
    bool receive(const std::string& file, const std::string& own_name);

    // The same where the name may be taken: that file is set aside, and comes back when the new one can't come.
    bool receive_in_place(const std::string& file, const std::string& own_name, const std::string& project_folder);

private:
    std::string m_name;
    std::optional<std::unordered_map<std::string, std::string>> m_names;      // by their keys
};
