// Those messages of the kiv object that can't be tested with a patcher.
#include <gtest/gtest.h>
#include <juce_cryptography/juce_cryptography.h>
#include <kiv/attribute.h>
#include <kiv/convenience.h>
#include <kiv/loader.h>
#include <kiv/scheduler.h>
#include <kiv/surface.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "app/lifecycle/overdrive.h"
#include "app/services/clues.h"
#include "app/services/open_external.h"
#include "app/services/signed_text.h"
#include "core/atoms/atombuf.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "files/formats/compressed_text.h"
#include "files/search/search_path.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/folders.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/scheduler/systimer.h"
#include "ui/look/look_and_feel.h"

TEST(KivObject, KeepsOverdriveAsItsHoldersNeedIt)
{
    start_core();
    struct {
        bool users_choice;
        const char* steps;       // "+1" takes a lock that needs overdrive, "-0" gives one back that needs it off
        const char* states;      // overdrive after each step
    } constexpr cases[] {
        { false, "+1 -0", "1 0" },
        { false, "+1 +0 -1 -0", "1 1 0 0" },
        { true, "+0 +0 -0 -0", "0 0 0 1" },
        { false, "+1 +1 -1 -1", "1 1 1 0" },
        { true, "+0 +1 -1 -0", "0 1 0 1" },
        { true, "-1 -0 +0 -0", "1 1 0 1" },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.steps);
        kiv_preempt(c.users_choice);
        std::string states;
        for (const char* step = c.steps; *step; step += step[2] ? 3 : 2) {
            object_method(sym::kiv->thing, gensym(*step == '+' ? "lockoverdrive" : "unlockoverdrive"), step[1] - '0');
            states += states.empty() ? "" : " ";
            states += is_overdrive_on() ? '1' : '0';
        }
        EXPECT_EQ(states, c.states);
    }

    // What is saved is the user's choice.
    kiv_preempt(0);
    kiv_lockoverdrive(1);
    overdrive_forgetlocks();
    EXPECT_FALSE(is_overdrive_on());
}

TEST(KivObject, HandsMessagesFromOtherThreadsToTheMainOneInOrder)
{
    start_core();
    int32_t before = object_attr_getlong(sym::kiv->thing, sym::eventinterval);
    std::thread([] {
        for (int32_t interval : { 7, 9 }) {
            t_atom atom { ATOM_LONG, { .l = interval } };
            typedmess(sym::kiv->thing, gensym("seteventinterval"), 1, &atom);
        }
    }).join();
    EXPECT_EQ(object_attr_getlong(sym::kiv->thing, sym::eventinterval), before);
    for (int32_t i = 0; i < 100 && object_attr_getlong(sym::kiv->thing, sym::eventinterval) != 9; ++i)      // others wait, too
        milf_idle();
    EXPECT_EQ(object_attr_getlong(sym::kiv->thing, sym::eventinterval), 9);
    object_attr_setlong(sym::kiv->thing, sym::eventinterval, before);
}

TEST(KivObject, WritesDeviceFilesButNotOverOthers)
{
    start_core();
    FileTree tree;
    path_setdefault(tree.path(""));
    auto make_device = [](const char* arguments) {
        object_method_parse(sym::kiv->thing, gensym("makeakvd"), arguments, nullptr);
        return posted();
    };
    std::string patcher = R"({"patcher": {}})", size = { char(patcher.size()), 0, 0, 0 };
    tree.write("synth.kivpat", patcher);
    struct {
        const char* arguments;
        char kind;
    } constexpr cases[] { { "midi synth.kivpat", 'm' }, { "i synth.kivpat", 'i' }, { "synth.kivpat", 'a' } };
    for (auto& c : cases) {
        EXPECT_TRUE(make_device(c.arguments).empty());
        EXPECT_EQ(tree.read("synth.akvd"), std::string("ampf\4\0\0\0", 8) + std::string(4, c.kind) + "ptch" + size + patcher);
    }
    tree.write("synth.akvd", "my diary");
    EXPECT_EQ(make_device("synth.kivpat"), std::vector<std::string> { "Could not open synth.akvd for writing" });
    EXPECT_EQ(tree.read("synth.akvd"), "my diary");
    path_setdefault(0);
}

