// Quit tasks, random numbers, and text handled with C's means.
#include <gtest/gtest.h>
#include <kiv/lowlevel.h>
#include <kiv/util.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "support/own_process.h"

namespace {

std::string order;

void note(void* text) { order += static_cast<const char*>(text); }
void note_loudly(void* text) { order += static_cast<const char*>(text) + std::string("!"); }
void install_another(void*) { quittask_install(note, const_cast<char*>("late")); }

}

TEST(Util, QuitTasksRunLastFirst)
{
    if (has_run_in_own_process())      // the system's own tasks end its threads
        return;
    char a[] = "a", b[] = "b", c[] = "c";
    order.clear();
    quittask_install(note, a);
    quittask_install(install_another, nullptr);
    quittask_install(note, b);
    quittask_install(note_loudly, a);
    quittask_install(note_loudly, b);
    quittask_install(note, c);
    quittask_remove(note_loudly);
    quittask_remove2(note, b);
    quittask_remove2(note, order.data());
    quittask_runall();
    EXPECT_EQ(order, "ca!latea");
    quittask_runall();
    EXPECT_EQ(order, "ca!latea");
}

TEST(Util, RandomNumbersFollowTheStandardGenerator)
{
    int32_t seed = 1, table[32], last = 0;
    for (int i = 0; i < 10000 - 40; ++i) {
        rerand_withstate(&seed, table, &last);
        ASSERT_GE(last, 1);
        ASSERT_LE(last, 2147483646);
    }
    EXPECT_EQ(seed, 1043618065);      // its ten thousandth, as published

    for (auto [given, same] : { std::pair { 0, 1 }, { -5, 5 }, { INT32_MAX, 1 }, { INT32_MIN, 1 } }) {
        int32_t first = 0, second = 0;
        rerand_withstate(&given, table, &first);
        rerand_withstate(&same, table, &second);
        EXPECT_EQ(first, second);
        EXPECT_GT(first, 0);
    }
}

TEST(Util, TextsAreAlwaysTerminated)
{
    char buffer[] = "????????";
    EXPECT_LT(snprintf_zero(buffer, 4, "%s", "0123456789"), 0);
    EXPECT_STREQ(buffer, "012");
    EXPECT_EQ(snprintf_zero(buffer, 4, "%d", 1234), 4);
    EXPECT_STREQ(buffer, "123");
    EXPECT_EQ(strncat_zero(buffer, "4", 4), nullptr);
    EXPECT_EQ(strncat_zero(buffer, "456789", 6), buffer);
    EXPECT_STREQ(buffer, "12345");
    EXPECT_EQ(buffer[6], '?');
    EXPECT_EQ(strncpy_zero(buffer, "abc", 3), buffer);
    EXPECT_STREQ(buffer, "ab");
    EXPECT_STREQ(strncpy_zero(buffer, "abc", 1), "");
    EXPECT_EQ(strncpy_zero(buffer, "abc", 0), nullptr);
}

TEST(Util, Quoting)
{
    struct {
        const char *text, *quotestring, *mayquote, *to_buffer, *flagged;
    } cases[] = {
        { "plain", "plain", "plain", "plain", "\"plain\"" },
        { "two words", "\"two words\"", "\"two words\"", "\"two words\"", "\"\\\"two words\\\"\"" },
        { "a\ttab", "\"a\ttab\"", "a\ttab", "\"a\ttab\"", "\"\\\"a\ttab\\\"\"" },
        { "\"two words\"", "\"\"two words\"\"", "\"two words\"", "\"\"two words\"\"", "\"\\\"\"two words\"\\\"\"" },
        { "", "", "", "", "\"\"" },
    };
    for (auto& c : cases) {
        EXPECT_STREQ(quotestring(c.text), c.quotestring);
        EXPECT_STREQ(mayquote(c.text), c.mayquote);
        char buffer[32];
        quotestring_tobuf(buffer, c.text, 0);
        EXPECT_STREQ(buffer, c.to_buffer);
        quotestring_tobuf(buffer, c.text, 1);
        EXPECT_STREQ(buffer, c.flagged);
    }
    std::string longest(5000, 'x');
    longest[1] = ' ';
    EXPECT_EQ(mayquote(longest.c_str()), '"' + longest + '"');
    EXPECT_EQ(quotestring(longest.c_str()), '"' + longest.substr(0, 2045) + '"');
}

TEST(Util, ComparingWithoutCase)
{
    struct {
        const char *a, *b;
        int32_t result, result_of_buf;
    } cases[] = {
        { "Box", "bOX", 0, 0 }, { "box", "Boxes", -1, -1 }, { "boxes", "BOX", 1, 1 }, { "ABC", "abd", -1, -1 },
        { "_", "A", -1, -1 },                                 // between the capitals and the small letters
        { "z", "\xe9", -1, -1 }, { "a", "\xe9", 1, -1 },      // the difference is a signed byte
    };
    for (auto& c : cases) {
        EXPECT_EQ(strcmp_nocase(c.a, c.b), c.result) << c.a << ' ' << c.b;
        EXPECT_EQ(strcmp_nocase_buf(c.a, c.b), c.result_of_buf) << c.a << ' ' << c.b;
    }
    char text[] = "Grüße 1Z";
    str_toupper(text);
    EXPECT_STREQ(text, "GRüßE 1Z");
    str_tolower(text);
    EXPECT_STREQ(text, "grüße 1z");
}
