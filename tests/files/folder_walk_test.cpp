// Walks through folders that somebody else may have made: their links and subfolders lead to his files, never to all of the disk.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <set>

#include "files/paths/folder_walk.h"
#include "files/search/file_index.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

namespace fs = std::filesystem;
using Names = std::set<std::string>;

void add_files(t_pathid folder, const FolderStep* above, Names& names)
{
    FolderStep step(folder, above);
    for (auto& entry : step.may_enter() ? entries_of_folder(folder) : std::vector<FolderEntry>())
        if (entry.is_folder)
            add_files(folder_on_walk(folder, entry.name), &step, names);
        else
            names.insert(entry.name);
}

TEST(FolderWalks, StayAmongTheFilesThatWereGiven)
{
    start_core();
    FileTree tree;
    for (auto* file : { "home/own.txt", "pack/kicks/kick.txt", "pack/group/group.txt", "pack/open/anybodys.txt",
             "disk/far/far.txt", "pool/in/pooled.txt" })
        tree.write(file, "x");
    const std::string home = std::getenv("HOME");
    setenv("HOME", (tree.name + "/home").c_str(), 1);
    auto open_to_all = fs::perms::all | fs::perms::sticky_bit;
    fs::permissions(tree.name + "/pack/group", fs::perms::all);
    for (auto* folder : { "/pack/open", "/pool" })
        fs::permissions(tree.name + folder, open_to_all);
    const std::pair<const char*, std::string> links[] = { { "all", "/" }, { "above", tree.name }, { "user", tree.name + "/home" },
        { "programs", "/proc/self" }, { "temporary", "/tmp" }, { "variable", "/var" }, { "kept", "/var/tmp" },
        { "disk", tree.name + "/disk" }, { "pool", tree.name + "/pool" } };
    for (auto& [name, target] : links)
        fs::create_directory_symlink(target, tree.name + "/pack/kicks/" + name);

    const std::pair<const char*, Names> cases[] = { { "pack",
                                                        { "kick.txt", "group.txt", "anybodys.txt", "far.txt", "pooled.txt" } },
        { "pool", { "pooled.txt" } }, { "home", { "own.txt" } } };
    for (auto& [folder, expected] : cases) {
        Names by_steps, by_index;
        add_files(tree.path(folder), nullptr, by_steps);
        FileIndex index;
        index.add(tree.path(folder), true);
        for (auto& file : index.files())
            by_index.insert(file.name);
        EXPECT_EQ(by_steps, expected);
        EXPECT_EQ(by_index, expected);
    }
    setenv("HOME", home.c_str(), 1);
}

}
