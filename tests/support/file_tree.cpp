#include "support/file_tree.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "files/paths/path_table.h"

FileTree::FileTree()
{
    auto made = std::filesystem::temp_directory_path().string() + "/kivrt-test-XXXXXX";
    name = std::filesystem::canonical(mkdtemp(made.data())).string();
}

FileTree::~FileTree() { std::filesystem::remove_all(name); }

void FileTree::write(const std::string& file, std::string_view bytes)
{
    auto full_name = std::filesystem::path(name) / file;
    std::filesystem::create_directories(full_name.parent_path());
    std::ofstream(full_name, std::ios::binary) << bytes;
}

std::string FileTree::read(const std::string& file)
{
    std::ostringstream bytes;
    bytes << std::ifstream(name + '/' + file, std::ios::binary).rdbuf();
    return bytes.str();
}

t_pathid FileTree::path(const std::string& folder)
{
    FilePlace place;
    return place_of(name + '/' + folder, place) ? place.path : t_pathid(0);
}
