// The plug-in that packs and unpacks archives.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <kiv/object.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "support/zip_bytes.h"

namespace {

namespace fs = std::filesystem;
using Names = std::set<std::string>;

class Kivzlib : public testing::Test {
protected:
    Kivzlib()
    {
        start_core();
        archiver = object_new(sym::nobox, gensym("kivzlib"));
        fs::create_directories(files.name + "/deep/into");
    }
    ~Kivzlib() override { object_free(archiver); }

    t_word pack(const char* message, const std::string& source, const std::string& archive)
    {
        return object_method(
            archiver, gensym(message), (files.name + '/' + source).c_str(), (files.name + '/' + archive).c_str());
    }

    // The document's name from the destination on, or nothing.
    std::string unpack(const std::string& archive)
    {
        char name[name_size] = "";
        t_pathid path = 0;
        auto destination = files.name + "/deep/into";
        if (object_method(archiver, gensym("unkivzip"), (files.name + '/' + archive).c_str(), destination.c_str(), name, &path))
            return "";
        return full_name_in(path, name).substr(destination.size() + 1);
    }

    Names all_in(const std::string& folder)
    {
        Names names;
        for (auto& entry : fs::recursive_directory_iterator(files.name + '/' + folder))
            names.insert(entry.path().lexically_relative(files.name + '/' + folder));
        return names;
    }

