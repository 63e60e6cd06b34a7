// What a clock sends a box behind a message that waits for the main thread, such as "read", finds what that one has brought.
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "core/atoms/known_symbols.h"
#include "core/messages/outlet.h"
#include "support/boxes.h"
#include "support/file_tree.h"
#include "support/sound_files.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/events/main_queue.h"
#include "system/scheduler/scheduler.h"

namespace {

class HeldMessages : public testing::Test {
protected:
    HeldMessages()
    {
        start_core();
        Box("t b").send("bang");      // makes the classes that Box needs
        tree.write("notes.txt", "0 144 60 64;\n");
        tree.write("words.json", R"({"me": "new"})");
        tree.write("a.wav", sound_files::wave(sound_files::counting(10)));
        tree.write("b.wav", sound_files::wave(sound_files::counting(20)));
    }

    // As a clock does with overdrive.
    static std::string send_from_clock(Box& box, const std::string& messages)
    {
        std::string heard;
        std::thread([&] {
            EventContext context(EVENTCONTEXT_SCHEDULER, nullptr);
            heard = box.send(messages);
        }).join();
        return heard;
    }
    static std::string heard_on_main_thread(Box& box)
    {
        for (int pass = 0; pass < 3; ++pass)
            sched_servicequeue();
        sched_tick(std::floor(clock_gettime()) + 1);
        return box.heard();
    }

    std::string in_folder(std::string text)
    {
        for (size_t place; (place = text.find("FOLDER")) != text.npos;)
            text.replace(place, 6, tree.name);
        return text;
    }

    FileTree tree;
};

TEST_F(HeldMessages, FindWhatWasRead)
{
    struct {
        const char *box, *before, *messages, *at_once, *later;
    } cases[] = {
        { "seq", "", "read FOLDER/notes.txt; start", "", "[0] 144; [0] 60; [0] 64; [1] bang" },
        { "dict", "set me old", "read FOLDER/words.json; get me; [1] dictionary none; getkeys", "", "[1] me new; [2] me" },
        { "cressel~ held", "", "append FOLDER/a.wav; getcount; appendempty 10 2; getcount; clear; getcount", "",
            "[1] bang; [0] getcount 1; [1] bang; [0] getcount 2; [0] getcount 0" },
        { "dict", "set me old", "get me; read; get me", "[1] me old; [1] me old", "" },      // a question may stay open for long
        { "dict", "set me old", "write FOLDER/old.json; get me", "[1] me old", "" },
    };
    for (auto& c : cases) {
        Box box(c.box);
        if (*c.before)
            box.send(c.before);
        EXPECT_EQ(send_from_clock(box, in_folder(c.messages)), c.at_once) << c.box << " <- " << c.messages;
        EXPECT_EQ(heard_on_main_thread(box), c.later) << c.box << " <- " << c.messages;
        EXPECT_EQ(attention, 0u);
    }
}

TEST_F(HeldMessages, ChangeNothingOfWhatIsWritten)
{
    const auto first = sound_files::counting(10), second = sound_files::counting(20);
    struct {
        const char *box, *fill, *write, *clear;
        std::string full, empty;
    } cases[] = {
        { "seq", "read FOLDER/notes.txt", "write FOLDER/written.txt", "record", "0 144 60 64;\r\n", "" },
        { "follow", "read FOLDER/notes.txt", "write FOLDER/written.txt", "record", "0 144 60 64;\r\n", "" },
        { "dict", "set me old", "write FOLDER/written.json", "clear", "{\r\n\t\"me\" : \"old\"\r\n}\r\n", "{\r\n}\r\n" },
        { "buffer~ held", "replace FOLDER/a.wav", "write FOLDER/written.raw", "replace FOLDER/b.wav", first, second },
        { "cressel~ held", "clear; append FOLDER/a.wav", "send 1 write FOLDER/written.raw", "send 1 replace FOLDER/b.wav", first,
            second },
    };
    for (auto& c : cases) {
        auto box = std::make_unique<Box>(c.box);
        auto fill = in_folder(c.fill), write = in_folder(c.write), clear = in_folder(c.clear);
        auto file = write.substr(write.rfind('/') + 1);
        auto written = [&] {
            heard_on_main_thread(*box);
            return tree.read(file);
        };
        box->send(fill);
        send_from_clock(*box, write + "; " + clear);
        EXPECT_EQ(written(), c.full) << c.box;
        send_from_clock(*box, write);
        EXPECT_EQ(written(), c.empty) << c.box;

        // The main thread writes something newer before it comes to that.
        send_from_clock(*box, write);
        box->send(fill + "; " + write);
        EXPECT_EQ(written(), c.full) << c.box;

        // The box goes before.
        box->send(clear);
        send_from_clock(*box, write);
        EXPECT_EQ(tree.read(file), c.full) << c.box;
        box.reset();
        EXPECT_EQ(tree.read(file), c.empty) << c.box;
    }
}

TEST_F(HeldMessages, GoWithTheirBox)
{
    auto dict = std::make_unique<Box>("dict");
    send_from_clock(*dict, "read " + tree.name + "/words.json; get me");
    EXPECT_NE(attention, 0u);
    dict.reset();
    EXPECT_EQ(attention, 0u);
}

}
