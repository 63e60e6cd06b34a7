// The object data: the program's own file held against its classes, and the rules by which entries are read and found.
#include "patcher/classes/object_data.h"

#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/dictobj.h>

#include <cstring>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "graphics/drawing/display.h"
#include "graphics/images/svg.h"
#include "patcher/box/box.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/first_classes.h"
#include "support/own_process.h"
#include "support/support.h"

namespace {

TEST(ObjectData, EveryClassHasAnEntry)
{
    start_core();
    auto names = classes_of_the_program();
    EXPECT_NE(names.end(), std::ranges::find(names, gensym("slider")));
    for (auto* name : names) {
        auto* target = class_findbyname(sym::box, name);
        bool is_short_name = std::ranges::any_of(names, [&](auto* other) {
            return objdata_entry(other) && real(class_findbyname(sym::box, other))->messages == real(target)->messages;
        });
        EXPECT_TRUE(objdata_entry(name) || is_short_name) << name->name << " is missing in resources/interfaces/obj-qlookup.json";
    }
}

TEST(ObjectData, EveryListedEntryHasADigestAndAPictureAndMakesItsBoxWithoutALine)
{
    start_core();
    display_init();
    auto* p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    auto categories = objdata_filtercategories(nullptr, nullptr, 0, {});
    ASSERT_GT(categories.size(), 5u);
    for (auto& category : categories)
        for (auto& entry : category.entries) {
            SCOPED_TRACE(entry.name->name);
            EXPECT_TRUE(entry.digest && *entry.digest->name && std::strlen(entry.digest->name) <= 60);
            EXPECT_EQ(std::string_view(entry.name->name).ends_with('~'), bool(entry.flags & OBJDATA_AUDIO));
            auto* d = dictionary_new();
            dictionary_appenddictionary(d, sym::box, objdata_boxforname(entry.action));
            auto* b = static_cast<t_jbox*>(newobject_fromdictionary(p, d));
            object_free(d);
            ASSERT_TRUE(b);
            EXPECT_FALSE(std::string_view(object_classname(object_of(b))->name).ends_with("bogus"));
            bool has_face = object_classname(b) != sym::newobj || entry.name == sym::newobj;
            EXPECT_EQ(has_face, bool(entry.flags & OBJDATA_PALETTE));
            EXPECT_EQ(has_face, entry.picture && jsvg_getcached(entry.picture));
            object_free(b);
            EXPECT_EQ(std::vector<std::string>(), posted());
        }
    object_free(p);
}

TEST(ObjectData, APackageDescribesItsBoxesButNoneOfTheProgram)
{
    if (has_run_in_own_process())      // packages are looked for when the program starts
        return;
    FileTree home;
    setenv("HOME", home.name.c_str(), 1);
    home.write("Documents/Kiv/Packages/Garden/interfaces/garden-obj-qlookup.json",
        R"({"rake": {"digest": "Gathers leaves", "category": ["Garden"]}, "print": {"digest": "Something else"}})");
    start_core();
    auto* rake = objdata_entry(gensym("rake"));
    ASSERT_TRUE(rake);
    EXPECT_STREQ(rake->digest->name, "Gathers leaves");
    EXPECT_TRUE(objdata_ismemberofcategory(gensym("rake"), gensym("Garden")));
    EXPECT_STRNE(objdata_entry(sym::print)->digest->name, "Something else");
}

struct OtherObjectData : testing::Test {
    OtherObjectData()
    {
        start_core();
        t_dictionary* d = nullptr;
        dictobj_dictionaryfromstring(&d, R"({
            "zoo": {"category": ["Math", "Unlisted", "Lists"]}, "hidden": {"category": ["Unlisted"]}, "damaged": 3,
            "Append": {"category": ["Math", "", 4, "alpha"]}, "abs": {"category": ["Math", "Zeta", "Math"]},
            "lop~": {"category": ["Yrm Filters"]}, "film": {"category": ["Prastle Matrix"]},
            "knob": {"category": ["Math"], "palette": {"category": ["Basic"], "action": "dial"}}})",
            1, nullptr);
        objdata_load(d);
    }
    ~OtherObjectData() override { objdata_init(); }

    static std::string listed()
    {
        std::string text;
        for (auto& category : objdata_filtercategories(nullptr, nullptr, 0, {})) {
            text += std::string(text.empty() ? "" : "; ") + category.name->name + ':';
            for (auto& entry : category.entries)
                text += std::string(" ") + entry.name->name;
        }
        return text;
    }
};

TEST_F(OtherObjectData, CategoriesAreSortedAndWhatIsDamagedIsSkipped)
{
    EXPECT_EQ("Basic: knob; Lists: zoo; Math: abs Append zoo; Prastle Matrix: film; Yrm Filters: lop~; Zeta: abs; alpha: Append",
        listed());
    EXPECT_TRUE(objdata_ismemberofcategory(gensym("zoo"), gensym("Math")));
    EXPECT_FALSE(objdata_ismemberofcategory(gensym("zoo"), gensym("Lists")));
    EXPECT_EQ(OBJDATA_AUDIO, objdata_entry(gensym("lop~"))->flags);
    EXPECT_EQ(OBJDATA_VIDEO, objdata_entry(gensym("film"))->flags);
    EXPECT_EQ(gensym("dial"), objdata_entry(gensym("knob"))->action);
    EXPECT_EQ(gensym("knob"), objdata_entry(gensym("knob"))->caption);
}

TEST_F(OtherObjectData, MessagesAddAnObjectToACategoryOnceAndGiveItTheBadge)
{
    auto say = [](const char* message, const char* words) {
        object_method_parse(sym::kiv->thing, gensym(message), words, nullptr);
    };
    say("setbadgeforcategory", "Zeta old.svg");
    say("setbadgeforcategory", "Zeta star.svg");
    EXPECT_FALSE(objdata_getbadgeforobject(gensym("knob")));
    for (auto* words : { "knob Zeta", "knob Zeta", "knob Nowhere", "nobody Zeta" })
        say("addobjecttocategory", words);
    EXPECT_NE(std::string::npos, listed().find("Zeta: abs knob; alpha"));
    EXPECT_EQ(std::string::npos, listed().find("Nowhere"));
    EXPECT_EQ(gensym("star.svg"), objdata_getbadgeforobject(gensym("knob")));
}

}
