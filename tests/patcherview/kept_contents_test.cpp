// Every class that holds something tells what Undo brings back.
#include <gtest/gtest.h>
#include <kiv/cue.h>
#include <kiv/loader.h>
#include <kiv/scheduler.h>

#include <atomic>
#include <filesystem>
#include <map>
#include <set>
#include <thread>

#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "support/boxes.h"
#include "support/changed_boxes.h"
#include "support/edited_patcher.h"
#include "support/file_tree.h"
#include "support/first_classes.h"
#include "support/sound_files.h"
#include "system/events/event_context.h"

namespace {

// How a box is filled, and what tells whether it still is. Classes without a row get a number in each inlet, and then a bang and
// two numbers.
struct Kind {
    std::string text, messages, question;
};
const std::map<std::string, Kind> kinds {
    { "bag", { "bag", "[1] 1; 3; 5", "bang" } },
    { "change", { "change", "5", "5; 6" } },
    { "coll", { "coll", "store 1 hello; store two 2", "1; two" } },
    { "cressel~", { "cressel~ kept.sounds", "append FOLDER/a.wav; appendempty 10 2", "getcount; getsize" } },
    { "dict", { "dict kept.song", "replace tempo 140; replace a::b 1 2", "get tempo; get a::b[1]" } },
    { "expr", { "expr $i1 + $f2", "[1] 2.5", "3" } },
    { "follow", { "follow", "record; 60; 62; stop", "print" } },
    { "if", { "if $i1 > $i2 then $i2 else no", "[1] 2", "3" } },
    { "message", { "message hello", "set some words", "bang" } },
    { "midiformat", { "midiformat", "[7] 5", "[4] 1" } },
    { "ostrin.host", { "ostrin.host FOLDER/device.kivpat", "value slider 77", "save" } },
    { "preset", { "preset", "store 2", "2" } },
    { "random", { "random 1000 7", "bang; [1] 500", "bang; bang" } },
    { "receive", { "receive", "set kept.here", "" } },
    { "route", { "route 1 2", "[1] 5", "5 6; 1 6" } },
    { "select", { "select 1 2", "[1] 5", "5; 1" } },
    { "seq", { "seq", "record; 144; 60; 100; 128; 60; 0; stop", "print" } },
    { "setclock", { "setclock kept.clock", "set 70", "bang" } },
    { "tab", { "tab @tabs a b c", "2", "bang" } },
    { "textbutton", { "textbutton @mode 1", "1", "" } },
    { "umenu", { "umenu @items a b c", "2", "bang" } },
    { "value", { "value kept.value", "12", "bang" } },
    { "wendle32~", { "wendle32~", "open FOLDER/a.wav; preload 2 0 5; loop 1; 1", "print" } },
};

class KeptContents : public EditedPatcherTest {
protected:
    void SetUp() override
    {
        EditedPatcherTest::SetUp();
        files.write("device.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "slider", "parameter_enable": 1}}]}})");
        files.write("a.wav", sound_files::wave(sound_files::counting(441)));
        for (auto* name : classes_of_the_program())
            if (!is_for_tool_windows(name) && name != gensym("s") && name != gensym("v"))      // short for "send" and "value"
                names.insert(name->name);
        posted();
    }

    Kind kind_of(const std::string& name)
    {
        auto found = kinds.find(name);
        auto kind = found == kinds.end() ? Kind {} : found->second;
        for (auto* text : { &kind.text, &kind.messages })
            if (auto place = text->find("FOLDER"); place != text->npos)
                text->replace(place, 6, files.name);
        return kind;
    }
    t_jbox* make(const std::string& name, const Kind& kind, t_jpatcher* in)
    {
        return kind.text.empty() ? add_box(in, gensym(name.c_str()))
                                 : static_cast<t_jbox*>(newobject_fromboxtext(kind.text.c_str(), in));
    }
    std::string say(t_jbox* b, std::string messages, const char* others)
    {
        Box object(object_of(b));
        if (messages.empty())
            for (int inlet = std::max(inlet_count(object.x), 1); inlet-- > 0;)
                messages += "[" + std::to_string(inlet) + "] " + others + (inlet > 0 ? "; " : "");
        auto answer = object.send(messages);
        object.x = nullptr;      // it stays in its box
        milf_idle();
        for (auto& line : posted())
            answer += '\n' + line;
        return answer;
    }
    static std::string assistance(t_jbox* b)      // some boxes tell there how they stand
    {
        std::string texts;
        for (int kind : { 1, 2 })
            for (int i = 0; i < 3; ++i) {
                char text[2048] = "", is_cold = 0;
                jbox_getassist(text, b, kind, i, &is_cold);
                texts += std::string("\n") + text;
            }
        return texts;
    }
    void remove(t_jbox* b)
    {
        t_atom atom = as_atom(static_cast<t_object*>(b));
        object_method_typed(controller, gensym("removeobjects"), 1, &atom, nullptr);
    }
    t_jpatcher* outer() { return static_cast<t_jpatcher*>(patcher->boxes()[0]->object); }

