// Messages that are declared with what they carry (kiv/message.h).
#include <gtest/gtest.h>
#include <kiv/box.h>

#include "support/support.h"

namespace {

struct Row {
    int32_t number;
};

namespace to_table {
constexpr kiv::Message<int32_t(void* row, double scale, t_pt place)> count { sym::count };
constexpr kiv::Message<bool(const char* text)> select { sym::select };
constexpr kiv::Message<t_object*()> next { sym::next };
constexpr kiv::Message<void(void* row, int32_t value)> cell_set;
}

class Table : public kiv::Object {
public:
    static Table* create() { return kiv::make<Table>(); }
    int32_t count(Row* row, double scale, t_pt place) { return int32_t(row->number * scale + place.x - place.y); }
    bool select(const char* text) { return *text == 'a'; }
    Table* next() { return this; }
    void set(Row* row, int32_t value) { row->number = value; }
    int32_t mistaken(int32_t row, double scale, t_pt place) { return row + int32_t(scale + place.x); }
};

class DeclaredMessages : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Table>("test.table", sym::nobox)
            .on<&Table::count>(to_table::count)
            .on<&Table::select>(to_table::select)
            .on<&Table::next>(to_table::next)
            .on<&Table::set>(to_table::cell_set, "setfirst");
        kiv::Class<ByName>("test.byname", sym::nobox).raw<&ByName::count>("count").raw<method_false>("select");
    }

    struct ByName : kiv::Object {
        static ByName* create() { return kiv::make<ByName>(); }
        t_word count(t_word row, double scale, t_pt) { return t_word(scale) + (row != 0); }
    };
};

template<auto Method> constexpr bool can_count = decltype(to_table::count)::fits<Table, Method>;
static_assert(can_count<&Table::count> && can_count<method_true>);
static_assert(!can_count<&Table::mistaken> && !can_count<&Table::select> && !can_count<&Table::next>);

TEST_F(DeclaredMessages, CarryWhatTheyDeclareAndBringTheAnswerBack)
{
    auto* table = Table::create();
    Row row { 4 };
    EXPECT_EQ(to_table::count(table, &row, 2, { 10, 3 }), 15);      // 2 becomes a double
    EXPECT_TRUE(to_table::select(table, "a"));
    EXPECT_FALSE(to_table::select(table, "b"));
    EXPECT_EQ(to_table::next(table), table);
    auto* own_name = gensym("setfirst");
    to_table::cell_set.named(own_name)(table, &row, 7);
    EXPECT_EQ(row.number, 7);
    object_free(table);
}

TEST_F(DeclaredMessages, WhoeverHasNoMethodAnswersNothing)
{
    auto* freed = Table::create();
    object_free(freed);
    t_symbol* none = nullptr;
    Row row { 4 };
    for (t_object* x :
        { static_cast<t_object*>(nullptr), static_cast<t_object*>(freed), static_cast<t_object*>(gensym("kiv")->thing) }) {
        EXPECT_EQ(to_table::count(x, &row, 2, {}), 0);
        EXPECT_FALSE(to_table::select(x, "a"));
        EXPECT_EQ(to_table::next(x), nullptr);
        EXPECT_FALSE(to_table::next.is_answered_by(x));
    }
    auto* table = Table::create();
    to_table::cell_set(table, &row, 7);
    to_table::cell_set.named(none)(table, &row, 7);
    EXPECT_EQ(row.number, 4);
    object_free(table);
}

// As plug-ins do.
TEST_F(DeclaredMessages, ReachMethodsThatWereGivenByName)
{
    auto* x = ByName::create();
    EXPECT_EQ(to_table::count(x, x, 5, {}), 6);
    EXPECT_TRUE(to_table::count.is_answered_by(x));
    EXPECT_FALSE(to_table::select.is_answered_by(x));
    object_free(x);
}

}
