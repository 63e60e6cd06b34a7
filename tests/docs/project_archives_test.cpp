// Snapshots, archives that are opened, and the projects of devices.
#include <kiv/texteditor.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <map>
#include <regex>
#include <utility>

#include "app/loading/loader.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "docs/project_files/work_folder.h"
#include "docs/project_fixture.h"
#include "docs/projects/archives.h"
#include "docs/projects/context.h"
#include "docs/projects/devices.h"
#include "files/hooks.h"
#include "patcher/model/patcher.h"
#include "patcherview/editing/controller.h"
#include "support/boxes.h"
#include "support/zip_bytes.h"
#include "ui/editor/text_editor.h"

namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

std::string proposed_name, chosen_name;

class ProjectArchives : public ProjectTest {
protected:
    ProjectArchives()
    {
        start_core();
        m_dialog = std::exchange(file_hooks.ask_for_file, [](const FileQuestion& question, std::string& choice) {
            proposed_name = question.name;
            choice = chosen_name;
            return true;
        });
        if (const char* usual = std::getenv("XDG_DATA_HOME"))
            m_usual_data_folder = usual;
        setenv("XDG_DATA_HOME", in_tree("data").c_str(), 1);
    }
    ~ProjectArchives() override
    {
        file_hooks.ask_for_file = m_dialog;
        setenv("XDG_DATA_HOME", m_usual_data_folder.c_str(), 1);
    }

    void snapshot(t_project* x, const std::string& name)
    {
        chosen_name = in_tree(name);
        t_atom unread;
        object_method_typed(x, gensym("snapshot"), 0, nullptr, &unread);
        settle();
    }

    // The files and links in a folder, with what they hold.
    Files files_in(const std::string& folder)
    {
        Files files;
        for (auto& entry : fs::recursive_directory_iterator(in_tree(folder))) {
            std::string name = entry.path().lexically_relative(in_tree(folder));
            if (entry.is_symlink() || entry.is_regular_file())
                files[name] = entry.is_symlink() ? "-> " + fs::read_symlink(entry).string() : tree.read(folder + '/' + name);
        }
        return files;
    }

private:
    decltype(file_hooks.ask_for_file) m_dialog;
    std::string m_usual_data_folder;
};

TEST_F(ProjectArchives, ASnapshotHoldsAllOfAnUntidyProjectAndChangesNothing)
{
    auto main = patcher_needing({ "take.wav", "loop.wav", "linked.wav", "far.txt" });
    for (auto& [name, bytes] : Files { { "Song/main.kivpat", main }, { "Song/take.wav", "take one" },
             { "Song/old/take.wav", "take two" }, { "Song/.hg/store", "store" }, { "Song/_DeletedItems/old/take.wav", "take 0" },
             { "Song/openactions.txt", "; kiv nosuchmessage" }, { "Song/Take 0.kivzip", "an earlier snapshot" },
             { "Song/_DeletedItems/Take.KIVZIP", "an older one" }, { "library/linked.wav", "linked" },
             { "library/unused.wav", "unused" }, { "shared/loop.wav", "loop" }, { "far/far.txt", "far" },
             { "desk/added.wav", "added" } })
        tree.write(name, bytes);
    fs::create_symlink("../library", in_tree("Song/library"));
    auto* x = open(R"("searchpath": {"0": {"projectrelativepath": "../far", "enabled": 1}}, )" + contents_of({ "main.kivpat" }));
    x->add_file("added.wav", tree.path("desk"));
    EXPECT_EQ(posted().size(), 1u);      // the open actions
    jed_openfile("far.txt", tree.path("far"));
    auto before = files_in("");

    snapshot(x, "Take 1");
    EXPECT_TRUE(std::regex_match(proposed_name, std::regex(R"(Song_\d{8}_\d{6}\.kivzip)"))) << proposed_name;
    EXPECT_EQ(posted(), Lines {});
    auto after = files_in("");
    EXPECT_EQ(after.erase("Take 1.kivzip"), 1u);
    EXPECT_EQ(after, before);
    EXPECT_EQ(all_texts()[0]->full_name()->name, in_tree("far/far.txt"));

    auto* unpacked = project_openzip("Take 1.kivzip", tree.path(""));
    ASSERT_TRUE(unpacked);
    auto files = files_in("home/Documents/Projects/Take 1");
    EXPECT_EQ(files.erase("Take 1.kivproj"), 1u);
    EXPECT_EQ(files,
        (Files { { "main.kivpat", main }, { "take.wav", "take one" }, { "old/take.wav", "take two" },
            { "media/loop.wav", "loop" }, { "media/linked.wav", "linked" }, { "media/added.wav", "added" },
            { "data/far.txt", "far" }, { ".hg/store", "store" }, { "openactions.txt", "; kiv nosuchmessage" },
            { "_DeletedItems/old/take.wav", "take 0" } }));
    EXPECT_EQ(found(unpacked, "added.wav"), "home/Documents/Projects/Take 1/media/added.wav");
}

