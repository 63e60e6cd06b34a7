// Expressions, and the boxes "expr" and "if".
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/expr.h>
#include <kiv/memory.h>

#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "objects/math/expression.h"
#include "support/boxes.h"
#include "support/support.h"

namespace {

using Lines = std::vector<std::string>;

// The result as text, with its type; nothing when the text is refused or its evaluation fails.
std::string result_of(const std::string& text, std::vector<t_atom> inputs = {})
{
    Expression e;
    if (!e.compile(text, nullptr))
        return "";
    for (size_t i = 0; i < inputs.size(); ++i)
        if (inputs[i].type == ATOM_LONG)
            e.set_input(int32_t(i), inputs[i].l);
        else if (inputs[i].type == ATOM_FLOAT)
            e.set_input(int32_t(i), double(inputs[i].f));
        else
            e.set_input(int32_t(i), inputs[i].s);
    auto result = e.evaluate(nullptr);
    if (!result)
        return "";
    char number[64];
    switch (result->kind) {
    case ValueKind::INT: return std::to_string(result->i);
    case ValueKind::FLOAT: std::snprintf(number, sizeof number, "%.10gf", result->f); return number;
    default: return result->s->name;
    }
}

class Expressions : public testing::Test {
protected:
    Expressions()
    {
        start_core();
        posted();
    }
};

TEST_F(Expressions, GiveExactResults)
{
    struct Case {
        const char *text, *result;
    };
    for (auto& each :
        { Case { "10 - 4 - 3", "3" }, { "2 * -3", "-6" }, { "-3 * 2", "-6" }, { "-(2 + 3) * 4", "-20" }, { "1 + 2 * 3", "7" },
            { "0x1F", "31" }, { ".5", "0.5f" }, { "1.25", "1.25f" }, { "2 << 1 + 1", "8" }, { "1 | 6 & 4", "5" },
            { "1 < 2 == 1", "1" }, { "0 || 2 && 0", "0" }, { "[1 + 2] * 3", "9" }, { "-sin(0.) + 1", "1f" },

            { "7 / 2", "3" }, { "7 / 2.", "3.5f" }, { "-7 / 2", "-3" }, { "-7 % 3", "-1" }, { "7.9 % 2.5", "1" },
            { "(0 - 2147483647 - 1) / -1", "-2147483648" }, { "(0 - 2147483647 - 1) % -1", "0" },
            { "2147483647 + 1", "-2147483648" }, { "3 > 2", "1" }, { "3 > 2.", "1f" }, { "0.5 && 1", "0" }, { "!0.5", "0" },
            { "!0.", "1" }, { "~5.9", "-6" }, { "1 << 33", "2" }, { "-8 >> 1", "-4" }, { "6 ^ 3", "5" }, { "5. / 0", "5f" },

            { "min(2, 2.)", "2f" }, { "max(3, 2.5)", "3" }, { "pow(2, 10)", "1024" }, { "pow(2, -1)", "0" },
            { "pow(4, 0.5)", "2f" }, { "fact(0)", "0" }, { "fact(5)", "120" }, { "fact(13)", "1932053504" },
            { "fact(33)", "-2147483648" }, { "fact(34)", "0" }, { "fact(-3)", "0" }, { "bitfill(3)", "127" },
            { "bitfill(4)", "0" }, { "abs(-2)", "2" }, { "abs(-2.5)", "2.5f" }, { "int(-2.9)", "-2" },
            { "int(1000000. * 1000000.)", "-2147483648" }, { "float(3)", "3f" }, { "ln(1)", "0f" }, { "log10(1000)", "3f" },
            { "atan2(0, 1)", "0f" }, { "sqrt(pow(3, 2) + pow(4, 2))", "5f" }, { "size(\"missing\")", "0" },
            { "min(\"a\", \"a\") == \"a\"", "" } })
        EXPECT_EQ(each.result, result_of(each.text)) << each.text;
    for (int i = 0; i < 100; ++i) {
        int32_t value = std::stoi(result_of("random(0, 10)"));
        EXPECT_TRUE(value >= 0 && value < 10);
    }
    std::string sum = "1";
    while (sum.size() + 2 <= longest_expression)
        sum += "+1";
    EXPECT_EQ("128", result_of(sum));
}

TEST_F(Expressions, SayWhyTheyAreRefused)
{
    struct Case {
        const char *text, *complaint;
    };
    for (auto& each : { Case { "$i1 + $f1", "inlets can only have one type: 1" }, { "$i10", "inlet out of range: 10" },
             { "$i0", "inlet out of range: 0" }, { "$i", "inlet out of range: " }, { "$x1", "syntax error $x1" },
             { "$i1.5", "syntax error 1.5" }, { "1 @", "syntax error @" }, { "0x1.5", "expr: syntax error 0x1.5" },
             { "1.5.2", "expr: syntax error 1.5.2" }, { "1e3", "expr: syntax error 1e3" }, { "a = 1", " =" },
             { "1; 2", "expr: ';' not implemented" }, { "foo(1)", "function foo not found" }, { "foo + 1", "bad string \"foo\"" },
             { "min(1)", "function \"min\" needs 2 arguments" }, { "sin()", "missing argument" }, { "(1, 2)", "illegal comma" },
             { "min(1,)", "illegal comma" }, { "\"a\"", "symbols allowed for functions only" }, { "()", "empty \"()\"" },
             { "(1 + 2", "open parenthesis not matched" }, { "[1 + 2)", "parenthesis or brackets not matched" },
             { "- -1", "missing operand" }, { "1 +", "missing operand" }, { "1 + 2)", "missing operand" },
             { "* 2", "not a uniary operator" }, { "1 2", "missing operation" }, { "1 ! 2", "missing operation" },
             { "", "missing operation" }, { "$s1 + 1", "tables need left bracket" }, { "size(\"\")", "empty symbol: \"\")" },
             { "size(\"1\")", "bad symbol name: \"1\")" }, { "size(\"a b\")", "missing '\"'" } }) {
        EXPECT_EQ("", result_of(each.text)) << each.text;
        auto lines = posted();
        ASSERT_FALSE(lines.empty()) << each.text;
        EXPECT_EQ(each.complaint, lines[0]);
    }
    result_of("1 + (2 * $f1 sin(\"a\"))");
    EXPECT_EQ((Lines { "missing operation", "$f0 ", "sin ", "(", "\"a\" ", ") " }), posted());
}

TEST_F(Expressions, SayWhatGoesWrongLater)
{
    struct Case {
        const char *text, *result, *complaint;
    };
    for (auto& each : { Case { "5 / 0", "5", "divide by zero detected" }, { "5 / 0.", "5f", "divide by zero detected" },
             { "5 % 0.5", "0", "divide by zero detected" }, { "missing[0]", "", "no such table \"missing\"" },
             { "$s1[0]", "", "no string for inlet 0" }, { "$~1 + 1", "", "ex_eval: unexpected type 20" },
             { "size(1)", "0", "size: need a table name" }, { "store(\"t\", 1., 1)", "0", "store: arguments have to be integer" },
             { "checksum(1, 2, 3)", "0", "checksum: no current object" } }) {
        EXPECT_EQ(each.result, result_of(each.text)) << each.text;
        EXPECT_EQ(Lines { each.complaint }, posted());
    }
}

class TableData : public kiv::Object {
public:
    void get_handle(t_handle* h) { *h = integers; }
    void get_size(int32_t* size) { *size = claimed; }
    t_handle integers = sysmem_newhandle(3 * sizeof(int32_t));
    int32_t claimed = 3;
};

TEST_F(Expressions, ReadAndWriteTables)
{
    kiv::Class<TableData>("tabledata", sym::nobox)
        .raw<&TableData::get_handle>("gettabhandle")
        .raw<&TableData::get_size>("getsize");
    auto* table = kiv::make<TableData>();
    auto* elements = reinterpret_cast<int32_t*>(table->integers->data);
    std::copy_n(std::to_array({ 10, 20, 30 }).begin(), 3, elements);
    gensym("t")->thing = table;
    struct Case {
        const char *text, *result;
    };
    for (auto& each :
        { Case { "t[1]", "20" }, { "t[4]", "20" }, { "t[1.5]", "15" }, { "t[2.5]", "30" }, { "t[-1]", "t" }, { "t[-2]", "20" },
            { "t[-1.5]", "30" }, { "size(\"t\")", "3" }, { "sum(\"t\")", "60" }, { "Sum(\"t\", 1, -1)", "50" },
            { "Sum(\"t\", -5, 2)", "30" }, { "avg(\"t\")", "20" }, { "Avg(\"t\", 0, 10)", "6" }, { "-t[0] + t[t[0] / 10]", "10" },
            { "size(\"$s1\")", "3" }, { "$s1[2]", "30" }, { "t[-1] == t[-1]", "1" }, { "t[-1] && 1", "1" } })
        EXPECT_EQ(each.result, result_of(each.text, { as_atom(gensym("t")) })) << each.text;
    EXPECT_EQ("7", result_of("store(\"t\", -5, 7)"));
    EXPECT_EQ("8", result_of("store(\"t\", 5, 8)"));
    EXPECT_EQ((std::vector { 7, 20, 8 }), std::vector(elements, elements + 3));
    table->claimed = 1000;      // more than there is
    EXPECT_EQ("3", result_of("size(\"t\")"));
    EXPECT_EQ(Lines(), posted());
    gensym("t")->thing = nullptr;
}

TEST_F(Expressions, AreBoxes)
{
    check_boxes({
        { "expr $i1 + $i2", "[1] 3; 4; bang", "[0] 7; [0] 7" },
        { "expr $i1 + $i3", "[1] 3; [2] 5.9; 4", "[0] 9" },
        { "expr $f1 * 2", "3; 0.5", "[0] 6.; [0] 1." },
        { "expr $i1 * 2", "3.7; 4 5", "[0] 6; [0] 8" },
        { "expr $i1 * 2 + $f2", "[1] 0.5; 3; 4 2", "[0] 6.5; [0] 10." },
        { "expr 0.0000001 == 0", "bang", "[0] 1." },
        { "expr size(\\\"$s2\\\") + $i1", "[1] symbol nowhere; 1", "[0] 1" },
    });
    Box table("expr $s1[0]");
    EXPECT_EQ("", table.send("set nowhere; 5; symbol elsewhere; symbol 7"));
    EXPECT_EQ((Lines { "no such table \"nowhere\"", "no such table \"elsewhere\"", "list: inlet 1 expects a symbol",
                  "no such table \"elsewhere\"" }),
        posted());
    Box signal("expr $i1 + $~2");
    EXPECT_EQ("", signal.send("1"));
    EXPECT_FALSE(inlet_nth(signal.x, 1));
    EXPECT_EQ((Lines { "bad type (14) inlet = 1", "ex_eval: unexpected type 20" }), posted());
    EXPECT_EQ(" Evaluate Expression, int $i1, float $f1, table $s1", table.assistance(1, 0));
    EXPECT_EQ("int $i3, float $f3, table $s3", table.assistance(1, 2));
    EXPECT_EQ(" Expression Result", table.assistance(2, 0));

    EXPECT_FALSE(Box("expr").x);
    EXPECT_EQ(Lines { "missing an expression" }, posted());
    std::string sum = "expr 1";
    while (sum.size() < longest_expression)
        sum += " + 1";
    EXPECT_TRUE(Box(sum).x);
    EXPECT_FALSE(Box(sum + " + 1 + 1").x);
    EXPECT_EQ(Lines { "expr: args truncated" }, posted());
}

TEST_F(Expressions, ServeOthers)
{
    auto text = atoms_of(gensym("$f1"), gensym("+"), gensym("$i2"));
    t_atom types[input_count];
    auto* x = expr_new(3, text.data(), types);
    ASSERT_TRUE(x);
    EXPECT_EQ((std::vector { 2, 1, 0 }), (std::vector<int> { types[0].type, types[1].type, types[2].type }));
    t_atom result;
    auto evaluate = [&](auto... values) {
        auto inputs = atoms_of(values...);
        return expr_eval(x, int32_t(inputs.size()), inputs.data(), &result) ? result.f : -1;
    };
    EXPECT_EQ(3.5, evaluate(1.5, 2));
    EXPECT_EQ(3.5, evaluate(2, 2));      // no float, so the first input stays
    EXPECT_EQ(1.5, evaluate(1.5));
    EXPECT_EQ(0, expr_eval(x, 0, nullptr, &result) ? result.f : -1);
    EXPECT_EQ(3, evaluate(2.5, 3));      // by now the first takes integers only, and is no longer one
    object_free(x);
    EXPECT_EQ(0, expr_eval(x, 0, nullptr, &result));
    auto bad = atoms_of(gensym("$f1"), 2);
    EXPECT_FALSE(expr_new(2, bad.data(), types));
    EXPECT_EQ("bad expression $f1 2 ", posted().back());
}

TEST_F(Expressions, ChooseBetweenMessages)
{
    check_boxes({
        { "if $i1 > 3 then big else small", "5; 2", "[0] big; [0] small" },
        { "if $i1 then out2 yes", "1; 0", "[1] yes" },
        { "if $i1 then set $i2 else $f3", "[1] 7; [2] 1.5; 1; 0", "[0] set 7; [0] 1.5" },
        { "if $f1 then $f1 $i2", "0.5; 0.", "[0] list 0.5 0" },
        { "if $i1 then $f2", "1; [1] 2; 1", "[0] 0; [0] 2." },
        { "if $f1 < 0 then neg", "-0.5; 1", "[0] neg" },
        { "if $i1 == 1 then one else out2 other $i1", "1; 2 5", "[0] one; [1] other 2" },
        { "if $i1 then", "1", "" },
        { "if $i1 then a $s2", "1; [1] symbol b; 1", "[0] a; [0] a b" },
    });
    Box receiver("expr $i1 + 1"), sender("if $i1 then send r1 $i1");
    gensym("r1")->thing = receiver.x;
    EXPECT_EQ("[0] 6", sender.send("5"));
    gensym("r1")->thing = nullptr;
    EXPECT_EQ(0, outlet_count(sender.x));
    sender.send("symbol foo");
    EXPECT_EQ("type conflict, 0, if 1, in 3", posted()[0]);

    EXPECT_FALSE(Box("if 1 > 0 yes").x);
    EXPECT_EQ(Lines { "if: missing then" }, posted());
    EXPECT_FALSE(Box("if then yes").x);
    EXPECT_EQ((Lines { "missing operation", "bad expression " }), posted());
}

}