TEST(KivObject, ForgetsPatchersThatTheUserCloses)
{
    start_core();
    FileTree tree;
    tree.write("document.kivpat", R"({"patcher": {"boxes": []}})");
    path_setdefault(tree.path(""));
    auto open = [](const char* message) {
        object_method_parse(sym::kiv->thing, gensym(message), "main document.kivpat", nullptr);
    };
    auto* name = gensym("main");

    open("openfile");
    ASSERT_TRUE(is_object(name->thing));
    object_free(name->thing);
    EXPECT_EQ(name->thing, nullptr);

    open("openfilefront");      // under the same name, which doesn't lead to it
    EXPECT_EQ(name->thing, nullptr);
    size_t opened = shown_patchers.size();
    open("openfilefront");
    EXPECT_EQ(shown_patchers.size(), opened);
    ASSERT_FALSE(shown_patchers.empty());
    object_free(shown_patchers.back());
    open("openfilefront");
    EXPECT_EQ(shown_patchers.size(), opened);
    while (!shown_patchers.empty())
        object_free(shown_patchers.back());
    EXPECT_TRUE(posted().empty());
    path_setdefault(0);
}

// A clock may close and open one document after another, faster than they open.
TEST(KivObject, HearsWhatAClockSaysToDocumentsInOrder)
{
    start_core();
    FileTree tree;
    tree.write("document.kivpat", R"({"patcher": {"boxes": []}})");
    path_setdefault(tree.path(""));
    t_atombuf* text = nullptr;
    atombuf_parsetext(&text, "; kiv openfile song document.kivpat; song title one; song title two; kiv closefile song", 0);
    std::thread([&] {
        EventContext context(EVENTCONTEXT_SCHEDULER, nullptr);
        for (int i = 0; i < 5; ++i)
            atombuf_eval(text, 0, nullptr, nullptr);
        atombuf_parsetext(&text, "; song title three", 0);
        atombuf_eval(text, 0, nullptr, nullptr);
        atombuf_free(text);
    }).join();
    EXPECT_TRUE(posted().empty());
    std::vector<std::string> complaints;
    for (int i = 0; i < 100 && complaints.empty(); ++i) {
        milf_idle();
        complaints = posted();
    }
    EXPECT_EQ(complaints, std::vector<std::string> { "song: no such object" });      // the last text
    EXPECT_FALSE(gensym("song")->thing);
    path_setdefault(0);
}

TEST(KivObject, BringsTheWindowThatShowsAFileToTheFrontWhenItIsNamedAsTheFile)
{
    start_core();
    FileTree tree;
    tree.write("document.kivpat", R"({"patcher": {"boxes": []}})");
    path_setdefault(tree.path(""));
    auto open = [](const char* arguments) {
        object_method_parse(sym::kiv->thing, gensym("openfilefront"), arguments, nullptr);
        return shown_patchers.size();
    };
    nameload("document.kivpat", 0, nullptr, 1);      // as a menu does
    EXPECT_EQ(open("document.kivpat document.kivpat"), 1u);
    EXPECT_EQ(open("copy document.kivpat"), 2u);
    EXPECT_EQ(open("document.kivpat document.kivpat"), 2u);
    while (!shown_patchers.empty())
        object_free(shown_patchers.back());
    EXPECT_EQ(open("document.kivpat document.kivpat"), 1u);
    object_free(shown_patchers.back());
    EXPECT_TRUE(posted().empty());
    path_setdefault(0);
}

TEST(KivObject, SavesPicturesOfPatchersButNotOverOtherFiles)
{
    start_core();
    FileTree tree;
    tree.write("document.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "print", "id": "a"}}]}})");
    tree.write("diary.png", "my diary");
    path_setdefault(tree.path(""));
    auto send = [](const char* message, const char* arguments) {
        object_method_parse(sym::kiv->thing, gensym(message), arguments, nullptr);
    };
    send("openfile", "pictured document.kivpat");
    send("exportimage", "pictured part.png 192 0 0 40 30");
    auto* picture = jgraphics_image_surface_create_from_file("part.png", tree.path(""));
    ASSERT_TRUE(picture);
    EXPECT_EQ(jgraphics_image_surface_get_width(picture), 80);
    EXPECT_EQ(jgraphics_image_surface_get_height(picture), 60);
    jgraphics_surface_destroy(picture);
    EXPECT_TRUE(posted().empty());

    send("exportimage", "pictured diary.png");
    EXPECT_EQ(posted(), std::vector<std::string> { "Could not open diary.png for writing" });
    EXPECT_EQ(tree.read("diary.png"), "my diary");
    send("closefile", "pictured");
    path_setdefault(0);
}

