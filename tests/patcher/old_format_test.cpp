// Patchers of the older form, a text of messages, also those that break off or ask for what isn't there.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>
#include <kiv/convenience.h>

#include <cstring>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/binbuf.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/old_format.h"
#include "support/file_tree.h"
#include "support/sound_files.h"
#include "support/support.h"

namespace {

using Texts = std::vector<std::string>;

void evaluate(t_jpatcher* p, const char* lines, bool is_whole = false)
{
    auto* text = binbuf_new();
    binbuf_parsetext(text, lines, int32_t(std::strlen(lines)), 1);
    EXPECT_EQ(jpatcher_evalbinbuf(p, text, is_whole), 0);
    object_free(text);
}

TEST(OldPatchers, AreReadAsFarAsTheyGo)
{
    struct Case {
        const char* what;
        const char* lines;
        int32_t boxes;
        size_t cords;
        Texts complaints;
    };
    const Case cases[] = {
        { "two boxes", "#P newex 10 20 50 9 pack; #P newex 10 60 50 9 print x; #P connect 1 0 0 0;", 2, 1, {} },
        { "the same cord twice", "#P newex 1 2 50 9 pack; #P newex 1 6 50 9 print; #P connect 1 0 0 0; #P connect 1 0 0 0;", 2, 1,
            { "patcher: can't connect outlet 0 of box 1 to inlet 0 of box 0" } },
        { "boxes that aren't there",
            "#P newex 1 2 50 9 pack; #P connect 1 0 0 0; #P connect -1 0 0 0; #P fasten 0 0 99999999 0 5;", 1, 0,
            { "patcher: can't connect outlet 0 of box 1 to inlet 0 of box 0",
                "patcher: can't connect outlet 0 of box -1 to inlet 0 of box 0",
                "patcher: can't connect outlet 0 of box 0 to inlet 0 of box 99999999" } },
        { "an inlet too many", "#P newex 1 2 50 9 pack; #P newex 1 6 50 9 print; #P connect 1 0 0 2000000000;", 2, 0,
            { "patcher: can't connect outlet 0 of box 1 to inlet 2000000000 of box 0" } },
        { "a patcher without an end", "#N vpatcher 0 0 9 9; #P newex 1 2 50 9 pack; #N vpatcher 0 0 9 9;", 0, 0, {} },
        { "ends without a beginning", "#P pop; #P pop; #P newex 1 2 50 9 pack; #P pop;", 1, 0, {} },
        { "a subpatcher",
            "#N vpatcher 0 0 9 9; #P inlet 5 5 15 0; #P pop; #P newobj 1 2 50 9 p sub; #P newex 1 2 50 9 pack; #P connect 0 0 1 "
            "0;",
            2, 1, {} },
        { "an unknown class", "#P user no.such.face 5 6 70 80 0; #P newex 1 2 30 9 no.such.box;", 2, 0,
            { "no.such.face: no such object", "no.such.box: No such object" } },
        { "hidden ones", "#P hidden newex 1 2 50 9 pack; #P hidden; #P hidden hidden hidden; #P user; #P newex;", 2, 0, {} },
    };
    start_core();
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        posted();
        auto* p = t_jpatcher::create({});
        auto* around = sym::hash_P->thing;
        evaluate(p, c.lines);
        EXPECT_EQ(sym::hash_P->thing, around);
        EXPECT_EQ(p->box_count(), c.boxes);
        EXPECT_EQ(p->lines().size(), c.cords);
        EXPECT_EQ(posted(), c.complaints);
        object_free(p);
    }
}

TEST(OldPatchers, HideWhatIsHidden)
{
    start_core();
    auto* p = t_jpatcher::create({});
    evaluate(p, "#P newex 1 2 50 9 pack; #P hidden newex 10 60 50 0 print; #P newex 1 9 50 9 print; #P hidden connect 2 0 1 0;");
    std::string seen;
    for (auto* b : p->boxes())
        seen += b->hidden ? "hidden " : "shown ";
    EXPECT_EQ(seen, "shown hidden shown ");
    EXPECT_TRUE(object_attr_getlong(p->first_line(), sym::hidden));
    object_free(p);
}

