// Linked lists.
#include "core/containers/linklist.h"
#include "core/object/object_range.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "support/probe.h"
#include "support/support.h"

namespace {

// Lists of letters, which are plain data.
char letters[] = "abcdefghijklmnopqrstuvwxyz";
void* letter(char c) { return &letters[c - 'a']; }

t_linklist* list_of(const char* text)
{
    auto* list = linklist_new();
    linklist_flags(list, OBJPTR_DATA);
    for (; *text; ++text)
        linklist_append(list, letter(*text));
    return list;
}

// The list's letters, read forwards and backwards.
std::string text_of(t_linklist* list)
{
    std::string forwards, backwards;
    void* x;
    for (int i = 0; i < linklist_getsize(list); ++i)
        forwards += *static_cast<char*>(linklist_getindex(list, i));
    for (linklist_last(list, &x); x; linklist_prev(list, x, &x))
        backwards.insert(backwards.begin(), *static_cast<char*>(x));
    return forwards == backwards ? forwards : forwards + " but backwards " + backwards;
}

struct Lists : testing::Test {
    void SetUp() override
    {
        start_core();
        Probe::log.clear();
    }
};

TEST_F(Lists, TellThatTheyAreBeingWalkedOnlyThen)
{
    auto* list = list_of("ab");
    for (auto* element : elements<void>(list)) {
        (void)element;
        EXPECT_TRUE(linklist_isiterating(list));
        linklist_flags(list, linklist_getflags(list) | OBJPTR_KEEP);
    }
    EXPECT_EQ(linklist_getflags(list), OBJPTR_DATA | OBJPTR_KEEP);
    object_free(list);
}

TEST_F(Lists, ChangeTheirOrder)
{
    struct Case {
        const char* before;
        void (*change)(t_linklist*);
        const char* after;
    };
    for (auto& c : std::initializer_list<Case> {
             { "abc", [](t_linklist* x) { linklist_rotate(x, 5); }, "bca" },
             { "abc", [](t_linklist* x) { linklist_rotate(x, -1); }, "bca" },
             { "abc", [](t_linklist* x) { linklist_rotate(x, INT32_MIN); }, "cab" },
             { "a", [](t_linklist* x) { linklist_rotate(x, 1); }, "a" },
             { "abc", [](t_linklist* x) { linklist_reverse(x); }, "cba" },
             { "abc", [](t_linklist* x) { linklist_swap(x, 0, 2); }, "cba" },
             { "abc", [](t_linklist* x) { linklist_swap(x, 0, 9); }, "abc" },
             { "abc", [](t_linklist* x) { linklist_movebeforeobjptr(x, letter('c'), letter('a')); }, "cab" },
             { "abc", [](t_linklist* x) { linklist_movebeforeobjptr(x, letter('a'), letter('b')); }, "abc" },
             { "abc", [](t_linklist* x) { linklist_moveafterobjptr(x, letter('a'), letter('c')); }, "bca" },
             { "abc", [](t_linklist* x) { linklist_moveafterobjptr(x, letter('b'), letter('a')); }, "abc" },
             { "abc", [](t_linklist* x) { linklist_moveafterobjptr(x, letter('a'), letter('z')); }, "abc" },
             { "abc", [](t_linklist* x) { linklist_insertbeforeobjptr(x, letter('x'), letter('a')); }, "xabc" },
             { "abc", [](t_linklist* x) { linklist_insertafterobjptr(x, letter('x'), letter('c')); }, "abcx" },
             { "abc", [](t_linklist* x) { linklist_insertafterobjptr(x, letter('x'), letter('z')); }, "abc" },
             { "abc", [](t_linklist* x) { linklist_chuckptr(x, x->head->next); }, "ac" },
             { "abc", [](t_linklist* x) { linklist_substitute(x, letter('b'), letter('x')); }, "axc" },
         }) {
        auto* list = list_of(c.before);
        c.change(list);
        EXPECT_EQ(text_of(list), c.after) << "from " << c.before;
        object_free(list);
    }
}

TEST_F(Lists, InsertAtAnIndex)
{
    struct Case {
        const char* before;
        int32_t index, result;
        const char* after;
    };
    for (auto& c : std::initializer_list<Case> {
             { "abc", -5, 0, "xabc" },
             { "abc", 2, 2, "abxc" },
             { "abc", 3, 2, "abcx" },
             { "abc", 7, 2, "abcx" },
             { "", 7, 0, "x" },
         }) {
        auto* list = list_of(c.before);
        EXPECT_EQ(linklist_insertindex(list, letter('x'), c.index), c.result) << c.index;
        EXPECT_EQ(text_of(list), c.after) << c.index;
        object_free(list);
    }
}

// These comparisons ignore the case of letters.
t_word up_to(void* a, void* b) { return tolower(*static_cast<char*>(a)) <= tolower(*static_cast<char*>(b)); }
t_word before(void* a, void* b) { return tolower(*static_cast<char*>(a)) < tolower(*static_cast<char*>(b)); }

TEST_F(Lists, SortByWhatMayStandFirst)
{
    char text[] = "cabCdBa";
    struct Case {
        t_linklist_compare compare;
        const char* sorted;
    };
    for (auto [compare, sorted] : { Case { up_to, "aabBcCd" }, Case { before, "aaBbCcd" } }) {
        auto *list = linklist_new(), *inserted = linklist_new();
        linklist_flags(list, OBJPTR_DATA);
        linklist_flags(inserted, OBJPTR_DATA);
        for (auto& c : std::span(text, 7)) {
            linklist_append(list, &c);
            linklist_insert_sorted(inserted, &c, before);
        }
        linklist_sort(list, compare);
        EXPECT_EQ(text_of(list), sorted);
        EXPECT_EQ(text_of(inserted), "aabBcCd");
        object_free(list);
        object_free(inserted);
    }
}

// Whatever a list remembers of earlier look-ups must never show.
TEST_F(Lists, AgreeWithAnArray)
{
    std::minstd_rand random;
    auto* list = list_of("");
    std::string expected;
    for (int i = 0; i < 20000; ++i) {
        auto size = static_cast<int32_t>(expected.size());
        auto index = size ? static_cast<int32_t>(random() % size) : 0;
        char c = letters[random() % 26];
        switch (random() % 8) {
        case 0:
            linklist_append(list, letter(c));
            expected += c;
            break;
        case 1:
            linklist_insertindex(list, letter(c), index);
            expected.insert(expected.begin() + index, c);
            break;
        case 2:
            if (size > 0) {
                EXPECT_EQ(linklist_chuckindex(list, index), index);
                expected.erase(expected.begin() + index);
            }
            break;
        case 3:
            if (expected.find(c) != expected.npos)
                expected.erase(expected.find(c), 1);
            linklist_chuckobject(list, letter(c));
            break;
        default:
            EXPECT_EQ(linklist_getindex(list, index), size ? letter(expected[index]) : nullptr);
            EXPECT_EQ(linklist_objptr2index(list, letter(c)), static_cast<int32_t>(expected.find(c)));
        }
        ASSERT_EQ(linklist_getsize(list), static_cast<int32_t>(expected.size()));
    }
    object_free(list);
}

// A list in which much is searched notes where its elements stand. That must never show either.
TEST_F(Lists, FindElementsAmongThousands)
{
    std::minstd_rand random;
    std::vector<char> places(2000);
    auto* list = list_of("");
    std::vector<void*> expected;
    for (auto& place : places) {
        linklist_append(list, &place);
        expected.push_back(&place);
    }
    for (int i = 0; i < 6000; ++i) {
        void* element = &places[random() % places.size()];
        auto found = std::find(expected.begin(), expected.end(), element);
        ASSERT_EQ(linklist_chuckobject(list, element), found == expected.end() ? -1 : 0);
        if (found != expected.end())
            expected.erase(found);
        if (random() % 2) {
            linklist_append(list, element);
            expected.push_back(element);
        }
        if (random() % 200 == 0) {      // twice in the list: the first one is meant
            linklist_insertindex(list, expected.back(), 0);
            expected.insert(expected.begin(), expected.back());
        }
        if (random() % 500 == 0) {
            linklist_swap(list, 0, 1);
            std::swap(expected[0], expected[1]);
        }
    }
    ASSERT_EQ(linklist_getsize(list), int32_t(expected.size()));
    for (size_t i = 0; i < expected.size(); ++i)
        ASSERT_EQ(linklist_getindex(list, int32_t(i)), expected[i]);
    object_free(list);
}

TEST_F(Lists, FreeWhatTheyOwn)
{
    static t_linklist_function not_b = [](void* x, void*) -> t_word { return static_cast<Probe*>(x)->letter != 'b'; };
    struct Case {
        int32_t flags;
        void (*remove)(t_linklist*);
        const char* freed;
    };
    for (auto& c : std::initializer_list<Case> {
             { 0, [](t_linklist* x) { linklist_deleteindex(x, 1); }, "b" },
             { 0, [](t_linklist* x) { linklist_deleteobject(x, linklist_getindex(x, 2)); }, "c" },
             { 0, [](t_linklist* x) { linklist_clear(x); }, "abc" },
             { 0, [](t_linklist* x) { linklist_prune(x, not_b, nullptr, 0); }, "ac" },
             { 0, [](t_linklist* x) { linklist_prune(x, not_b, nullptr, 1); }, "" },
             { 0, [](t_linklist* x) { linklist_chuckindex(x, 1); }, "" },
             { 0,
                 [](t_linklist* x) {
                     linklist_objflags(x, x->head->element, OBJPTR_KEEP);
                     linklist_clear(x);
                 },
                 "bc" },
             { OBJPTR_KEEP, [](t_linklist* x) { linklist_clear(x); }, "" },
             { OBJPTR_DATA, [](t_linklist* x) { linklist_deleteindex(x, 0); }, "" },
         }) {
        Probe* probes[] = { Probe::make('a'), Probe::make('b'), Probe::make('c') };
        auto* list = linklist_new();
        linklist_flags(list, c.flags);
        for (auto* probe : probes)
            linklist_append(list, probe);
        c.remove(list);
        EXPECT_EQ(Probe::take_log(), c.freed);
        linklist_chuck(list);
        EXPECT_EQ(Probe::take_log(), "");
    }
}

TEST_F(Lists, SendMessagesToObjectsOnly)
{
    auto* list = linklist_new();
    linklist_append(list, Probe::make('a'));
    linklist_append(list, nullptr);
    linklist_append(list, Probe::make('b'));
    linklist_methodall(list, gensym("note"), 5);
    linklist_methodindex(list, 2, gensym("note"), -1);
    EXPECT_EQ(Probe::take_log(), "a=5b=5b=-1");
    linklist_flags(list, OBJPTR_MEMORY);
    linklist_methodall(list, gensym("note"), 5);
    EXPECT_EQ(Probe::take_log(), "");
    linklist_flags(list, 0);
    object_free(list);
}

// What a walk over "abcde" sees when the list is changed while it stands on b.
TEST_F(Lists, MayChangeDuringAWalk)
{
    struct Case {
        void (*change)(t_linklist*);
        const char* seen;
    };
    for (auto& c : std::initializer_list<Case> {
             { [](t_linklist* x) { linklist_deleteobject(x, letter('b')); }, "abcde" },
             { [](t_linklist* x) { linklist_deleteobject(x, letter('c')); }, "abde" },
             { [](t_linklist* x) {
                  linklist_deleteindex(x, 2);
                  linklist_deleteindex(x, 2);
              },
                 "abe" },
             { [](t_linklist* x) { linklist_clear(x); }, "ab" },
             { [](t_linklist* x) { linklist_append(x, letter('x')); }, "abcdex" },
             { [](t_linklist* x) { linklist_moveafterobjptr(x, letter('c'), letter('e')); }, "abdec" },
             { [](t_linklist* x) {
                  for (auto* inner : elements<char>(x))
                      linklist_chuckobject(x, inner);
              },
                 "ab" },
             { [](t_linklist* x) { object_free(x); }, "ab" },
         }) {
        auto* list = list_of("abcde");
        std::string seen;
        for (auto* element : elements<char>(list)) {
            seen += *element;
            if (*element == 'b')
                c.change(list);
        }
        EXPECT_EQ(seen, c.seen);
        if (is_object(list)) {
            EXPECT_FALSE(linklist_isiterating(list));
            object_free(list);
        }
    }
}

TEST_F(Lists, StopAWalkOnRequest)
{
    auto* list = list_of("abc");
    int calls = 0;
    auto count_to_two = [](void*, void* calls) -> t_word { return ++*static_cast<int*>(calls) == 2; };
    EXPECT_EQ(linklist_funall_break(list, count_to_two, &calls), 1);
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(linklist_funall(list, count_to_two, &(calls = 0)), 0);
    EXPECT_EQ(calls, 3);
    object_free(list);
}

// An element that goes may have to wait for a thread that wants the list.
TEST_F(Lists, AreUnlockedWhileElementsAreFreed)
{
    auto* list = linklist_new();
    auto ask_from_another_thread = [list] { std::thread([list] { linklist_getindex(list, 0); }).join(); };
    for (char c : { 'a', 'b', 'c' })
        linklist_append(list, Probe::make(c, ask_from_another_thread));
    linklist_deleteindex(list, 0);
    linklist_clear(list);
    EXPECT_EQ(Probe::take_log(), "abc");
    object_free(list);
}

TEST_F(Lists, ServeManyThreads)
{
    auto* list = list_of("");
    std::vector<std::thread> threads;
    for (char c = 'a'; c < 'e'; ++c)
        threads.emplace_back([=] {
            for (int i = 0; i < 500; ++i) {
                linklist_append(list, letter(c));
                int found = 0;
                for (auto* element : elements<char>(list))
                    found += *element == c;
                EXPECT_EQ(found, 1);
                linklist_getindex(list, i % 4);
                EXPECT_EQ(linklist_chuckobject(list, letter(c)), 0);
            }
        });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(linklist_getsize(list), 0);
    object_free(list);
}

}