// The placeholder for the video extension is kept by whoever asked early, as menus and plug-ins do.
TEST(KivObject, LoadsTheVideoExtensionWithItsFirstMessage)
{
    start_core();
    auto* placeholder = gensym("prastle")->thing;
    auto send = [&](const char* message) { object_method_parse(placeholder, gensym(message), "1 2", nullptr); };
    send("lost");
    EXPECT_TRUE(posted().empty());

    char name[2048];
    t_pathid folder = 0;
    ASSERT_EQ(path_frompathname(in_build_folder("test-plugins/prastle.matrix.kve").c_str(), &folder, name), 0);
    path_build(folder, false);
    send("first");
    send("second");
    EXPECT_EQ(posted(), (std::vector<std::string> { "the extension hears first with 2", "the extension hears second with 2" }));
    path_searchlist_remove(folder, false);
}

TEST(KivObject, ExplainsWordsInTheClue)
{
    start_core();
    auto send = [](const char* text) {
        auto atoms = atoms_parsetext(text);
        typedmess(sym::kiv->thing, atoms[0].s, int32_t(atoms.size()) - 1, &atoms[1]);
        return current_clue().headline + ": " + current_clue().text;
    };
    send("definejargon cord carries 1 message");
    EXPECT_EQ(send("jargon cord"), "cord: carries 1 message");
    EXPECT_EQ(send("jargon unknown"), "cord: carries 1 message");
    send("definejargon clear nothing");
    EXPECT_EQ(send("jargon clear"), ": ");
    typedmess(sym::kiv->thing, gensym("killjargon"), 0, nullptr);
    EXPECT_EQ(send("jargon cord"), ": ");
}

TEST(KivObject, HidesThePointer)
{
    start_core();
    juce::Component component;
    auto& look = KivLookAndFeel::instance();
    auto send = [](const char* message) { typedmess(sym::kiv->thing, gensym(message), 0, nullptr); };
    send("hidecursor");
    send("hidecursor");
    EXPECT_EQ(look.getMouseCursorFor(component), juce::MouseCursor::NoCursor);
    send("showcursor");
    EXPECT_EQ(look.getMouseCursorFor(component), juce::MouseCursor::NormalCursor);
}

// ---- signed text -------------------------------------------------------------------------------------------------------------

namespace {

std::string text_in(t_handle h) { return { h->data, h->length - 1 }; }

// Opens a text and answers the value under "n", or nothing.
int32_t number_in(const std::string& key, const std::string& text)
{
    t_dictionary* d = nullptr;
    int32_t number = 0;
    if (object_method(sym::kiv->thing, gensym("signedtexttodictionary"), key.c_str(), text.c_str(), text.size(), &d) != 0)
        return d ? -2 : -1;
    dictionary_getlong(d, gensym("n"), &number);
    object_free(d);
    return number;
}

}

TEST(SignedText, OpensOnlyWhatTheHolderOfTheKeyWrote)
{
    start_core();
    juce::RSAKey own_key, private_key, other_key, other_private;
    juce::RSAKey::createKeyPair(own_key, private_key, 512);
    juce::RSAKey::createKeyPair(other_key, other_private, 512);
    auto key = own_key.toString().toStdString();

    auto* d = dictionary_new();
    dictionary_appendlong(d, gensym("n"), 42);
    auto text = sysmem_newhandle(0);
    auto sign = [&](const std::string& with) {
        return object_method(sym::kiv->thing, gensym("dictionarytosignedtext"), with.c_str(), d, text);
    };
    for (auto* bad : { "", "12ab", ",", "0,1", "5,1" })
        EXPECT_NE(sign(bad), 0) << bad;
    ASSERT_EQ(sign(private_key.toString().toStdString()), 0);
    auto signed_text = text_in(text);
    EXPECT_EQ(number_in(key, signed_text), 42);
    EXPECT_EQ(number_in(other_key.toString().toStdString(), signed_text), -1);
    EXPECT_EQ(number_in(key, "no marker"), -1);

    auto block = *decompressed(signed_text);
    auto changed = [&](size_t place, char value) {
        auto other = block;
        other[place] = value;
        return compressed_text(other);
    };
    EXPECT_EQ(number_in(key, changed(block.find("42"), '7')), -1);
    EXPECT_EQ(number_in(key, changed(0, 0)), -1);      // without a signature
    EXPECT_EQ(number_in(key, changed(3, 1)), -1);      // one longer than the text
    EXPECT_EQ(number_in(key, changed(7, char(0x80))), -1);
    EXPECT_EQ(number_in(key, compressed_text(block.substr(0, 5))), -1);
    auto without = block;
    std::fill(without.begin() + 8, without.begin() + 8 + uint8_t(block[0]), 0);
    EXPECT_EQ(number_in(key, compressed_text(without)), -1);

    sysmem_freehandle(text);
    object_free(d);
}

