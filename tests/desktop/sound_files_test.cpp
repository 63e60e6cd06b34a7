// Sound files in the real program: the example that plays one, and a collection's window.
#include <cmath>
#include <filesystem>

#include "desktop/desktop.h"
#include "desktop/harness/file_drag.h"
#include "support/sound_files.h"

using namespace desktop;
using SoundFiles = DesktopTest;

static const std::string script = "kiv setmirrortoconsole 1; ";      // a text that begins otherwise would open in an editor

TEST_F(SoundFiles, TheExamplePlaysItsChimeBackward)
{
    Program program;
    program.start({ example("sound.kivpat") });
    auto sound = window("sound");
    sound.wait_until_drawn();
    keep_picture("sound_example");
    click(sound.at(86, 223));
    program.home.write("heard.wav", "");
    program.send(script + "dsp render " + program.home.path("heard.wav") + " 105840;");
    std::string heard;
    ASSERT_TRUE(eventually([&] { return !(heard = program.home.read("heard.wav")).empty(); }));
    auto loudness = [&](size_t first_frame) {
        float sum = 0;
        for (size_t frame = first_frame; frame < first_frame + 4410; ++frame)
            sum += std::abs(*reinterpret_cast<const float*>(&heard.at(44 + 8 * frame)));
        return sum / 4410;
    };
    EXPECT_LT(loudness(0), 0.01);
    EXPECT_GT(loudness(101000), 0.1);
}

TEST_F(SoundFiles, ACollectionIsSearchedShownAndWrittenBack)
{
    Program program;
    auto in = program.home.path("in"), out = program.home.path("out");
    std::filesystem::create_directory(in);
    std::filesystem::create_directory(out);
    program.home.write("in/count.wav", sound_files::wave(sound_files::counting(44100, 2), 2));
    program.home.write("in/notes.txt", "no sound");
    program.start({ program.home.write("sounds.kivpat", R"({"patcher": {"defrect": [900, 100, 300, 200], "boxes": [
        {"box": {"kivclass": "newobj", "id": "a", "text": "receive sounds", "patching_rect": [20, 10, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "cressel~ bells", "patching_rect": [20, 60, 200, 22]}},
        {"box": {"kivclass": "newobj", "id": "c", "text": "print", "patching_rect": [20, 120, 80, 22]}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}},
            {"patchline": {"source": ["b", 0], "destination": ["c", 0]}}]}})") });
    double_click(window("sounds").at(150, 94));
    auto list = window("Cressel~: bells");
    list.wait_until_drawn();
    keep_picture("collection_empty");

    program.send(script + "sounds append " + example("chime.wav") + "; sounds send 1 write " + in
        + "/chime.ogg; sounds readfolder " + in + "; sounds dump;");
    program.wait_for_line("notes.txt: can't import this file");
    program.wait_for_line("dump 1 bells.1 chime.ogg 2400. 1 22050. 2 bells.2 count.wav 1000. 2 44100.");
    list.set_area({ 100, 100, 760, 260 });
    list.wait_until_drawn();
    keep_picture("collection_full");

    click(list.at(-90, 12));
    type("COUNT");
    double_click(list.at(200, 56));      // the first row, which the search has given to the second buffer
    auto samples = window("bells.2");
    samples.wait_until_drawn();
    keep_picture("collection_searched");
    EXPECT_GT(picture(samples.area()).count(0x404D61, 4), 1000);

    program.send(script + "sounds writetofolder " + out + "; sounds readfolder " + out + "; sounds dump;");
    program.wait_for_line("dump 1 bells.1 chime.ogg 2400. 1 22050. 2 bells.2 count.wav 1000. 2 44100.");
    wait_until_gone(samples);      // with its buffer

    list.close();
    wait_until_gone(list);
    program.send(script + "sounds open;");
    list = window("Cressel~: bells");
    EXPECT_EQ(list.area().width, 760);

    list.wait_until_drawn();
    drop_files(list, list.at(300, 150), { example("chime.wav") });
    settle();
    program.send(script + "sounds dump;");
    program.wait_for_line("3 bells.3 chime.wav");
    EXPECT_EQ(program.quit(), 0);
}
