// Reading and writing JSON.
#include "files/markup/json.h"

#include <gtest/gtest.h>
#include <kiv/memory.h>

#include <cmath>

#include "core/atoms/atomarray.h"
#include "core/atoms/string.h"
#include "core/containers/dictionary.h"
#include "support/support.h"

namespace {

class Json : public testing::Test {
protected:
    Json()
    {
        start_core();
        reader = jsonreader_new();
        posted();
    }
    ~Json() { object_free(reader); }

    // Reads JSON text and writes it again on one line.
    std::string again(const std::string& text)
    {
        t_atom value {};
        if (jsonreader_parse(reader, text.data(), int32_t(text.size()), &value) != 0)
            return reader->error;
        if (value.type != ATOM_OBJECT)
            return value.type == ATOM_LONG ? std::to_string(value.l) : "float " + std::to_string(value.f);
        auto* writer = jsonwriter_new();
        if (atomisdictionary(&value))
            jsonwriter_writedictionary(writer, static_cast<t_dictionary*>(value.o));
        else if (atomisatomarray(&value))
            jsonwriter_writeatomarray(writer, static_cast<t_atomarray*>(value.o));
        else
            writer->text = static_cast<t_string*>(value.o)->c_str();
        std::string written = writer->text;
        object_free(writer);
        object_free(value.o);
        std::erase_if(written, [](char c) { return c == '\r' || c == '\n' || c == '\t'; });
        return written;
    }

    t_jsonreader* reader;
};

TEST_F(Json, ReadsAndWritesEveryKindOfValue)
{
    struct {
        const char* text;
        const char* again;
    } cases[] = {
        { R"({"b":1,"a":[1,2.5,"x"],"c":{"d":{}}})", R"({"b" : 1,"a" : [ 1, 2.5, "x" ],"c" : {"d" : {}}})" },
        { " [ ] ", "[  ]" },
        { "[true,false,null]", "[ 1, 0, 0 ]" },
        { "[2., .5, -.5, 1e3, 1E-2, -0, -7]", "[ 2.0, 0.5, -0.5, 1000.0, 0.01, 0, -7 ]" },
        { "[2147483647, -2147483648, 2147483648, 12345678901234567890]",
            "[ 2147483647, -2147483648, 2147483648.0, 1.2345679e+19 ]" },
        { "[1e99, -1e999, 1e-99]", "[ 1e999, -1e999, 0.0 ]" },
        { "[0.1, 16777217.0, 3.4028235e38, 1.17549435e-38]", "[ 0.1, 16777216.0, 3.4028235e+38, 1.1754944e-38 ]" },
        { R"({"a":1,"b":2,"a":{"c":3}})", R"({"a" : {"c" : 3},"b" : 2})" },
        { R"(["\"\\\/\b\f\n\r\t\u0001", "\u00e9\u20AC\ud83d\ude00"])", R"([ "\"\\/\b\f\n\r\t\u0001", "é€😀" ])" },
        { R"(["\u0000\ud83d.\ude00\ud83d\u0041"])", R"([ "��.��A" ])" },
        { "\xef\xbb\xbf{}", "{}" },
        { "\"a\tb\"", "ab" },
        { "-12", "-12" },
        { "1.5", "float 1.500000" },
    };
    for (auto& c : cases)
        EXPECT_EQ(again(c.text), c.again) << c.text;
    EXPECT_TRUE(posted().empty());
}

TEST_F(Json, SaysWhereATextIsWrong)
{
    struct {
        const char* text;
        const char* error;
    } cases[] = {
        { "{\n  \"a\" 1 }", "a colon is missing: line=2, char=7, text='...1 }'" },
        { "{ \"a\" : }", "a value is missing: line=1, char=9, text='...}'" },
        { "{ a : 1 }", "a key is missing: line=1, char=3, text='...a : 1 }'" },
        { "{ \"a\" : 1, }", "a key is missing: line=1, char=12, text='...}'" },
        { "{ \"a\" : 1 \"b\" : 2 }", "a comma or a brace is missing: line=1, char=11, text='...\"b\" : 2 }'" },
        { "[ 1, 2", "a comma or a bracket is missing: line=1, char=7, text='...'" },
        { "[ 1.2.3 ]", "a comma or a bracket is missing: line=1, char=6, text='....3 ]'" },
        { "[ - ]", "a value is missing: line=1, char=3, text='...- ]'" },
        { "[ -inf ]", "a value is missing: line=1, char=3, text='...-inf ]'" },
        { "[ nan ]", "unknown word: line=1, char=3, text='...nan ]'" },
        { "[ \"abc", "a string does not end: line=1, char=7, text='...'" },
        { "[ \"a\\qb\" ]", "unknown escape: line=1, char=5, text='...\\qb\" ]'" },
        { "[ \"\\u12\" ]", "unknown escape: line=1, char=4, text='...\\u12\" ]'" },
        { "[ \"\\u-123\" ]", "unknown escape: line=1, char=4, text='...\\u-123\" ]'" },
    };
    for (auto& c : cases)
        EXPECT_EQ(again(c.text), c.error) << c.text;
    EXPECT_TRUE(posted().empty());

    char text[2048];
    jsonreader_errorstring(reader, "", text);
    EXPECT_EQ(text, reader->error);
}