TEST(OldPatchers, SubpatchersKeepTheirBoxes)
{
    start_core();
    for (bool is_whole : { false, true }) {
        auto* p = t_jpatcher::create({});
        std::string lines = "#N vpatcher 0 0 9 9; #P inlet 5 5 15 0; #P newex 1 2 50 9 pack; #P pop; #P newobj 1 2 50 9 p sub;";
        evaluate(p, (is_whole ? "#N vpatcher 0 0 9 9; " + lines + " #P pop;" : lines).c_str(), is_whole);
        ASSERT_EQ(p->box_count(), 1);
        ASSERT_TRUE(is_patcher(p->first_box()->object));
        EXPECT_EQ(static_cast<t_jpatcher*>(p->first_box()->object)->box_count(), 2);
        EXPECT_EQ(static_cast<t_jpatcher*>(p->first_box()->object)->fileversion, 1) << "later font sizes are in points";
        object_free(p);
    }
}

std::string saved_text(t_object* x)
{
    auto* text = binbuf_new();
    object_method(x, sym::save, text);
    auto saved = atoms_text(text->atoms, ATOM_TEXT_PLAIN);
    object_free(text);
    return saved;
}

// "#N" makes an object, "#X" tells it what it holds, and the box that comes next holds it.
TEST(OldPatchers, BoxesHoldTheObjectsThatWereMadeForThem)
{
    start_core();
    FileTree files;
    files.write("a.wav", sound_files::wave(sound_files::counting(1000)));
    const std::pair<const char*, std::string> cases[] = {
        { "menubar 6",
            "#N menubar 6 2 ; #X about My Piece ; #X closeitem ; #X menutitle 5 Sounds ; #X item 5 10 Bell ; #X end ;" },
        { "wendle32~ 2",
            std::string("#N wendle32~  2 120960 0  ; #X preload 2 ") + files.name + "/a.wav 5. 15. 1 0.5 ; #X embed 1 ;" },
    };
    for (auto& [box, made] : cases) {
        auto* p = t_jpatcher::create({});
        evaluate(p, (made + " #P newobj 1 2 50 9 " + box + ";").c_str());
        ASSERT_EQ(p->box_count(), 1) << box;
        ASSERT_TRUE(p->first_box()->object) << box;
        EXPECT_EQ(saved_text(p->first_box()->object), made);
        object_free(p);
    }
}

TEST(OldPatchers, PastedBoxesComeToThoseThatAreThere)
{
    start_core();
    auto* p = t_jpatcher::create({});
    evaluate(p, "#N vpatcher 100 100 700 500; #P newex 10 20 50 9 pack; #P objectname first; #P pop;", true);
    evaluate(p,
        "#N vpatcher 100 100 700 500; #P newex 30 90 44 9 print; #P newex 30 50 50 9 pack; #P fasten 0 0 1 0 35 60 36 80; #P "
        "pop;",
        true);
    EXPECT_EQ(p->box_count(), 3);
    ASSERT_EQ(p->lines().size(), 1u);
    auto* l = p->lines()[0];
    EXPECT_EQ(l->midpoints.size(), 2u);
    EXPECT_EQ(as_box(l->box2)->patching_rect.y, 90);
    EXPECT_EQ(as_box(l->box2)->patching_rect.width, 44);
    EXPECT_EQ(p->box_by_name(gensym("first"))->patching_rect.x, 10);
    EXPECT_EQ(posted(), Texts {});

    evaluate(p, "#P newex 30 50 50 9 vpatcher 0 0 9 9;", true);
    EXPECT_NE(p->first_box()->object, p);
    EXPECT_EQ(posted(), Texts { "vpatcher: No such object" });
    object_free(p);
}

}
