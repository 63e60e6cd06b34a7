// Regular expressions as objects.
#include <gtest/gtest.h>
#include <kiv/atomarray.h>
#include <kiv/object.h>
#include <kiv/string.h>

#include <string>

#include "core/atoms/atomarray.h"
#include "core/atoms/known_symbols.h"
#include "core/text/atom_text.h"
#include "support/support.h"

namespace {

struct Answer {
    int result;
    std::string matches, text;
};

// The matches of a pattern as text, with the groups of each in brackets.
Answer execute(const char* pattern, const char* substitution, const std::string& subject)
{
    auto* x = object_new(sym::nobox, gensym("kivpcre"), pattern, substitution);
    t_atomarray* found;
    t_string* replaced;
    Answer answer { int(object_method(x, sym::execute, subject.c_str(), &found, &replaced)), {}, {} };
    if (found) {
        for (auto& a : found->atoms) {
            if (!answer.matches.empty())
                answer.matches += ' ';
            if (a.type == ATOM_OBJECT)
                answer.matches += '[' + message_text(reinterpret_cast<t_atomarray*>(a.o)->atoms) + ']';
            else
                answer.matches += message_text({ &a, 1 });
        }
        object_free(found);
    }
    if (replaced) {
        answer.text = string_getptr(replaced);
        object_free(replaced);
    }
    object_free(x);
    return answer;
}

class RegularExpressions : public testing::Test {
protected:
    RegularExpressions()
    {
        start_core();
        posted();
    }
};

TEST_F(RegularExpressions, FindAndReplace)
{
    struct Case {
        const char *pattern, *substitution, *subject, *matches, *text;
    };
    for (auto& each : { Case { "a(b)", nullptr, "abxab", "ab [b] ab [b]", "" },
             { "[^ ]+", nullptr, "42 4.5 4a", "42 4.5 4a", "" }, { "(\\d+)", "[%1]", "a12b3", "12 [12] 3 [3]", "a[12]b[3]" },
             { "(\\d+)", "<%1>", "007 1.50", "7 [7] 1 [1] 50 [50]", "<007> <1>.<50>" },
             { "x*", "-", "abc", "\"\" \"\" \"\"", "-a-b-c" }, { "x*", "-", "axc", "\"\" x \"\"", "-a--c" },
             { "x*", "-", "\xc3\xa4\xe2\x82\xac", "\"\" \"\"", "-\xc3\xa4-\xe2\x82\xac" },
             { "(a)|(b)", "%2", "ab", "a [a \"\"] b [\"\" b]", "b" }, { "b", "%%1%0%", "abc", "b", "a%%1%c" } }) {
        auto answer = execute(each.pattern, each.substitution, each.subject);
        EXPECT_EQ(0, answer.result) << each.pattern;
        EXPECT_EQ(each.matches, answer.matches) << each.pattern;
        EXPECT_EQ(each.text, answer.text) << each.pattern;
    }
    EXPECT_EQ(std::vector<std::string>(), posted());
}

// A long text is searched place by place.
TEST_F(RegularExpressions, FindTheSameInALongText)
{
    const std::string text = "ab Foo \xc3\xa4"
                             "b\r\nbar foo",
                      rest(2000, '-');
    for (auto* pattern :
        { "foo", "(?i)foo", "[a-z]+", "\\bb", "^b", "(?m)^b", "b.", "(?<=o) ", "\xc3\xa4|o+", "(?m)b$", ".*r", "x|(?=F)" })
        EXPECT_EQ(execute(pattern, nullptr, text + "\r\n").matches, execute(pattern, nullptr, text + "\r\n" + rest).matches)
            << pattern;
    EXPECT_EQ("5", execute("\\d*$", nullptr, rest + '5').matches);
}

TEST_F(RegularExpressions, FailWithoutHarm)
{
    EXPECT_EQ(-1, execute("a", nullptr, "b").result);
    EXPECT_EQ(-1, execute(nullptr, nullptr, "b").result);
    EXPECT_EQ(-1, execute("(a)", "%2", "a").result);
    EXPECT_EQ(-1, execute("(a", nullptr, "a").result);
    EXPECT_EQ((std::vector<std::string> { "only 1 backreferences in result", "PCRE compile error missing )" }), posted());
    EXPECT_GT(-1, execute("a", nullptr, "\xff").result);
    EXPECT_GT(-1, execute("(a+)+$", nullptr, std::string(100, 'a') + 'b').result);      // would take longer than the universe has
    EXPECT_GT(-1, execute("(a|b)*c", nullptr, std::string(1000000, 'a')).result);       // would need more stack than there is

    auto* x = object_new(sym::nobox, gensym("kivpcre"), "a", nullptr);
    object_method(x, sym::set, "(");
    t_atomarray* found;
    EXPECT_EQ(0, object_method(x, sym::execute, "a", &found, nullptr));      // still the pattern before
    object_free(found);
    object_free(x);
}

}
