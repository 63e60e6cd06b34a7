// Atoms: their values, conversions and comparisons.
#include "core/atoms/atom.h"

#include <kiv/convenience.h>
#include <kiv/object.h>
#include <kiv/string.h>

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <limits>

#include "core/text/atom_text.h"
#include "support/support.h"

namespace {

constexpr float not_a_number = std::numeric_limits<float>::quiet_NaN();

struct Atoms : testing::Test {
    void SetUp() override
    {
        start_core();
        posted();
    }
};

t_atom text(const char* s) { return as_atom(gensym(s)); }

TEST_F(Atoms, ReadAsIntegers)
{
    // clang-format off
    const std::pair<t_atom, int32_t> cases[] = {
        { as_atom(-7), -7 }, { as_atom(-2.7), -2 }, { as_atom(3e9), INT_MIN }, { as_atom(not_a_number), INT_MIN },
        { text("-42x"), -42 }, { text(" \t+12.9"), 12 }, { text("99999999999999999999"), INT_MAX },
        { text("-3000000000"), INT_MIN }, { t_atom { ATOM_OBJECT }, 0 }, { t_atom { ATOM_COMMA }, 0 },
    };
    // clang-format on
    for (auto& [atom, value] : cases)
        EXPECT_EQ(atom_getlong(&atom), value) << atom_string(&atom);
    EXPECT_EQ(atom_getlong(nullptr), 0);
    EXPECT_TRUE(posted().empty());
}

TEST_F(Atoms, ReadAsFloats)
{
    // clang-format off
    const std::pair<t_atom, float> cases[] = {
        { as_atom(16777217), 16777216 }, { as_atom(0.5), 0.5 }, { text("-1.5e2kg"), -150 }, { text(".25"), 0.25 }, { text("7,5"), 7 },
        { text("0x10"), 0 }, { text("1e99"), INFINITY }, { text("-1e999"), -INFINITY }, { text("1e-999"), 0 },
        { text("-1E-999"), 0 }, { text(("0." + std::string(400, '0') + "1 e").c_str()), 0 },
    };
    // clang-format on
    for (auto& [atom, value] : cases)
        EXPECT_EQ(atom_getfloat(&atom), value) << atom_string(&atom);
    EXPECT_TRUE(posted().empty());
}

TEST_F(Atoms, ComplainOfTextWithoutANumber)
{
    for (auto* word : { "abc", "", "-", ".", "+-5", "inf", "nan" }) {
        t_atom atom = text(word);
        EXPECT_EQ(atom_getlong(&atom), 0);
        EXPECT_EQ(atom_getfloat(&atom), 0);
        auto lines = posted();
        ASSERT_EQ(lines.size(), 2u) << word;
        EXPECT_NE(lines[0].find(std::string(word) + ": bad number"), std::string::npos) << lines[0];
    }
}

TEST_F(Atoms, ReadAsBytes)
{
    const std::pair<t_atom, int32_t> cases[] = {
        { as_atom(0.5), 127 },
        { as_atom(1.2), 255 },
        { as_atom(1e30), 255 },
        { as_atom(not_a_number), 0 },
        { as_atom(-5), 0 },
        { as_atom(300), 255 },
        { text("9"), 0 },
    };
    for (auto& [atom, value] : cases)
        EXPECT_EQ(atom_getcharfix(&atom), value) << atom_string(&atom);
}

TEST_F(Atoms, SymbolsAreNeverNull)
{
    t_atom number = as_atom(1), nothing = as_atom<t_symbol*>(nullptr);
    for (auto* atom : { &number, &nothing, static_cast<t_atom*>(nullptr) })
        EXPECT_EQ(atom_getsym(atom), sym::empty);
}

TEST_F(Atoms, KnowWhatTheirObjectIs)
{
    auto* string = reinterpret_cast<t_object*>(string_new("some text"));
    t_atom atom = as_atom(string);
    EXPECT_TRUE(atomisstring(&atom));
    EXPECT_FALSE(atomisdictionary(&atom));
    EXPECT_EQ(atom_getsym(&atom), gensym("some text"));
    object_free(string);
    EXPECT_FALSE(atomisstring(&atom));      // gone, but still pointed to

    atom_setobj(&atom, string_new(nullptr));
    EXPECT_EQ(atom_getsym(&atom), sym::empty);
    object_free(atom.o);

    t_atom stray = as_atom(reinterpret_cast<t_object*>(12345));
    EXPECT_FALSE(atomisstring(&stray) || atomisdictionary(&stray) || atomisatomarray(&stray));
}

TEST_F(Atoms, ArgumentsThatAreMissingKeepTheDefault)
{
    auto arguments = atoms_of(3.9, sym::bang);
    int32_t number = 77;
    EXPECT_EQ(atom_arg_getlong(&number, 0, 2, arguments.data()), 0);
    EXPECT_EQ(number, 3);
    for (int32_t index : { 2, -1 })
        EXPECT_EQ(atom_arg_getlong(&number, index, 2, arguments.data()), -1);
    EXPECT_EQ(number, 3);
    t_symbol* name = nullptr;
    EXPECT_EQ(atom_arg_getsym(&name, 1, 2, arguments.data()), 0);
    EXPECT_EQ(name, sym::bang);
}

TEST_F(Atoms, AnswersGoIntoTheCallersArrayOrANewOne)
{
    t_atom own[8];
    t_atom* atoms = own;
    int32_t count = 3;
    char is_new = 5;
    EXPECT_EQ(atom_alloc_array(5, &count, &atoms, &is_new), -1);
    EXPECT_EQ(count, 3);
    count = 8;
    EXPECT_EQ(atom_alloc_array(5, &count, &atoms, &is_new), 0);
    EXPECT_EQ(count, 5);
    EXPECT_EQ(is_new, 0);

    auto source = atoms_of(1, 2, 3);
    count = 2;
    EXPECT_EQ(atoms_copyout(&count, &atoms, 3, source.data()), 0);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(own[1].l, 2);

    ReceivedAtoms received([&](int32_t* argc, t_atom** argv) { atoms_copyout(argc, argv, 3, source.data()); });
    EXPECT_EQ(received.argc, 3);
    EXPECT_EQ(received.argv[2].l, 3);
}

TEST_F(Atoms, AreEqualByValue)
{
    t_atom object = as_atom(reinterpret_cast<t_object*>(string_new("x")));
    // clang-format off
    const std::tuple<t_atom, t_atom, bool> cases[] = {
        { as_atom(2), as_atom(2.0005), true }, { as_atom(2.002), as_atom(2), false }, { as_atom(-2.0005), as_atom(-2), true },
        { as_atom(0.5), as_atom(0.5), true }, { as_atom(0.5), as_atom(0.5005), false }, { text("a"), text("a"), true },
        { text("2"), as_atom(2), false }, { as_atom(INT_MIN), as_atom(INFINITY), false }, { object, object, false },
    };
    // clang-format on
    for (auto& [a, b, is_equal] : cases)
        EXPECT_EQ(atom_isequal(&a, &b), is_equal) << atom_string(&a) << " and " << atom_string(&b);
    object_free(object.o);
}

TEST(Numbers, DivideWithoutAFault)
{
    EXPECT_EQ(quotient_of(7, 0), 7);
    EXPECT_EQ(quotient_of(INT_MIN, -1), INT_MIN);
    EXPECT_EQ(quotient_of(-7, 2), -3);
    EXPECT_EQ(remainder_of(7, 0), 0);
    EXPECT_EQ(remainder_of(INT_MIN, -1), 0);
    EXPECT_EQ(remainder_of(-7, 2), -1);
}

// ---- plain values ----------------------------------------------------------------------------------------------------

TEST_F(Atoms, AreMadeByFormat)
{
    const int32_t integers[] = { 1, 2, 3, 4, 5 };
    const char* texts[] = { "a", nullptr };
    ReceivedAtoms made;
    EXPECT_EQ(atom_setformat(&made.argc, &made.argv, "lqfsXZp", 5, 2.5, sym::bang, 5, integers, 2, texts, "6 seven"), 0);
    EXPECT_EQ(std::string(atoms_text({ made.argv, size_t(made.argc) })), "5 2.5 bang 1 2 3 4 5 a <NULL> 6 seven");

    t_atom own[2];
    t_atom* atoms = own;
    int32_t count = 2;
    EXPECT_EQ(atom_setformat(&count, &atoms, "Xl", 5, integers, 6), 0);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(own[1].l, 2);
}

TEST_F(Atoms, AreReadByFormat)
{
    auto atoms = atoms_of(1, 2.5, sym::bang, 4, 5);
    int32_t first = 0, rest[4] = {};
    float second = 0;
    const char* third = nullptr;
    atom_getformat(5, atoms.data(), "lfzX", &first, &second, &third, 4, rest);
    EXPECT_EQ(first, 1);
    EXPECT_EQ(second, 2.5);
    EXPECT_STREQ(third, "bang");
    EXPECT_EQ(rest[1], 5);
    EXPECT_EQ(rest[2], 0);

    double only = 0;
    atom_getformat(1, atoms.data(), "dl", &only, &first);      // ends with the atoms
    EXPECT_EQ(only, 1);
}

TEST_F(Atoms, ArraysSayWhenNotAllFitted)
{
    const int32_t values[] = { 1, 2, 3 };
    t_atom atoms[3] = {};
    EXPECT_EQ(atom_setlong_array(2, atoms, 3, values), -1);
    EXPECT_EQ(atoms[1].l, 2);
    EXPECT_EQ(atoms[2].type, ATOM_NONE);
    EXPECT_EQ(atom_setlong_array(3, atoms, 3, values), 0);
    uint8_t bytes[2] = {};
    EXPECT_EQ(atom_getchar_array(3, atoms, 2, bytes), -1);
    EXPECT_EQ(bytes[1], 2);
}

TEST_F(Atoms, EmptyTextLeavesThePointerAlone)
{
    t_atom* untouched = reinterpret_cast<t_atom*>(8);
    int32_t count = 0;
    EXPECT_EQ(atom_setparse(&count, &untouched, ""), 0);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(untouched, reinterpret_cast<t_atom*>(8));
}

TEST_F(Atoms, ListsOutgrowTheirOwnBuffer)
{
    AtomList list;
    for (int32_t i = 0; i < 1000; ++i)
        list.append(as_atom(i));
    for (int32_t i = 0; i < 1000; ++i)
        ASSERT_EQ(list[i].l, i);
}

}