    FileTree files;
    void* archiver;
};

TEST_F(Kivzlib, AFolderComesBackWholeAndNeverOverAnOlderOne)
{
    std::string sound(200'000, 0);
    for (size_t i = 0; i < sound.size(); ++i)
        sound[i] = char(i * i >> 7);
    files.write("Song/Song.kivproj", "{}");
    files.write("Song/media/grüße.wav", sound);
    files.write("Song/.hidden", "");
    files.write("library/shared.txt", "shared");
    fs::create_directory(files.name + "/Song/empty");
    fs::create_symlink("../library/shared.txt", files.name + "/Song/shared.txt");
    fs::create_symlink("..", files.name + "/Song/back");
    fs::create_symlink("nothing", files.name + "/Song/broken");
    ASSERT_EQ(pack("kivzip", "Song", "a.kivzip"), 0);

    EXPECT_EQ(unpack("a.kivzip"), "Song/Song.kivproj");
    EXPECT_EQ(all_in("deep/into/Song"), (Names { ".hidden", "Song.kivproj", "empty", "media", "media/grüße.wav", "shared.txt" }));
    EXPECT_EQ(files.read("deep/into/Song/media/grüße.wav"), sound);
    EXPECT_EQ(files.read("deep/into/Song/shared.txt"), "shared");

    files.write("deep/into/Song/Song.kivproj", "today's work");
    EXPECT_EQ(unpack("a.kivzip"), "Song 2/Song.kivproj");
    EXPECT_EQ(files.read("deep/into/Song/Song.kivproj"), "today's work");
    EXPECT_EQ(posted(), std::vector<std::string>());
}

TEST_F(Kivzlib, TheDocumentNearestTheTopIsTheProject)
{
    const std::pair<std::vector<ZipEntry>, const char*> cases[] = {
        { { { "old/Old.kivproj" }, { "Bare.kivproj" } }, "Bare/Bare.kivproj" },
        { { { "./Top/a/Deep.kivproj" }, { "./Top/._Near.kivproj" }, { "./Top/Near.kivproj" } }, "Top/Near.kivproj" },
        { { { "Back\\" }, { "Back\\Slash.kivproj" } }, "Back/Slash.kivproj" },
        { { { "Two/One.kivproj" }, { "Two/Two.kivproj" } }, "Two/Two.kivproj" },
        { { { "notes.txt" }, { "In/Inner.kivproj" } }, "Inner/In/Inner.kivproj" },
    };
    for (auto& [entries, document] : cases) {
        files.write("a.kivzip", zip_bytes(entries));
        EXPECT_EQ(unpack("a.kivzip"), document);
    }
}

TEST_F(Kivzlib, ABadArchiveGetsOneLineAndLeavesNothing)
{
    auto with = [](ZipEntry entry) { return zip_bytes({ { "Song/Song.kivproj", "{}" }, entry }); };
    std::vector<ZipEntry> huge { { "Song.kivproj" } };
    for (int i = 0; i < 60'000; ++i)
        huge.push_back({ .name = std::to_string(i), .declared_size = 0xfffffff0 });
    const std::pair<std::string, const char*> cases[] = {
        { with({ "../../x" }), "leads out of its folder" },
        { with({ "Song\\..\\..\\..\\x" }), "leads out of its folder" },
        { with({ files.name + "/x" }), "has an absolute name" },
        { with({ "C:x" }), "has an absolute name" },
        { with({ "Song/link", "/", S_IFLNK | 0777 }), "is a link or a special file" },
        { with({ "Song/pipe", "", S_IFIFO | 0666 }), "is a link or a special file" },
        { with({ .name = "Song/big", .bytes = std::string(100'000, 'x'), .declared_size = 10 }), "is larger than it declares" },
        { with({ .name = "Song/bad", .bytes = "x", .has_wrong_checksum = true }), "can't be read" },
        { with({ "Song/Song.kivproj", "other" }), "two entries have the same name" },
        { with({ "Song//Song.kivproj", "other" }), "exists" },
        { with({ "Song/x" }).substr(0, 90), "zip" },
        { zip_bytes({ { "Song/readme.txt" } }), "holds no project" },
        { zip_bytes(huge), "not enough space" },
    };
    for (auto& [bytes, reason] : cases) {
        SCOPED_TRACE(reason);
        files.write("a.kivzip", bytes);
        EXPECT_EQ(unpack("a.kivzip"), "");
        EXPECT_EQ(all_in(""), (Names { "a.kivzip", "deep", "deep/into" }));
        auto lines = posted();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_NE(lines[0].find(reason, lines[0].find("a.kivzip: ") + 10), std::string::npos) << lines[0];
    }
}

TEST_F(Kivzlib, WhatIsLeftOfAProgramThatWasEndedByForceIsRemoved)
{
    files.write("a.kivzip", zip_bytes({ { "Song.kivproj" } }));
    for (std::string name : { "deep/into/.kivzlib-old/contents/a.wav", "deep/into/.kivzlib-held/contents/a.wav" })
        files.write(name, "a");
    int held = open((files.name + "/deep/into/.kivzlib-held").c_str(), O_RDONLY);
    ASSERT_EQ(flock(held, LOCK_SH), 0);
    EXPECT_EQ(unpack("a.kivzip"), "Song/Song.kivproj");
    EXPECT_EQ(all_in("deep/into"),
        (Names { ".kivzlib-held", ".kivzlib-held/contents", ".kivzlib-held/contents/a.wav", "Song", "Song/Song.kivproj" }));
    close(held);
    EXPECT_EQ(unpack("a.kivzip"), "Song 2/Song.kivproj");
    EXPECT_FALSE(fs::exists(files.name + "/deep/into/.kivzlib-held"));
}

TEST_F(Kivzlib, AFileIsStoredUnderItsNameAndAFailureKeepsTheOldArchive)
{
    files.write("deep/One.kivproj", "one");
    ASSERT_EQ(pack("zip", "deep/One.kivproj", "a.zip"), 0);
    auto before = all_in("");
    EXPECT_NE(pack("zip", "missing", "a.zip"), 0);
    EXPECT_NE(pack("kivzip", "missing", "a.zip"), 0);
    EXPECT_NE(pack("kivzip", "deep", "nowhere/a.zip"), 0);
    EXPECT_EQ(posted().size(), 3u);
    EXPECT_EQ(all_in(""), before);
    EXPECT_EQ(unpack("a.zip"), "One/One.kivproj");
    EXPECT_EQ(files.read("deep/into/One/One.kivproj"), "one");
}

}
