// Tells in the console where a project's files have gone: others may have known them by their old places.
#pragma once

#include <kiv/post.h>

#include <map>
#include <string>

#include "files/paths/names.h"

class MovedFiles {
public:
    void add(const std::string& new_name) { ++m_counts[folder_of(new_name)]; }

    void tell() const
    {
        for (auto& [folder, count] : m_counts)
            post(count == 1 ? "%d file was moved to %s" : "%d files were moved to %s", count, folder.c_str());
    }

private:
    std::map<std::string, int> m_counts;      // by folders
};
