// Character sets, and walking through UTF-8.
#include <gtest/gtest.h>
#include <kiv/memory.h>
#include <kiv/object.h>

#include <string>
#include <vector>

#include "core/text/charset.h"
#include "support/support.h"

using namespace std::string_literals;

namespace {

std::string converted(const char* from, const std::string& text, const char* to)
{
    char* result;
    int32_t length;
    int32_t answer = charset_convert(gensym(from), text.data(), int32_t(text.size()), gensym(to), &result, &length);
    std::string copy = answer == 0 ? std::string(result, length) : "failed: " + std::to_string(answer);
    sysmem_freeptr(result);
    return copy;
}

}

TEST(Charset, ConvertsBetweenAllSets)
{
    start_core();
    struct {
        const char *from, *to;
        std::string text, result;
    } cases[] = {
        { "macroman", "utf-8", "\x8e", "é\0"s },
        { "utf-8", "macroman", "Ω€ 漢\xff.", "\xbd\xdb ??.\0"s },
        { "ms-ansi", "utf-8", "\x80\x81\xe9", "€\u0081é\0"s },
        { "utf-8", "ms-ansi", "Œ\u0081é", "\x8c\x81\xe9\0"s },
        { "utf-8", "iso-8859-1", "é€", "\xe9?\0"s },
        { "us-ascii", "utf-8", "a\xe9", "a\ufffd\0"s },
        { "utf-8", "us-ascii", "aé", "a?\0"s },
        { "utf-8", "utf-16", "é🎵", "\0\xe9\xd8\x3c\xdf\xb5\0"s },
        { "utf-16be", "utf-8", "\0\xe9\xd8\x3c\xdf\xb5\xdf\xb5"s, "é🎵\ufffd\0"s },
        { "utf-16le", "macroman", "\xe9\0a\0"s,
            "\x8e"
            "a\0"s },
        { "shift_jis", "utf-8", "\x8a\xbf\x8e\x9a \xff.", "漢字 \ufffd.\0"s },
        { "utf-8", "shift_jis", "漢🎵.", "\x8a\xbf??.\0"s },
        { "utf-16le", "utf-8", "a", "failed: -1" },
        { "utf-8", "utf-16", "", "failed: -1" },
        { "utf-8", "klingon", "a", "failed: -1" },
    };
    for (auto& c : cases)
        EXPECT_EQ(converted(c.from, c.text, c.to), c.result) << c.from << " to " << c.to;
}

TEST(Charset, ConverterObjects)
{
    start_core();
    charset_init();
    posted();
    EXPECT_EQ(object_new(sym::nobox, gensym("charset_converter"), sym::utf_8, gensym("klingon")), nullptr);
    const char* refusal = "charset: could not create new converter (bad or no character set supplied)";
    EXPECT_EQ(posted(), std::vector<std::string> { refusal });

    void* x = object_new(sym::nobox, gensym("charset_converter"), sym::macroman, sym::utf_8);
    ASSERT_NE(x, nullptr);
    char* text = nullptr;
    int32_t length = 0;
    EXPECT_EQ(object_method(x, sym::convert, "\x8e", 1, &text, &length), 0);
    EXPECT_EQ(std::string(text, length), "é");
    sysmem_freeptr(text);
    EXPECT_EQ(int32_t(object_method(x, sym::convert, "\x8e", 0, &text, &length)), -1);
    object_free(x);
}

TEST(Charset, ComposesWhatComesFromUtf16)
{
    start_core();
    int32_t size;
    char* text = charset_unicodetoutf8(reinterpret_cast<const uint16_t*>(u"e\u0301 abc"), 2, &size);
    EXPECT_STREQ(text, "é");
    EXPECT_EQ(size, 3);
    sysmem_freeptr(text);
    text = charset_unicodetoutf8(reinterpret_cast<const uint16_t*>(u"abc"), 0, &size);
    EXPECT_STREQ(text, "abc");
    EXPECT_EQ(size, 4);
    sysmem_freeptr(text);

    auto* wide = charset_utf8tounicode("a🎵", &size);
    EXPECT_EQ(std::u16string(reinterpret_cast<char16_t*>(wide)), u"a🎵");
    EXPECT_EQ(size, 3);
    sysmem_freeptr(wide);

    EXPECT_EQ(charset_utf8normalize("abc", 3, &size, &text), 0);
    EXPECT_EQ(charset_utf8normalize("\xff", 1, &size, &text), 0);
    EXPECT_EQ(charset_sym_macromantoutf8(gensym("na\x95ve")), gensym("naïve"));
    EXPECT_EQ(charset_sym_macromantoutf8(sym::bang), sym::bang);
}

TEST(Charset, Validity)
{
    struct {
        std::string text;
        int32_t length, is_valid, is_ascii;
    } cases[] = {
        { "abc", 3, 1, 1 },
        { "abc", -1, 1, 1 },
        { "", 0, 1, 1 },
        { "é", 2, 1, 0 },
        { "é", 1, 0, 0 },
        { "a\xe9", -1, 0, 0 },
        { "\xc0\x80", 2, 0, 0 },
        { "\xe0\xa0\x80", 3, 1, 0 },
        { "\xf5\x80\x80\x80", 4, 0, 0 },
        { "\x80", 1, 0, 0 },
        { "ab\0"s, 3, 1, 1 },
        { "a\0b\0"s, 4, 0, 1 },
    };
    for (auto& c : cases) {
        int32_t is_ascii = -1;
        EXPECT_EQ(charset_isvalidutf8(c.text.c_str(), c.length, &is_ascii), c.is_valid) << c.text;
        EXPECT_EQ(is_ascii, c.is_ascii) << c.text;
    }
}

TEST(Charset, WalkingThroughText)
{
    const char* text = "a🎵éb";
    int32_t bytes;
    EXPECT_EQ(charset_utf8_count(text, &bytes), 4);
    EXPECT_EQ(bytes, 8);
    struct {
        int32_t from, characters, distance;
    } steps[] = { { 0, 2, 5 }, { 0, 10, 8 }, { 8, -2, -3 }, { 8, -4, -8 }, { 5, 0, 0 } };
    for (auto [from, characters, distance] : steps) {
        EXPECT_EQ(charset_utf8_offset(text + from, characters, &bytes), text + from + distance);
        EXPECT_EQ(bytes, distance);
    }
    EXPECT_EQ(charset_utf8_count("\xf0\x9f", &bytes), 1);      // cut off: the end of the text holds
    EXPECT_EQ(bytes, 2);
}

TEST(Charset, Guessing)
{
    start_core();
    std::string long_latin(60, 'x');
    long_latin[0] = '\xe9';
    long_latin[52] = 0;
    struct {
        std::string text;
        const char* set;
    } cases[] = {
        { "plain", "utf-8" },
        { "é", "utf-8" },
        { "\xff\xfe\x41\0"s, "utf-16le" },
        { "\xfe\xff\0\x41"s, "utf-16be" },
        { "\x41\0\x42\0"s, "utf-16le" },
        { "\0\x41\0\x42"s, "utf-16be" },
        { "\xe9", "macroman" },
        { "\0\0\x41\x42"s, "macroman" },
        { "caf\x8e", "macroman" },
        { long_latin, "macroman" },
    };
    for (auto& c : cases)
        EXPECT_STREQ(charset_guess(int32_t(c.text.size()), c.text.data())->name, c.set) << c.text;
}
