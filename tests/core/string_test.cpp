// Strings as objects.
#include "core/atoms/string.h"

#include <gtest/gtest.h>

#include "core/containers/quickmap.h"
#include "support/support.h"

namespace {

struct Strings : testing::Test {
    void SetUp() override { start_core(); }
};

TEST_F(Strings, GrowAndShrink)
{
    struct Case {
        const char* text;
        void (*change)(t_string*);
        std::string after;
        size_t block;
    };
    static std::string long_text(600, 'x');
    for (auto& c : std::initializer_list<Case> {
             { "abc", [](t_string*) {}, "abc", 4 },
             { "abc", [](t_string* x) { string_append(x, long_text.c_str()); }, "abc" + long_text, 4 + 600 + 512 },
             { "abc", [](t_string* x) { string_append(x, string_getptr(x)); }, "abcabc", 4 + 3 + 512 },
             { nullptr, [](t_string* x) { string_append(x, "abc"); }, "abc", 3 + 512 },
             { "abc",
                 [](t_string* x) {
                     string_reserve(x, 100);
                     string_reserve(x, 10);
                 },
                 "abc", 100 },
             { "abc", [](t_string* x) { string_chop(x, 1); }, "ab", 4 },
             { "abc", [](t_string* x) { string_chop(x, 5); }, "", 4 },
             { "abc", [](t_string* x) { string_chop(x, -1); }, "abc", 4 },
             { nullptr,
                 [](t_string* x) {
                     string_chop(x, 1);
                     string_reserve(x, 9);
                 },
                 "", 9 },
         }) {
        auto* x = string_new(c.text);
        c.change(x);
        ASSERT_TRUE(string_getptr(x));
        EXPECT_EQ(string_getptr(x), c.after);
        EXPECT_EQ(sysmem_ptrsize(string_getptr(x)), c.block);
        object_free(x);
    }
}

TEST_F(Strings, AreAtomsToo)
{
    auto* x = string_new("1 2 word");
    int32_t count = 0;
    t_atom* atoms = nullptr;
    object_method(x, sym::getvalueof, &count, &atoms);
    ASSERT_EQ(count, 3);
    EXPECT_EQ(atoms[1].l, 2);
    EXPECT_EQ(atoms[2].s, gensym("word"));
    atom_setfloat(&atoms[1], 2.5);
    object_method(x, sym::setvalueof, 2, atoms);
    string_append(x, "!");
    EXPECT_STREQ(string_getptr(x), "1 2.5!");
    sysmem_freeptr(atoms);
    object_free(x);
}

TEST_F(Strings, HandOutCopies)
{
    auto* x = string_new("abc");
    char own[] = "------";
    for (auto [capacity, copy] : { std::pair(2, "a"), std::pair(6, "abc"), std::pair(0, "abc") }) {
        char* text = own;
        object_method(x, gensym("getvaluetext"), &capacity, &text);
        EXPECT_STREQ(text, copy);
        if (text != own) {
            EXPECT_EQ(capacity, 4);
            sysmem_freeptr(text);
        }
    }
    auto* clone = static_cast<t_string*>(object_clone(x));
    string_append(x, "d");
    EXPECT_STREQ(string_getptr(clone), "abc");
    object_free(clone);
    object_free(x);
}

TEST_F(Strings, TakeBlocksAndBlobs)
{
    auto *x = string_new("abc"), *y = string_new("other");
    t_handle blob = nullptr;
    EXPECT_EQ(object_method(x, gensym("serializeblob"), &blob), 0);
    ASSERT_EQ(sysmem_handlesize(blob), 4u);
    EXPECT_EQ(object_method(y, gensym("deserializeblob"), 4, blob->data), 0);
    EXPECT_STREQ(string_getptr(y), "abc");
    EXPECT_EQ(object_method(y, gensym("deserializeblob"), 3, blob->data), 0);
    EXPECT_STREQ(string_getptr(y), "ab");
    EXPECT_EQ(int32_t(object_method(y, gensym("deserializeblob"), -1, blob->data)), -1);
    EXPECT_FALSE(string_getptr(y));
    sysmem_freehandle(blob);

    auto* block = static_cast<char*>(sysmem_newptr(8));
    std::strcpy(block, "block");
    object_method(x, sym::setptr, block);
    object_method(x, sym::setptr, block);
    string_append(x, "s");
    EXPECT_EQ(string_getptr(x), block);
    EXPECT_STREQ(block, "blocks");
    object_free(x);
    object_free(y);
}

TEST_F(Strings, StandInTwoWayMaps)
{
    posted();
    auto* map = quickmap_new();
    auto *a = string_new("a"), *b = string_new("b"), *c = string_new("c");
    void* found;
    quickmap_add(map, a, b);
    EXPECT_EQ(quickmap_lookup_key1(map, a, &found), 0);
    EXPECT_EQ(found, b);
    EXPECT_EQ(quickmap_lookup_key2(map, b, &found), 0);
    EXPECT_EQ(found, a);
    EXPECT_EQ(quickmap_lookup_key1(map, b, &found), -1);
    EXPECT_EQ(found, nullptr);

    quickmap_add(map, a, c);
    quickmap_lookup_key1(map, a, &found);
    EXPECT_EQ(found, c);
    EXPECT_EQ(quickmap_lookup_key2(map, b, &found), 0);

    EXPECT_EQ(quickmap_drop(map, a, c), 0);
    EXPECT_EQ(quickmap_lookup_key1(map, a, &found), -1);
    EXPECT_EQ(quickmap_lookup_key2(map, c, &found), -1);
    quickmap_add(map, a, c);
    object_free(map);
    for (auto* x : { a, b, c })
        EXPECT_EQ(object_free(x), 0);
    EXPECT_TRUE(posted().empty());
}

}