    FileTree files;
    std::set<std::string> names;
};

// Of these only a number that comes in at once goes on, or nothing.
const std::string hold_nothing =
    "abs active attrui b bangbang bpatcher button closebang dict.view dictionaryview eventreporter fpic freebang inlet "
    "input~ key keyup loadbang menubar messfilt midiparse mixer~ newobj onecopy opened ostrin.line outlet "
    "output~ panel pcontrol print send sprintf t trigger ";
// What these hold shows itself in sound, at MIDI ports and in other boxes.
const std::string tell_others = "bendin bendout comment ctlin ctlout cycle~ grab jweb markup midiin midiout notein noteout pgmin "
                                "pgmout polyin polyout pvar r "
                                "rtin searchentry sflist~ sysexin thispatcher touchin touchout buffer~ ";

TEST_F(KeptContents, OfEachClassComeBack)
{
    std::string lost, same;
    for (auto& name : names) {
        SCOPED_TRACE(name);
        auto kind = kind_of(name);
        auto answer = [&](bool fills, bool undoes) {
            auto* around = static_cast<t_jbox*>(newobject_fromboxtext("p outer", patcher));
            auto* b = make(name, kind, outer());
            if (fills)
                say(b, kind.messages, "7");
            if (undoes) {
                remove(around);
                EXPECT_EQ(controller->undo(), 0);
                b = outer()->boxes()[0];
            }
            auto text = assistance(b) + say(b, kind.question.empty() ? "bang; 7; 3" : kind.question, "");
            remove(patcher->boxes()[0]);
            return text;
        };
        auto empty = answer(false, false), filled = answer(true, false), again = answer(true, true);
        if (filled == empty)
            same += name + ' ';
        else if (again != filled)
            lost += name + ": " + again + " instead of " + filled + '\n';
    }
    EXPECT_EQ(lost, "");
    for (auto& [list, has_contents] : { std::pair(hold_nothing, false), { tell_others, true } })
        for (size_t begin = 0, end; (end = list.find(' ', begin)) != list.npos; begin = end + 1) {
            auto name = list.substr(begin, end - begin);
            auto place = (' ' + same).find(' ' + name + ' ');
            ASSERT_NE(place, same.npos) << name;
            same.erase(place, name.size() + 1);
            auto* x = object_of(make(name, {}, patcher));
            EXPECT_EQ(is_patcher(x) || zgetfn(x, gensym("getcontents")), has_contents || is_patcher(x)) << name;
            remove(patcher->boxes()[0]);
            posted();
        }
    EXPECT_EQ(same, "") << "Nothing tells whether these come back with what they hold";
}

// The abstraction comes back from its file, which nobody has edited.
TEST_F(KeptContents, OfAnAbstractionAreTheTextsThatMessagesHaveSet)
{
    std::string boxes;
    for (std::string kind : { "message", "comment", "markup" })
        boxes += std::string(boxes.empty() ? "" : ", ") + R"({"box": {"kivclass": ")" + kind + R"(", "text": "as in the file"}})";
    files.write("kept.texts.kivpat", R"({"patcher": {"boxes": [)" + boxes + "]}}");
    path_setdefault(files.path(""));
    newobject_fromboxtext("kept.texts", patcher);
    auto texts = [&] {
        std::string all;
        for (auto* b : outer()->boxes()) {
            auto* d = dictionary_new();
            jbox_appendtodictionary(b, d);
            const char* text = "";
            dictionary_getstring(d, sym::text, &text);
            all += std::string(text) + ", ";
            object_free(d);
        }
        return all;
    };
    ASSERT_EQ(texts(), "as in the file, as in the file, as in the file, ");
    for (auto* b : outer()->boxes())
        say(b, "set some words", "");
    remove(patcher->boxes()[0]);
    EXPECT_EQ(controller->undo(), 0);
    EXPECT_EQ(texts(), "some words, some words, some words, ");
    EXPECT_FALSE(outer()->dirty);
    path_setdefault(0);
}

// A disk can be ejected while only the history knows its files.
TEST_F(KeptContents, OfCuesAreFilesThatAreOpenedAgain)
{
    auto is_open = [&] {
        for (auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
            if (std::error_code failure; std::filesystem::read_symlink(entry, failure) == files.name + "/a.wav")
                return true;
        return false;
    };
    for (auto* text : { "sflist~ kept.cues", "wendle32~" }) {
        auto* b = static_cast<t_jbox*>(newobject_fromboxtext(text, patcher));
        auto cue = [&] {
            auto* x = object_of(patcher->boxes()[0]);
            auto* first = reinterpret_cast<t_cue*>(object_method(x, gensym("getcues")));
            while (first && !first->sound)
                milf_idle();
            return first ? std::tuple(first->number, first->sound->first, first->sound->end)
                         : std::tuple(0, int64_t(0), int64_t(0));
        };
        say(b, "open " + files.name + "/a.wav; preload 2 2 5", "");
        auto former = cue();
        EXPECT_EQ(std::get<0>(former), 2);
        EXPECT_TRUE(is_open());
        remove(b);
        milf_idle();
        EXPECT_FALSE(is_open()) << text;
        EXPECT_EQ(controller->undo(), 0);
        EXPECT_EQ(cue(), former) << text;
        remove(patcher->boxes()[0]);
    }
}

// Each song has files of its own, also in a list that they share.
TEST_F(KeptContents, OfSharedCuesAreTheFilesOfWhoAsks)
{
    auto* song = R"({"patcher": {"boxes": [
        {"box": {"kivclass": "newobj", "id": "start", "text": "loadbang"}},
        {"box": {"kivclass": "message", "id": "words", "text": "preload NUMBER b.wav"}},
        {"box": {"kivclass": "newobj", "id": "cues", "text": "sflist~ kept.songs"}}],
        "lines": [{"patchline": {"source": ["start", 0], "destination": ["words", 0]}},
            {"patchline": {"source": ["words", 0], "destination": ["cues", 0]}}]}})";
    std::vector<t_object*> songs;
    for (int number : { 2, 3 }) {
        auto folder = "song" + std::to_string(number);
        std::string text = song;
        text.replace(text.find("NUMBER"), 6, std::to_string(number));
        files.write(folder + "/song.kivpat", text);
        files.write(folder + "/b.wav", sound_files::wave(sound_files::counting(100 * number)));
        songs.push_back(fileload("song.kivpat", files.path(folder)));
    }
    object_free(songs[0]);      // the other goes on with the cues of both
    auto* x = object_of(static_cast<t_jpatcher*>(songs[1])->box_by_id(gensym("cues")));
    auto frames = [&](t_cue* cue) {
        while (!cue->sound)
            milf_idle();
        return cue->sound->file->format.frames;
    };
    auto* newest = reinterpret_cast<t_cue*>(object_method(x, gensym("getcues")));
    ASSERT_TRUE(newest && newest->next);
    EXPECT_EQ(newest->number, 3);
    EXPECT_EQ(frames(newest), 300);
    EXPECT_EQ(frames(newest->next), 200);
    object_free(songs[1]);
    path_setdefault(0);
}

