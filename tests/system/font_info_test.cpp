// Information about fonts.
#include <kiv/fontinfo.h>
#include <kiv/symbol.h>

#include <gtest/gtest.h>

#include "support/support.h"
#include "system/desktop/font_info.h"

TEST(FontInfo, NumbersAndNamesFindEachOther)
{
    start_core();
    const std::pair<int16_t, const char*> names[] = { { 0, "Arial" }, { 4, "Courier New" }, { 315, "WST_Span" }, { 400, "Arial" },
        { 12077, "Arial Black" } };
    for (auto [number, name] : names)
        EXPECT_EQ(fontinfo_getname(number), gensym(name)) << number;
    EXPECT_EQ(fontinfo_find(400), nullptr);

    const std::pair<const char*, int32_t> numbers[] = { { "aRIAL", 139 }, { "Times New Roman", 140 }, { "Courier New", 141 },
        { "Wingdings", 24 }, { "No Such Font", -1 } };
    for (auto [name, number] : numbers)
        EXPECT_EQ(fontinfo_getnumber(gensym(name)), number) << name;

    fontinfo_add(400, gensym("Wingdings"));
    EXPECT_EQ(fontinfo_getname(400), gensym("Wingdings"));
    EXPECT_EQ(fontinfo_getnumber(gensym("wingdings")), 400);
    EXPECT_EQ(fontinfo_getsize(0x1fffe), -2);
}

TEST(FontInfo, AMappingTakesThePlaceOfTheOneBefore)
{
    start_core();
    char found = 1;
    auto* font = gensym("Geneva");
    EXPECT_EQ(fontmap_getmapping(font, &found), font);
    EXPECT_EQ(found, 0);
    fontmap_set(font, gensym("Arial"));
    fontmap_set(font, gensym("Verdana"));
    EXPECT_EQ(fontmap_getmapping(font, &found), gensym("Verdana"));
    EXPECT_EQ(found, 1);
}
