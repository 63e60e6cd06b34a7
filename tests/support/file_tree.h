// Files for a test, in a folder that goes with it.
#pragma once

#include <kiv/path.h>

#include <string>
#include <string_view>

class FileTree {
public:
    FileTree();
    ~FileTree();
    FileTree(const FileTree&) = delete;
    FileTree& operator=(const FileTree&) = delete;

    void write(const std::string& file, std::string_view bytes);      // makes its folders
    std::string read(const std::string& file);
    t_pathid path(const std::string& folder);

    std::string name;
};