TEST_F(ProjectArchives, ASnapshotThatFailsSaysSoAndLeavesNothing)
{
    tree.write("shared/long.wav", std::string(100'000, 'x'));
    tree.write("old.kivzip", "an older snapshot");
    auto* x = open(contents_of({ "~long.wav" }));
    auto before = files_in("");

    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    rlimit small { 50'000, usual.rlim_max };      // the archive would fit, but the copy of the sound doesn't
    auto usual_handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    snapshot(x, "old.kivzip");
    auto lines = posted();
    setrlimit(RLIMIT_FSIZE, &usual);
    tree.write("Song/long take.wav", std::string(100'000, 'x'));
    setrlimit(RLIMIT_FSIZE, &small);
    snapshot(x, "old.kivzip");
    setrlimit(RLIMIT_FSIZE, &usual);
    fs::remove(in_tree("Song/long take.wav"));
    std::signal(SIGXFSZ, usual_handler);
    ASSERT_FALSE(lines.empty());
    EXPECT_EQ(lines.back(), "Song: could not create project snapshot");
    EXPECT_EQ(posted(),
        (Lines { "can't copy " + in_tree("Song/long take.wav: File too large"), "Song: could not create project snapshot" }));

    snapshot(x, "old");
    EXPECT_EQ(posted(), Lines { "old.kivzip exists already; no snapshot was written" });
    EXPECT_EQ(files_in(""), before);

    snapshot(open("", "home/Documents"), "all my documents.kivzip");
    EXPECT_FALSE(fs::exists(in_tree("all my documents.kivzip")));
}

// Another one may be at work, with or without a display.
TEST_F(ProjectArchives, WhatIsLeftOfAProgramThatWasEndedByForceIsRemoved)
{
    auto data = data_folder().substr(tree.name.size() + 1);
    const std::string unpacked = "home/Documents/Projects/.kivzlib-old/contents/a.wav";
    for (auto& name : { data + "/snapshot-old/Take/a.wav", data + "/snapshot-held/Take/a.wav", data + "/other/a.wav", unpacked })
        tree.write(name, "a");
    tree.write("Song/_ConsolidateTemp/.kiv-copy-1", "a copy");
    tree.write("Song/_ConsolidateTemp/rest.txt", "the user's");
    WorkFolder held(in_tree(data + "/snapshot-held"));
    auto* x = open("");
    EXPECT_EQ(files_in("Song/_ConsolidateTemp"), (Files { { "rest.txt", "the user's" } }));

    tree.write("Song/a.wav", "a");
    x->add_file("a.wav", tree.path("Song"));
    snapshot(x, "Take.kivzip");
    EXPECT_FALSE(tree.read("Take.kivzip").empty());
    EXPECT_EQ(files_in(data), (Files { { "snapshot-held/Take/a.wav", "a" }, { "other/a.wav", "a" } }));
    EXPECT_FALSE(fs::exists(in_tree("home/Documents/Projects/.kivzlib-old")));
}

TEST_F(ProjectArchives, AnArchiveIsOpenedUnlessThatIsSwitchedOff)
{
    tree.write("a.kivzip",
        zip_bytes({ { "Tune/Tune.kivproj", "{" + contents_of({ "*main.kivpat" }) + "}" },
            { "Tune/main.kivpat", patcher_needing({}, { "loadbang", "print playing" }) } }));
    for (int32_t opens : { 0, 1 }) {
        object_attr_setlong(sym::kiv->thing, gensym("openkivzip"), opens);
        EXPECT_TRUE(open_file_bytype("a.kivzip", tree.path("")));
        settle();
        EXPECT_EQ(posted().size(), size_t(opens));
    }
    EXPECT_EQ(files_in("home/Documents/Projects").size(), 4u);
}

// ---- devices ---------------------------------------------------------------------------------------------------------------

// A box that notes the project for which it is made.
struct ProjectProbe : kiv::Object {
    static inline t_project* project;
    static ProjectProbe* create()
    {
        project = project_getcontextproject();
        return kiv::make<ProjectProbe>();
    }
};

class DeviceProjects : public ProjectArchives {
protected:
    DeviceProjects()
    {
        if (!kiv::class_of<ProjectProbe>)
            kiv::Class<ProjectProbe> registered("project.probe");
        ProjectProbe::project = nullptr;
    }

    // The keys stand in the patcher, beside the abstraction "voice".
    static std::string device_file(const std::string& keys)
    {
        auto patcher = R"({"patcher": {)" + keys + R"("boxes": [{"box": {"kivclass": "newobj", "text": "voice"}},
            {"box": {"kivclass": "newobj", "text": "project.probe"}}]}})";
        return std::string("ampf\4\0\0\0aaaaptch", 16) + char(patcher.size()) + char(patcher.size() >> 8) + '\0' + '\0' + patcher;
    }
};

TEST_F(DeviceProjects, LiveInTheirPatcherAndFindFilesInTheirFolder)
{
    project_getdevicesfolder(in_tree("home/Documents").c_str(), DefaultFolder::DEVICES);
    auto bytes = device_file(R"("project": {)" + contents_of({ "voice.kivpat" }) + "}, ");
    tree.write("shared/Echo.akvd", bytes + "what follows the patcher");
    tree.write("home/Documents/Kiv for Ostrin Devices/Echo Project/patchers/voice.kivpat",
        patcher_needing({}, { "loadbang", "print voice" }));
    t_project* x = nullptr;
    {
        Box host("ostrin.host Echo.akvd");
        settle();
        ASSERT_TRUE(x = ProjectProbe::project);
        EXPECT_EQ(posted().size(), 1u);
        EXPECT_EQ(items(x), (Lines { "patchers/voice.kivpat", "patchers/Echo.akvd top" }));

        tree.write("pasted.kivpat", R"({"patcher": {"project": {}, "boxes": []}})");
        auto pasted = in_tree("pasted.kivpat");
        auto* device = static_cast<t_jpatcher*>(x->device_patcher());
        jpatchercontroller_pastefileat(controller_of(device), gensym(pasted.c_str()), 0, 0);
        ASSERT_TRUE(is_object(x)) << "what is pasted brings no project";

        auto* written = dictionary_new();
        object_method(x->device_patcher(), sym::appendtodictionary, written);
        t_dictionary* project = nullptr;
        dictionary_getdictionary(written, sym::project, &project);
        EXPECT_TRUE(project && dictionary_hasentry(project, gensym("contents")) && !dictionary_hasentry(project, sym::name));
        object_free(written);

        EXPECT_EQ(x->device_bytes(), bytes);
        snapshot(x, "Echo 1.akvd.zip");
        EXPECT_TRUE(std::regex_match(proposed_name, std::regex(R"(Echo_\d{8}_\d{6}\.akvd\.zip)"))) << proposed_name;
        EXPECT_NE(tree.read("Echo 1.akvd.zip").find("Echo 1.akvd"), std::string::npos);

        tree.write("shared/Echo.akvd", bytes.substr(0, bytes.size() - 1));
        snapshot(x, "Echo 2.akvd.zip");
        EXPECT_EQ(posted(), Lines { "Echo.akvd: could not create device project snapshot" });
    }
    settle();
    EXPECT_FALSE(is_object(x));
}

TEST_F(DeviceProjects, AreMadeOnlyInTheHostAndSpareTheProjectAroundIt)
{
    auto* plain = t_jpatcher::create({});
    EXPECT_FALSE(project_newfromdevice(gensym("Echo.akvd"), plain));
    object_free(plain);

    tree.write("Song/Echo.akvd", device_file(""));
    tree.write("Song/voice.kivpat", patcher_needing({}));
    tree.write("Song/main.kivpat", patcher_needing({}, { "ostrin.host Echo.akvd" }));
    auto* song = open(contents_of({ "*main.kivpat" }));
    auto* device = ProjectProbe::project;
    ASSERT_TRUE(device && is_object(song));
    EXPECT_EQ(device->folder_name(), "Echo Project");
    EXPECT_EQ(posted(), Lines {});
    object_free(song);
    settle();
}

}
