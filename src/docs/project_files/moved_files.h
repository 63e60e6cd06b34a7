// What a project has moved. Whatever shows such a file, or would be saved there, goes along: texts, the names that they propose, and
// patchers with those within them. The console tells where the files have gone, since others may know them by their old places.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <unordered_map>

#include "files/paths/path_table.h"

struct t_jpatcher;
struct t_jed;

class MovedFiles {
public:
    MovedFiles();      // before anything moves, while links still lead to the files

    void add(const std::string& old_name, const std::string& new_name);

    // One that was set aside. Nobody's work goes there: its text is saved to the old place.
    void add_unneeded(const std::string& new_folder) { ++m_counts[new_folder]; }

    void tell() const;

private:
    using Follow = std::function<void(const FilePlace& new_place)>;
    void add_follower(t_symbol* file, const Follow& follow);
    void add_patcher(t_jpatcher* p);

    std::map<std::string, int> m_counts;                           // by folders
    std::unordered_multimap<std::string, Follow> m_followers;      // by the files' places
};
