// Collections of buffers, through their box "cressel~".
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/console.h>
#include <kiv/convenience.h>
#include <kiv/dataview.h>
#include <kiv/dictionary.h>
#include <kiv/globalsymbol.h>
#include <kiv/jpatcher.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <bit>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <optional>
#include <set>

#include "support/boxes.h"
#include "support/file_tree.h"
#include "support/sound_files.h"
#include "support/support.h"

using namespace sound_files;

namespace {

using Lines = std::vector<std::string>;
using Names = std::set<std::string>;

Names files_in(const std::string& folder)
{
    Names names;
    for (auto& entry : std::filesystem::directory_iterator(folder))
        names.insert(entry.path().filename());
    return names;
}

class Collections : public testing::Test {
protected:
    Collections()
    {
        start_core();
        std::filesystem::create_directory(out);
        files.write("in/kick.wav", wave(counting(441)));
        files.write("in/snare.aif", aiff(counting(882, 1, big), 16));
    }
    ~Collections() override { EXPECT_EQ(posted(), Lines {}); }

    FileTree files;
    std::string in = files.name + "/in", out = files.name + "/out";
};

TEST_F(Collections, ReadAFolderAndAnswerAboutIt)
{
    files.write("in/notes.txt", "no sound at all");
    for (int coding : { 2, 17, 49 })      // packed in ways that nothing here reads
        files.write("in/packed" + std::to_string(coding) + ".wav", wave(counting(441), 1, 4, coding));
    files.write("in/inner/deep.wav", wave(counting(1)));
    mkfifo((in + "/pipe.wav").c_str(), 0600);      // reading these would wait for ever
    std::filesystem::create_symlink("/dev/ptmx", in + "/terminal.wav");
    Box drums("cressel~ drums");
    EXPECT_EQ(drums.send("readfolder " + in), "[1] bang");
    auto lines = posted();
    std::ranges::sort(lines);
    Lines expected;
    for (auto* name : { "notes.txt", "packed17.wav", "packed2.wav", "packed49.wav", "pipe.wav", "terminal.wav" })
        expected.push_back(in + '/' + name + ": can't import this file");
    EXPECT_EQ(lines, expected);
    EXPECT_EQ(drums.send("appendempty 500 8"), "[1] bang");
    EXPECT_EQ(drums.send("dump"),
        "[0] dump 1 drums.1 kick.wav 10. 1 44100. 2 drums.2 snare.aif 20. 1 44100. 3 drums.3 (undefined) 500. 4 44100.");
    EXPECT_EQ(drums.send("getshortname"), "[0] getshortname drums.1 kick drums.2 snare drums.3 (undefined)");
    EXPECT_EQ(drums.send("getcount; getsize"), "[0] getcount 3; [0] getsize " + std::to_string(4 * (441 + 882 + 4 * 22050)));
    EXPECT_TRUE(drums.send("getbufferfile").starts_with("[0] getbufferfile dictionary u"));
    drums.send("send 0 replace " + in + "/kick.wav; send 4 replace none; send -1 replace none");
    EXPECT_EQ(drums.send("getsize"), "[0] getsize " + std::to_string(4 * 3 * 441));
    EXPECT_EQ(drums.send("clear; getbufferlist; getbufferfile"), "[0] getbufferlist");
    EXPECT_EQ(gensym("drums.1")->thing, nullptr);
}

TEST_F(Collections, WriteEveryTypeAndReadItAgain)
{
    Box drums("cressel~ drums"), copies("cressel~ copies");
    drums.send("append " + in + "/kick.wav");
    for (auto* name : { "a.aif", "b.au", "c.flac", "d.wav" })
        drums.send("send 1 write " + out + '/' + name);
    copies.send("readfolder " + out);
    std::string floats;
    for (int frame = 0; frame < 441; ++frame)
        floats += little(std::bit_cast<uint32_t>(count_at(frame) / 32768.0f), 4);
    EXPECT_TRUE(files.read("out/d.wav").ends_with(floats));
    for (int index = 1; index <= 4; ++index) {
        copies.send("send " + std::to_string(index) + " write " + files.name + "/again.wav");
        auto bytes = files.read("again.wav");
        ASSERT_GT(bytes.size(), floats.size());
        float last;
        std::memcpy(&last, &bytes[bytes.size() - 4], 4);
        EXPECT_NEAR(last * 32768, 441, 0.02) << index;
    }
    files.write("lying.flac", files.read("out/c.flac").replace(22, 4, big(2000000000, 4)));      // its length
    drums.send("send 1 write " + out + "/e.xyz; send 1 replace " + files.name + "/lying.flac");
    EXPECT_EQ(posted(), (Lines { "can't write " + out + "/e.xyz", "can't read lying.flac" }));
}

// A limit on the size of files stands in for a full disk.
TEST_F(Collections, LeaveNoPartOfASoundOnAFullDisk)
{
    Box drums("cressel~ drums");
    drums.send("appendempty 1000");
    signal(SIGXFSZ, SIG_IGN);
    rlimit usual, small;
    getrlimit(RLIMIT_FSIZE, &usual);
    small = usual;
    small.rlim_cur = 50000;
    setrlimit(RLIMIT_FSIZE, &small);
    Lines expected;
    for (auto* name : { "a.wav", "b.aif", "c.au", "d.raw" }) {
        drums.send("send 1 write " + out + '/' + name);
        expected.push_back("can't write " + out + '/' + name);
    }
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_EQ(posted(), expected);
    EXPECT_EQ(files_in(out), Names {});
}

TEST_F(Collections, WriteEachBufferUnderANameOfItsOwnInsideTheFolder)
{
    files.write("other/KICK.wav", wave(counting(5)));
    files.write("other/broken.wav", "RIFF");
    Box odd(R"(cressel~ "../a \"b\" @c")");
    for (auto& file : { in + "/kick.wav", files.name + "/other/KICK.wav", files.name + "/other/broken.wav" })
        odd.send("append " + file);
    EXPECT_EQ(posted(), Lines { "can't read broken.wav" });
    EXPECT_EQ(object_classname(gensym("../a \"b\" @c.2")->thing), gensym("buffer~"));
    odd.send("writetofolder " + out);
    EXPECT_EQ(files_in(out), (Names { "kick.wav", ".._a \"b\" @c.2.wav", ".._a \"b\" @c.3.wav" }));
}

TEST_F(Collections, ShowTheirListInPlaceOfTheHiddenPatcher)
{
    Box drums("cressel~ drums");
    drums.send("appendempty 10");
    auto* buffer = gensym("drums.1")->thing;
    t_jpatcher* hidden = nullptr;
    object_obex_lookup(buffer, sym::hash_P, &hidden);
    auto* window = object_attr_getobj(object_reveal(buffer, 1), sym::owner);
    EXPECT_EQ(jpatcher_get_firstview(hidden), nullptr);
    ASSERT_EQ(object_classname(window), gensym("cressel_win"));

    t_atom dropped[] = { { .type = ATOM_SYMBOL, .s = gensym(in.c_str()) },
        { .type = ATOM_SYMBOL, .s = gensym((in + "/kick.wav").c_str()) } };
    object_method(window, gensym("dropfiles"), nullptr, 0.0, 0.0, 2, dropped);
    t_object* list = nullptr;
    object_method(window, gensym("getviewer"), &list);
    auto* table = reinterpret_cast<t_jdataview*>(object_attr_getobj(list, gensym("dv")));
    EXPECT_EQ(jdataview_getnumrows(table), 3);
    drums.send("searchtext KICK");
    EXPECT_EQ(jdataview_getnumrows(table), 2);
    drums.send("clear");
    EXPECT_EQ(jdataview_getnumrows(table), 0);
}

struct Listener : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void*, void*) { heard += std::string(message->name) + ' '; }
    std::string heard;
};