// ---- the world outside --------------------------------------------------------------------------------------------------------

TEST(OpenExternal, OpensAddressesAndDocumentsButNoPrograms)
{
    FileTree tree;
    auto name = [&](const char* file) { return tree.name + '/' + file; };
    for (auto* file : { "notes.txt", "my page.html", "tool", "starter.desktop" })
        tree.write(file, "");
    tree.write("readme.txt", "# a launcher under another name\n\n[Desktop Entry]\nExec=tool\n");
    tree.write("xdg-open", "#!/bin/sh\nprintf '%s|' \"$#\" \"$1\" >> '" + name("opened") + "'\n");
    for (auto* program : { "tool", "xdg-open" })
        chmod(name(program).c_str(), 0755);
    std::string old_path = getenv("PATH");
    setenv("PATH", (tree.name + ":" + old_path).c_str(), 1);

    std::string expected;
    auto is_opened = [&](const std::string& address, const std::string& as) {
        EXPECT_EQ(open_external(address), 0) << address;
        expected += "1|" + as + "|";
        for (int attempt = 0; attempt < 6000; ++attempt, usleep(10000))
            if (tree.read("opened") == expected)
                return true;
        return false;
    };
    EXPECT_TRUE(is_opened("https://example.org/a b;touch x", "https://example.org/a b;touch x"));
    EXPECT_TRUE(is_opened("MAILTO:a@example.org", "MAILTO:a@example.org"));
    EXPECT_TRUE(is_opened(name("notes.txt"), name("notes.txt")));
    EXPECT_TRUE(is_opened("file://" + name("my%20page.html"), name("my page.html")));

    for (auto& refused : { name("tool"), "file://" + name("tool"), name("starter.desktop"), name("nothing"), name("readme.txt"),
             "file://" + name("starter.desktop%00"), "file://" + name("notes.txt%00"), std::string("--version"),
             std::string("javascript:alert(1)"), std::string("notes.txt"), std::string() })
        EXPECT_NE(open_external(refused), 0) << refused;
    setenv("PATH", "/nowhere", 1);
    EXPECT_EQ(open_external(name("notes.txt")), ENOPKG) << "the file is there";
    setenv("PATH", old_path.c_str(), 1);
}

TEST(KivObject, ShowsOneAboutWindow)
{
    start_core();
    auto shown = [] {
        typedmess(sym::kiv->thing, gensym("about"), 0, nullptr);
        std::vector<t_jpatcher*> found;
        for (auto* p : shown_patchers)
            if (std::string(object_attr_getsym(p, sym::title)->name) == "About Kiv 6")
                found.push_back(p);
        return found;
    };
    auto first = shown();
    ASSERT_EQ(first.size(), 1u);
    EXPECT_EQ(shown(), first);
    EXPECT_STREQ(object_classname(object_attr_getobj(jpatcher_get_firstview(first[0]), sym::owner))->name, "sysabout");
    std::string classes;
    for (auto* b : first[0]->boxes())
        classes += object_classname(b)->name + std::string(" ");
    EXPECT_EQ(classes, "fpic comment comment message textbutton comment ");

    object_free(first[0]);
    auto second = shown();
    ASSERT_EQ(second.size(), 1u);
    object_free(second[0]);
    EXPECT_EQ(posted(), std::vector<std::string> {});
}
