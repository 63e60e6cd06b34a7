#include "core/text/one_line.h"

#include <gtest/gtest.h>

TEST(OneLine, ShowsWhatIsSeenOfAText)
{
    const struct {
        std::string text, shown;
    } cases[] = {
        { "Fléau 2", "Fléau 2" },
        { "a photo.png" + std::string(150, ' ') + ".kivpat", "a photo.png .kivpat" },
        { "a\n\r\tb\u2003\u00a0c\u2028d", "a b c d" },
        { "gn\u202ep.\u200bkiv\u00adpat", "gnp.kivpat" },
        { "no \xff UTF-8\xe2\x80", "no \xff UTF-8\xe2\x80" },
    };
    for (auto& c : cases)
        EXPECT_EQ(on_one_line(c.text), c.shown);
}