TEST_F(Json, WantsOneValue)
{
    EXPECT_EQ(again(" "), "no value: line=1, char=2, text='...'");
    EXPECT_EQ(again("{} {}"), "more than one value: line=1, char=4, text='...{}'");
    EXPECT_EQ(again(std::string("{}\0", 3)), "more than one value: line=1, char=3, text='..." + std::string(1, 0) + "'");
    EXPECT_EQ(posted(), std::vector<std::string>(3, "jsonreader_parse: done but e->s_argc != 1"));

    t_atom value;
    EXPECT_NE(jsonreader_parse(reader, "{} {}", 5, &value), 0);
    EXPECT_NE(value.type, ATOM_OBJECT) << "it has been freed";
    posted();
}

// The deepest nesting allowed can be read and written; one level more can be neither.
TEST_F(Json, LimitsNesting)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer can't follow a thread that holds as many locks";
#endif
    for (std::string open : { "[", "{\"a\":" }) {
        for (int depth : { deepest_nesting, deepest_nesting + 1, 1000000 }) {
            std::string text;
            for (int i = 0; i < depth; ++i)
                text += open;
            text += "1" + std::string(depth, open == "[" ? ']' : '}');
            EXPECT_EQ(again(text).starts_with("nested too deep"), depth > deepest_nesting) << depth << open;
        }
    }
}

TEST_F(Json, ReadsNoFurtherThanTheGivenLength)
{
    t_atom value {};
    EXPECT_EQ(jsonreader_parse(reader, "123456", 3, &value), 0);
    EXPECT_EQ(value.l, 123);
    EXPECT_EQ(jsonreader_parse(reader, "{}", -1, &value), -1);

    auto* d = dictionary_new();
    EXPECT_EQ(dictionary_deserializeblob(d, 9, "{\"a\" : 1}xxx"), 0);
    EXPECT_EQ(dictionary_getentrycount(d), 1);
    EXPECT_EQ(dictionary_deserializeblob(d, 0, "{\"a\" : 1, \"b\" : 2}"), 0);
    EXPECT_EQ(dictionary_getentrycount(d), 2);
    EXPECT_EQ(dictionary_deserializeblob(d, 0, "[ 1 ]"), 0);
    EXPECT_EQ(dictionary_deserializeblob(d, 0, "{"), -1);
    EXPECT_EQ(dictionary_getentrycount(d), 2);
    object_free(d);
}

TEST_F(Json, WritesOneEntryALine)
{
    auto* d = dictionary_new();
    auto* inner = dictionary_new();
    dictionary_appendlong(inner, gensym("x"), 1);
    dictionary_appendsym(inner, gensym("y"), gensym("2"));
    t_atom atoms[2] {};
    atom_setobj(&atoms[0], inner);
    atoms[1].type = ATOM_SEMICOLON;
    dictionary_appendatoms(d, gensym("l"), 2, atoms);
    dictionary_appendobject_flags(d, sym::hash_P, reader, OBJPTR_KEEP);      // nothing that a file could hold
    dictionary_appendfloat(d, gensym("nan"), NAN);

    t_handle text = nullptr;
    ASSERT_EQ(dictionary_serializeblob(d, &text), 0);
    EXPECT_STREQ(text->data,
        "{\r\n\t\"l\" : [ {\r\n\t\t\t\"x\" : 1,\r\n\t\t\t\"y\" : \"2\"\r\n\t\t}, \";\" ],\r\n\t\"nan\" : null\r\n}\r\n");
    EXPECT_EQ(sysmem_handlesize(text), strlen(text->data) + 1);
    sysmem_freehandle(text);
    object_free(d);
}

TEST_F(Json, FindsTheEndOfAnObject)
{
    EXPECT_STREQ(json_matchbrace(R"({ "a}\"" : { } } rest)"), " rest");
    EXPECT_EQ(json_matchbrace("{ \"a }"), nullptr);
}

}