// What a clock does meanwhile, also when another box brings something else to their name.
TEST_F(KeptContents, MayChangeWhileTheyAreTaken)
{
    files.write("set.json", R"({"tempo": 100})");
    std::map<std::string, std::string> brought { { "dict", files.name + "/set.json" }, { "value", "5" } };
    for (auto& name : names) {
        auto kind = kind_of(name);
        std::atomic<t_object*> played = object_of(make(name, kind, patcher));
        if (!zgetfn(played, gensym("getcontents"))) {
            remove(patcher->boxes()[0]);
            continue;
        }
        std::atomic<bool> is_over = false;
        std::thread clock([&] {
            auto messages = atoms_parsetext("int 5 in1 6 ft1 0.5 in2 7 list 3 bang 0");
            while (!is_over) {
                EventContext context(EVENTCONTEXT_SCHEDULER, nullptr);
                for (size_t i = 0; i < messages.size(); i += 2)
                    if (auto* x = played.load(); is_object(x))
                        if (auto* entry = find_entry(x, messages[i].s, true))
                            typedmess_callmethod(&messages[i + 1], messages[i].s != sym::bang, entry, messages[i].s, x);
            }
        });
        for (int round = 0; round < 5; ++round) {
            remove(patcher->boxes()[0]);
            controller->undo();
            played = object_of(patcher->boxes()[0]);
            if (brought.contains(name)) {
                auto* d = dictionary_sprintf("@kivclass newobj");
                dictionary_appendstring(d, sym::text, (kind.text + ' ' + brought[name]).c_str());
                jpatchercontroller_createobject(controller, d, 0);
                EXPECT_EQ(controller->undo(), 0);
                EXPECT_EQ(controller->redo(), 0);
                EXPECT_EQ(controller->undo(), 0);
            }
            milf_idle();
        }
        is_over = true;
        clock.join();
        remove(patcher->boxes()[0]);
        milf_idle();
        posted();
    }
}

}
