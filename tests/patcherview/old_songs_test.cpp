// Songs of the older form at random: however often they are opened, closed, pasted and undone, each cord joins its own boxes.
#include <kiv/binbuf.h>

#include <random>
#include <set>

#include "core/base/collector.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/old_format.h"
#include "patcherview/editing/clipboard.h"
#include "support/edited_patcher.h"
#include "support/patcher_check.h"

namespace {

using Cords = std::multiset<std::pair<int, int>>;      // between boxes that are known by their sizes

Cords cords_of(t_jpatcher* p)
{
    Cords cords;
    for (auto* l : p->lines())
        cords.emplace(as_box(l->box1)->patching_rect.width, as_box(l->box2)->patching_rect.width);
    return cords;
}

struct Song {
    std::string text = "kiv v2;\r#N vpatcher 0 0 600 400;\r";
    Cords cords;

    explicit Song(std::mt19937& random)
    {
        const int boxes = 2 + int(random() % 9), smallest = 60;
        for (int i = 0; i < boxes; ++i) {
            std::string size = std::to_string(smallest + i),
                        lines[] { "button 10 10 " + size + " 0", "newex 10 10 " + size + " 9 pack", "number 10 10 " + size + " 9",
                            "message 10 10 " + size + " 9 5", "slider 10 10 " + size + " 80" };
            text += "#P " + lines[random() % std::size(lines)] + ";\r";
        }
        for (int i = 0; i < boxes; ++i) {
            int from = int(random() % boxes), to = int(random() % boxes);
            std::pair cord(smallest + from, smallest + to);
            if (from == to || cords.contains(cord))
                continue;
            cords.insert(cord);
            text += "#P connect " + std::to_string(boxes - 1 - from) + " 0 " + std::to_string(boxes - 1 - to) + " 0;\r";
        }
        text += "#P pop;\r";
    }
};

// So that what is made next may lie where something else was.
void free_memory()
{
    for (int i = 0; i < 2; ++i)
        object_collect();
}

class OldSongs : public EditedPatcherTest { };

TEST_F(OldSongs, KeepTheirCordsHoweverOftenTheyAreOpenedAndPasted)
{
    box("button", 10, 10, 15, 15);
    object_attr_setlong(box("button", 10, 40, 15, 15), sym::background, 1);
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        Song song(random);
        auto* text = binbuf_new();
        binbuf_parsetext(text, song.text.c_str(), int32_t(song.text.size()), 1);
        for (int i = 0; i < 2; ++i) {
            auto* opened = t_jpatcher::create({});
            jpatcher_evalbinbuf(opened, text, true);
            EXPECT_EQ(cords_of(opened), song.cords);
            object_free(opened);
            free_memory();
        }
        object_free(text);

        clipboard_settext(song.text);
        for (int i = 0; i < 2; ++i) {
            auto expected = cords_of(patcher);
            expected.insert(song.cords.begin(), song.cords.end());
            controller->paste(sym::paste, {});
            EXPECT_EQ(cords_of(patcher), expected);
            EXPECT_EQ(check(*patcher), "");
            if (random() % 4 > 0)
                controller->undo();
            free_memory();
        }
        ASSERT_FALSE(HasFailure());
    }
}

}