TEST_F(Collections, AreSharedByNameAndNotifyThoseWhoReferToThem)
{
    if (!kiv::class_of<Listener>)
        kiv::Class<Listener>("test.collectionlistener", sym::nobox).raw<&Listener::notify>("notify");
    auto* listener = kiv::make<Listener>();
    {
        std::optional<Box> first(std::in_place, "cressel~ drums");
        Box second("cressel~ drums");
        globalsymbol_reference(listener, "drums", "cressel");
        first->send("append " + in + "/kick.wav");
        first.reset();
        EXPECT_EQ(second.send("getbufferlist; readfolder " + out), "[0] getbufferlist drums.1");
    }
    EXPECT_EQ(listener->heard,
        "count_will_change child_modified count_changed count_will_change count_changed cressel_free globalsymbol_unbinding ");
    EXPECT_EQ(gensym("drums")->thing, nullptr);
    globalsymbol_dereference(listener, "drums", "cressel");
    object_free(listener);
}

// A song names its folders by their way from there, so that it can be moved.
TEST_F(Collections, AreReadAndWrittenBesideTheDocument)
{
    auto former = path_getdefault();
    path_setdefault(files.path(""));
    Box drums("cressel~ drums");
    EXPECT_EQ(drums.send("readfolder in"), "[1] bang");
    drums.send("writetofolder out");
    EXPECT_EQ(files_in(out), (Names { "kick.wav", "snare.aif" }));
    files.write("kits/01/snare.wav", wave(counting(441)));
    drums.send("readfolder kits/01");
    EXPECT_EQ(drums.send("dump"), "[0] dump 1 drums.1 snare.wav 10. 1 44100.");
    path_setdefault(former);
}

TEST_F(Collections, SayWhatIsWrong)
{
    Box taken("sflist~ drums.1"), drums("cressel~ drums");
    const std::pair<std::string, std::string> cases[] = {
        { "append " + in + "/kick.wav", "buffer: symbol (drums.1) already in use. Cressel can't proceed adding buffer~!" },
        { "append none.wav", "couldn't find none.wav" },
        { "appendempty", "missing argument for message appendempty" },
        { "readfolder " + in + "/kick.wav", in + "/kick.wav is not a Folder" },
        { "writetofolder " + out, "no buffer~ to write" },
        { "send 1", "wrong argument(s) for message \"send\"" },
    };
    for (auto& [message, line] : cases) {
        EXPECT_EQ(drums.send(message), "");
        EXPECT_EQ(posted(), Lines { line });
    }
    EXPECT_EQ(object_new_parse(sym::nobox, gensym("cressel"), "drums.1"), nullptr);
    EXPECT_EQ(object_new_parse(sym::nobox, gensym("cressel"), "5"), nullptr);
    EXPECT_EQ(posted(), (Lines { "name drums.1 in use", "missing name in Cressel constructor" }));
    auto* patcher = static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    newobject_sprintf(patcher, "@kivclass newobj @text cressel~");
    EXPECT_EQ(posted(), Lines { "missing name in Cressel constructor" }) << "and not that there is no such box";
    object_free(patcher);
}

}
