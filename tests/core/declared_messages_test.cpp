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
constexpr kiv::UnnamedMessage<void(void* row, int32_t value)> cell_set;
}

class Table : public kiv::Object {
public:
    static Table* create() { return kiv::make<Table>(); }
    int32_t count(Row* row, double scale, const t_pt& place) { return int32_t(row->number * scale + place.x - place.y); }
    bool select(const char* text) { return *text == 'a'; }
    Table* next() { return this; }
    void set(Row* row, int32_t value) { row->number = value; }

    // These are for other messages than "count".
    int32_t by_number(int32_t row, double scale, t_pt place) { return row + int32_t(scale + place.x); }
    int32_t without_place(Row*, double) { return 0; }
    double half(Row*, double, t_pt) { return 0.5; }
    int64_t wider(Row*, double, t_pt) { return 0; }
    void silent(Row*, double, t_pt) { }
};

int32_t count_for(Table*, Row*, double, t_pt) { return 0; }
int32_t count_alone(Row*, double, t_pt) { return 0; }

// Its own messages have the names, but not the meaning. What it shows answers in its place.
struct Stranger : kiv::Object {
    static Stranger* create() { return kiv::make<Stranger>(); }
    void select(t_symbol*, kiv::Atoms) { ++selected; }
    t_object* decorator(t_symbol*) { return shown; }
    int32_t selected;
    int32_t next;
    t_object* shown;
};

struct ByName : kiv::Object {
    static ByName* create() { return kiv::make<ByName>(); }
    t_word count(t_word row, double scale, t_pt) { return t_word(scale) + (row != 0); }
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
        kiv::Class<ByName>("test.byname", sym::nobox).raw<&ByName::count>("count").on<method_false>(to_table::select);
        kiv::Class<Stranger>("test.stranger", sym::nobox)
            .on<&Stranger::select>("select")
            .raw<&Stranger::decorator>("decorator")
            .attribute<&Stranger::next>("next");
    }
};

template<auto Method> constexpr bool can_count = kiv::Answering<Table, Method, int32_t(void*, double, t_pt)>::answers_the_same();
static_assert(can_count<&Table::count> && can_count<count_for>);
static_assert(!can_count<&Table::by_number> && !can_count<&Table::without_place> && !can_count<count_alone>);
static_assert(!can_count<&Table::half> && !can_count<&Table::wider> && !can_count<&Table::silent> && !can_count<&Table::next>);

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
    auto* stranger = Stranger::create();
    t_symbol* none = nullptr;
    Row row { 4 };
    for (t_object* x : { static_cast<t_object*>(nullptr), static_cast<t_object*>(freed), gensym("kiv")->thing,
             static_cast<t_object*>(stranger) }) {
        EXPECT_EQ(to_table::count(x, &row, 2, {}), 0);
        EXPECT_FALSE(to_table::select(x, "a"));
        EXPECT_EQ(to_table::next(x), nullptr);
        EXPECT_FALSE(to_table::select.is_answered_by(x) || to_table::next.is_answered_by(x));
    }
    auto* table = Table::create();
    stranger->shown = table;
    EXPECT_TRUE(to_table::select(stranger, "a"));
    EXPECT_EQ(to_table::next(stranger), table);
    EXPECT_EQ(stranger->selected, 0);
    to_table::cell_set.named(none)(table, &row, 7);
    EXPECT_EQ(row.number, 4);
    object_free(table);
    object_free(stranger);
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
