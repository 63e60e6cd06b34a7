// Translations of the program's texts.
#include <gtest/gtest.h>

#include "core/text/translation.h"

#include <kiv/symbol.h>

#include "support/support.h"

TEST(Translation, TakesOnlyFormatsWithTheSameConversions)
{
    start_core();
    EXPECT_STREQ(str_tr("Open"), "Open");
    set_translation({
        { gensym("Open"), gensym("Öffnen") },
        { gensym("%d of %s"), gensym("%3d von %s (%%)") },
        { gensym("%d files"), gensym("%s Dateien") },
        { gensym("%d boxes"), gensym("%d Kästen %n") },
        { gensym("%d cords"), gensym("Kabel: %") },
    });
    EXPECT_STREQ(str_tr("Open"), "Öffnen");
    EXPECT_EQ(gensym_tr("Close"), gensym("Close"));
    EXPECT_EQ(symbol_tr(nullptr), nullptr);

    struct {
        const char *format, *translated;
    } formats[] = {
        { "%d of %s", "%3d von %s (%%)" },
        { "%d files", "%d files" },
        { "%d boxes", "%d boxes" },
        { "%d cords", "%d cords" },
    };
    for (auto& f : formats)
        EXPECT_STREQ(translated_format(f.format), f.translated);
    char text[64];
    EXPECT_EQ(sprintf_tr(text, "%d of %s", 2, "x"), 13);
    EXPECT_STREQ(text, "  2 von x (%)");
    set_translation({});
}
