// Names: one record for each text, and the names that are made or rewritten.
#include <gtest/gtest.h>
#include <kiv/atom.h>

#include <set>
#include <string>
#include <thread>
#include <vector>

#include "core/atoms/symbol.h"
#include "support/support.h"

namespace {

class Symbols : public testing::Test {
protected:
    void SetUp() override { start_core(); }
    void TearDown() override { utils_usecontext(0); }
};

TEST_F(Symbols, AreOneForEachText)
{
    EXPECT_EQ(sym::bang, gensym("bang"));
    EXPECT_EQ(sym::empty, gensym(""));
    EXPECT_NE(gensym("abcdefgh1"), gensym("abcdefgh2"));

    std::string text(400'000, 'x');
    auto* cut = gensym(text.c_str());
    EXPECT_EQ(32767u, std::string(cut->name).size());
    EXPECT_EQ(cut, gensym(text.c_str()));
    EXPECT_EQ(cut, gensym(cut->name));
}

TEST_F(Symbols, AreTheSameOnEveryThread)
{
    constexpr int count = 20'000;      // enough for the table to grow several times
    std::vector<std::vector<t_symbol*>> found(4);
    std::vector<std::thread> threads;
    for (auto& mine : found)
        threads.emplace_back([&mine] {
            for (int i = 0; i < count; ++i)
                mine.push_back(gensym(("name " + std::to_string(i)).c_str()));
        });
    for (auto& thread : threads)
        thread.join();
    for (auto& mine : found)
        EXPECT_EQ(found[0], mine);
    EXPECT_EQ(size_t(count), std::set(found[0].begin(), found[0].end()).size());
}

TEST_F(Symbols, TakeTheContextInPlaceOfThreeDashes)
{
    EXPECT_EQ(gensym("---x")->name, std::string("---x"));
    utils_setcontext(0, 42);
    EXPECT_EQ(0, utils_usecontext(1));
    const std::pair<const char*, const char*> cases[] { { "---foo", "042foo" }, { "---", "042" }, { "--x", "--x" },
        { "----x", "----x" } };
    for (auto [text, expected] : cases)
        EXPECT_STREQ(expected, gensym(text)->name);
    std::string text = "---" + std::string(400'000, 'x');
    EXPECT_EQ("042" + std::string(32764, 'x'), gensym(text.c_str())->name);
    EXPECT_EQ(1, utils_usecontext(0));
}

TEST_F(Symbols, GiveOutReleasedNamesAgainWhenMoreThanTenThousandWait)
{
    auto* first = symbol_unique();
    ASSERT_EQ(10u, std::string(first->name).size());
    release_unique_name(sym::bang);      // none of them
    release_unique_name(first);
    std::set<t_symbol*> others;
    for (int i = 0; i < 10'000; ++i)
        others.insert(symbol_unique());
    EXPECT_EQ(10'000u, others.size());
    EXPECT_FALSE(others.contains(first));
    for (auto* name : others)
        release_unique_name(name);
    for (int earlier = 0; symbol_unique() != first; ++earlier)      // what other tests have released comes before
        ASSERT_LT(earlier, 100'000);
    EXPECT_FALSE(others.contains(symbol_unique()));
}

TEST_F(Symbols, StandForArgumentsBehindADollar)
{
    t_atom atoms[] { { ATOM_SYMBOL, { .s = sym::list } }, { ATOM_LONG, { .l = 7 } }, { ATOM_SYMBOL, { .s = gensym("foo") } } };
    const std::pair<const char*, const char*> cases[] { { "1-vol", "7-vol" }, { "2x", "foox" }, { "2", "foo" },
        { "3x", nullptr } };
    for (auto [text, expected] : cases) {
        auto* expanded = symbol_expanddollar(2, atoms, gensym(text));
        EXPECT_EQ(expected ? gensym(expected) : nullptr, expanded) << text;
    }
    EXPECT_FALSE(symbol_expanddollar(0, atoms, gensym("0x")));
}

TEST_F(Symbols, PostWhateverTheyHold)
{
    post_sym(nullptr, gensym("100%s %n"));
    EXPECT_EQ(std::vector<std::string> { "100%s %n" }, posted());
}

}
