// Hash tables.
#include "core/containers/hashtab.h"

#include <kiv/memory.h>

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <thread>

#include "core/base/collector.h"
#include "core/containers/key_number.h"
#include "core/object/object_range.h"
#include "support/probe.h"
#include "support/support.h"

namespace {

void* key(int32_t number) { return reinterpret_cast<void*>(t_word(number)); }

struct Tables : testing::Test {
    void SetUp() override
    {
        start_core();
        Probe::log.clear();
    }
};

TEST_F(Tables, AgreeWithAMap)
{
    for (int32_t slots : { 0, 1, 10 }) {
        std::minstd_rand random;
        auto* table = hashtab_new(slots);
        std::map<int32_t, int32_t> expected;
        for (int i = 0; i < 50000; ++i) {
            auto number = static_cast<int32_t>(random() % 1000) * 16 - 3000, value = static_cast<int32_t>(random());
            int32_t found;
            switch (random() % 4) {
            case 0:
            case 1:
                hashtab_storelong(table, key(number), value);
                expected[number] = value;
                break;
            case 2: ASSERT_EQ(hashtab_delete(table, key(number)), expected.erase(number) ? 0 : -1); break;
            default:
                ASSERT_EQ(hashtab_lookuplong(table, key(number), &found), expected.count(number) ? 0 : -1);
                ASSERT_EQ(found, expected.count(number) ? expected[number] : 0);
            }
            ASSERT_EQ(hashtab_getsize(table), static_cast<int32_t>(expected.size()));
        }
        object_free(table);
    }
}

// The order is that of the declared slots; keys that share one follow each other as they were stored.
TEST_F(Tables, AreWalkedInTheOrderOfTheirSlots)
{
    struct Case {
        int32_t slots;
        std::vector<int32_t> order;
    };
    for (auto& [slots, order] : std::initializer_list<Case> {
             { 10, { 22, 11, 0, 12, 1, 2, -1, 10 } },
             { 1, { 2, 12, 1, -1, 22, 11, 0, 10 } },
             { -5, { 0, 1, 2, 10, 11, 12, 22, -1 } },
         }) {
        auto* table = hashtab_new(slots);
        for (int32_t number : { 2, 12, 1, 0, -1, 22, 11, 10, 0 })
            hashtab_storelong(table, key(number), 1);
        hashtab_delete(table, key(0));
        hashtab_delete(table, key(10));
        hashtab_storelong(table, key(0), 1);
        hashtab_storelong(table, key(10), 1);
        std::vector<int32_t> seen;
        for (auto* entry : entries(table))
            seen.push_back(static_cast<int32_t>(reinterpret_cast<t_word>(entry->key)));
        EXPECT_EQ(seen, order) << slots;
        object_free(table);
    }
}

TEST_F(Tables, FreeWhatTheyOwn)
{
    constexpr int32_t keep = OBJPTR_KEEP, data = OBJPTR_DATA;
    struct Case {
        int32_t table_flags, flags;
        void (*act)(t_hashtab*, void* value);
        const char* freed;
    };
    auto remove = [](t_hashtab* x, void*) { hashtab_delete(x, key(1)); };
    auto chuck = [](t_hashtab* x, void*) { hashtab_chuckkey(x, key(1)); };
    auto clear = [](t_hashtab* x, void*) { hashtab_clear(x); };
    auto replace = [](t_hashtab* x, void*) { hashtab_storesym(x, key(1), sym::bang); };
    auto replace_safely = [](t_hashtab* x, void*) { hashtab_store_safe(x, key(1), nullptr); };
    auto store_again = [](t_hashtab* x, void* value) { hashtab_storeflags(x, key(1), value, OBJPTR_KEEP); };
    auto disown = [](t_hashtab* x, void*) {
        hashtab_keyflags(x, key(1), OBJPTR_KEEP);
        hashtab_delete(x, key(1));
    };
    int number = 0;
    for (auto& c : std::initializer_list<Case> {
             { 0, 0, remove, "a" },
             { 0, keep, remove, "" },
             { data, 0, remove, "" },
             { 0, 0, disown, "" },
             { 0, 0, chuck, "" },
             { 0, 0, clear, "a" },
             { 0, data, clear, "" },
             { keep, OBJPTR_MEMORY, clear, "" },
             { 0, 0, replace, "a" },
             { 0, keep, replace, "" },
             { 0, 0, replace_safely, "" },
             { 0, 0, store_again, "" },
         }) {
        auto* table = hashtab_new(0);
        auto* value = Probe::make('a');
        hashtab_flags(table, c.table_flags);
        hashtab_storeflags(table, key(1), value, c.flags);
        c.act(table, value);
        EXPECT_EQ(Probe::take_log(), c.freed) << "case " << number;
        ++number;
        hashtab_chuck(table);
        EXPECT_EQ(Probe::take_log(), "");
        if (is_object(value))
            object_free(value);
        Probe::log.clear();
    }
}

// Symbols, numbers and stale pointers are no objects, whatever the flags say.
TEST_F(Tables, LeaveOtherValuesAlone)
{
    auto* table = hashtab_new(0);
    auto* gone = Probe::make('a');
    object_free(gone);
    hashtab_store(table, key(1), sym::bang);
    hashtab_store(table, key(2), key(-3));
    hashtab_store(table, key(3), gone);
    hashtab_storeflags(table, key(4), sysmem_newptr(100), OBJPTR_MEMORY);
    hashtab_methodall(table, gensym("note"), 1);
    hashtab_objfunall(
        table,
        [](void*, void*) -> t_word {
            ADD_FAILURE();
            return 0;
        },
        nullptr);
    object_free(table);
    EXPECT_EQ(Probe::take_log(), "a");
}

TEST_F(Tables, SendMessagesToTheirObjects)
{
    auto* table = hashtab_new(0);
    hashtab_store(table, key(1), Probe::make('a'));
    hashtab_storeflags(table, key(2), Probe::make('b'), OBJPTR_KEEP);
    hashtab_storeflags(table, key(3), Probe::make('c'), OBJPTR_DATA);
    hashtab_methodall(table, gensym("note"), 7);
    EXPECT_EQ(Probe::take_log(), "a=7b=7");

    t_hashtab_entry* entry;
    ASSERT_EQ(hashtab_lookupentry(table, key(2), &entry), 0);
    object_method(entry, gensym("forward"), gensym("note"), 8);
    EXPECT_EQ(Probe::take_log(), "b=8");

    t_object* found;
    auto has_letter = [](void* value, void* letter) -> t_word {
        return static_cast<Probe*>(value)->letter == *static_cast<char*>(letter);
    };
    char wanted[] = "cx";
    EXPECT_EQ(hashtab_findfirst(table, &found, has_letter, &wanted[0]), 0);
    EXPECT_EQ(static_cast<Probe*>(found)->letter, 'c');
    EXPECT_EQ(hashtab_findfirst(table, &found, has_letter, &wanted[1]), -1);
    object_free(table);
}

TEST_F(Tables, ListTheirKeys)
{
    struct Case {
        int32_t stored, capacity, count;
    };
    for (auto [stored, capacity, count] : { Case { 5, 0, 5 }, Case { 5, 2, 2 }, Case { 5, 9, 5 }, Case { 0, 9, 0 } }) {
        auto* table = hashtab_new(0);
        for (int i = 0; i < stored; ++i)
            hashtab_storelong(table, key(i), i);
        t_symbol* own[9];
        t_symbol** keys = capacity ? own : nullptr;
        EXPECT_EQ(hashtab_getkeys(table, &capacity, &keys), 0);
        EXPECT_EQ(capacity, count);
        EXPECT_EQ(keys != nullptr, stored > 0);
        for (int i = 0; i < count; ++i)
            EXPECT_EQ(keys[i], key(i));
        if (keys != own)
            sysmem_freeptr(keys);
        object_free(table);
    }
}

TEST_F(Tables, VisitTheirEntriesInAnyOrder)
{
    auto* table = hashtab_new(0);
    for (int i = 0; i < 9; ++i)
        hashtab_storelong(table, key(i), i * 5 % 9);
    std::string values;
    hashtab_funall_sorted(
        table,
        [](t_hashtab_entry* entry, void* text) -> t_word {
            static_cast<std::string*>(text)->append(std::to_string(reinterpret_cast<t_word>(entry->value)));
            return 0;
        },
        &values, [](t_hashtab_entry* a, t_hashtab_entry* b) -> t_word { return a->value <= b->value; });
    EXPECT_EQ(values, "012345678");
    object_free(table);
}

// What a walk over the keys 1 to 5 sees when the table is changed while it stands on 2.
TEST_F(Tables, MayChangeDuringAWalk)
{
    struct Case {
        void (*change)(t_hashtab*);
        const char* seen;
    };
    for (auto& c : std::initializer_list<Case> {
             { [](t_hashtab* x) { hashtab_delete(x, key(2)); }, "12345" },
             { [](t_hashtab* x) { hashtab_delete(x, key(3)); }, "1245" },
             { [](t_hashtab* x) {
                  for (int i : { 1, 3, 4 })
                      hashtab_delete(x, key(i));
              },
                 "125" },
             { [](t_hashtab* x) {
                  for (int i = 6; i < 100; ++i)
                      hashtab_storelong(x, key(i), i);
              },
                 "12345" },
             { [](t_hashtab* x) { hashtab_clear(x); }, "12" },
             { [](t_hashtab* x) { object_free(x); }, "12" },
         }) {
        auto* table = hashtab_new(0);
        for (int i = 1; i <= 5; ++i)
            hashtab_storelong(table, key(i), i);
        std::string seen;
        for (auto* entry : entries(table)) {
            if (entry->key == key(2))
                c.change(table);
            seen += std::to_string(reinterpret_cast<t_word>(entry->key));
        }
        EXPECT_EQ(seen, c.seen);
        if (is_object(table))
            object_free(table);
    }
}

// The walk runs on a thread that has never sent a message.
TEST_F(Tables, KeepRemovedEntriesForTheWalksOfAnyThread)
{
    auto* table = hashtab_new(0);
    for (int i = 1; i <= 5; ++i)
        hashtab_storelong(table, key(i), i);
    std::thread([table] {
        for (auto* entry : entries(table)) {
            hashtab_clear(table);
            for (int i = 0; i < 3; ++i)
                object_collect();
            EXPECT_TRUE(is_object(entry));
        }
    }).join();
    object_free(table);
}

// A listener or a value may own the table that it listens to or removed from.
TEST_F(Tables, MayGoWithWhatIsRemoved)
{
    static t_hashtab* table;
    table = hashtab_new(0);
    hashtab_store(table, key(1), Probe::make('a', [] { object_free(table); }));
    hashtab_store(table, key(2), Probe::make('b'));
    hashtab_clear(table);
    EXPECT_EQ(Probe::take_log(), "ab");
    EXPECT_FALSE(is_object(table));
}

TEST_F(Tables, CanBeAddedToWhileOthersLookUp)
{
    auto* table = hashtab_new(0);
    hashtab_storelong(table, key(-1), 1);
    hashtab_readonly(table, 1);
    std::atomic<bool> is_done = false;
    std::thread reader([&] {
        for (int32_t found; !is_done;)
            ASSERT_EQ(hashtab_lookuplong(table, key(-1), &found), 0);
    });
    for (int i = 0; i < 1000; ++i)
        hashtab_storelong(table, key(i), i);
    is_done = true;
    reader.join();
    object_free(table);
}

TEST_F(Tables, AreUnlockedWhileValuesAreFreed)
{
    auto* table = hashtab_new(0);
    auto ask_from_another_thread = [table] { std::thread([table] { hashtab_getkeyflags(table, key(1)); }).join(); };
    for (int i = 0; i < 4; ++i)
        hashtab_store(table, key(i), Probe::make(char('a' + i), ask_from_another_thread));
    hashtab_delete(table, key(0));
    hashtab_storelong(table, key(1), 0);
    object_free(table);
    EXPECT_EQ(Probe::take_log(), "abcd");
}

struct Listener : kiv::Object {
    t_word notify(t_symbol*, t_symbol* message, void* sender, void* data)
    {
        heard += message->name;
        if (data) {
            t_object* value;
            heard += hashtab_lookup(static_cast<t_hashtab*>(sender), data, &value) == 0 ? "+ " : "- ";
        } else {
            heard += ' ';
        }
        return 0;
    }
    std::string heard;
};

// Listeners hear of a removal while the key is still there.
TEST_F(Tables, TellOfTheirChanges)
{
    kiv::Class<Listener>("table_listener", sym::nobox).raw<&Listener::notify>("notify");
    for (int32_t flags : { 0, int32_t(OBJPTR_SILENT) }) {
        auto* listener = kiv::make<Listener>();
        auto* table = hashtab_new(0);
        object_attach_byptr_register(listener, table, sym::nobox);
        hashtab_flags(table, flags);
        hashtab_storelong(table, key(1), 1);
        hashtab_storeflags(table, key(2), nullptr, OBJPTR_SILENT);
        hashtab_delete(table, key(3));
        hashtab_delete(table, key(2));
        hashtab_chuckkey(table, key(1));
        hashtab_clear(table);
        EXPECT_EQ(listener->heard, flags ? "" : "hashtab_entry_new+ hashtab_entry_free+ hashtab_free ");
        object_free(listener);
        object_free(table);
    }
}

TEST_F(Tables, PrintTheirSlots)
{
    auto* table = hashtab_new(3);
    for (int i : { 0, 3, 2 })
        hashtab_storelong(table, key(i), i);
    posted();
    hashtab_print(table);
    EXPECT_EQ(posted(),
        (std::vector<std::string> { "slot[0] contains 2 entries", "slot[2] contains 1 entries", "total size is 3 entries",
            "using 2 out of 3 slots", "average entries per non-empty slot is 1.500000", "maximum entries in a slot is 2" }));
    object_free(table);
}

TEST_F(Tables, ServeManyThreads)
{
    auto* table = hashtab_new(0);
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([=] {
            for (int i = 0; i < 1000; ++i) {
                int32_t number = i % 50 * 4 + t, found = 0;
                hashtab_storelong(table, key(number), i);
                hashtab_lookuplong(table, key(number), &found);
                EXPECT_EQ(found, i);
                if (i % 20 == 0) {
                    t_word sum = 0;
                    for (auto* entry : entries(table))
                        sum += reinterpret_cast<t_word>(entry->key);
                    EXPECT_GE(sum, number);
                }
                if (i % 3 == 0)
                    hashtab_delete(table, key(number));
            }
        });
    for (auto& thread : threads)
        thread.join();
    object_free(table);
}

}
