// Atoms read from text and written as text.
#include "core/text/atom_text.h"

#include <gtest/gtest.h>
#include <kiv/memory.h>

#include <cmath>
#include <random>

#include "core/atoms/atom.h"
#include "support/support.h"

namespace {

t_atom symbol(const char* name) { return as_atom(gensym(name)); }
t_atom dollar(int32_t place) { return { ATOM_DOLLAR, { .l = place } }; }
t_atom dollar_symbol(const char* name) { return { ATOM_DOLLARSYMBOL, { .s = gensym(name) } }; }
const t_atom comma = { ATOM_COMMA, { 0 } }, semicolon = { ATOM_SEMICOLON, { 0 } };

// One word an atom, so that a failing line of a table can be read: 5 2.5f 'name' $1 $'1-vol' , ;
std::string described(std::span<const t_atom> atoms)
{
    std::string text;
    for (const auto& a : atoms) {
        text += text.empty() ? "" : " ";
        switch (a.type) {
        case ATOM_LONG: text += std::to_string(a.l); break;
        case ATOM_FLOAT: {
            char digits[64];
            std::snprintf(digits, sizeof digits, "%.9gf", a.f);
            text += digits;
            break;
        }
        case ATOM_SYMBOL: text += std::string("'") + a.s->name + "'"; break;
        case ATOM_DOLLAR: text += "$" + std::to_string(a.l); break;
        case ATOM_DOLLARSYMBOL: text += std::string("$'") + a.s->name + "'"; break;
        case ATOM_COMMA: text += ","; break;
        case ATOM_SEMICOLON: text += ";"; break;
        default: text += "type " + std::to_string(a.type);
        }
    }
    return text;
}

bool same(const t_atom& a, const t_atom& b)
{
    if (a.type != b.type)
        return false;
    switch (a.type) {
    case ATOM_LONG:
    case ATOM_DOLLAR: return a.l == b.l;
    case ATOM_FLOAT: return a.f == b.f || std::abs(double(a.f) - b.f) < 1.6e-5;
    case ATOM_SYMBOL:
    case ATOM_DOLLARSYMBOL: return a.s == b.s;
    default: return true;
    }
}

class AtomText : public testing::Test {
protected:
    void SetUp() override { start_core(); }
};

struct Reading {
    const char* text;
    const char* atoms;
};

TEST_F(AtomText, ReadsEveryKindOfWord)
{
    for (auto [text, atoms] : std::initializer_list<Reading> {
             { "", "" },
             { " \t\r\n\v\f", "" },
             { "set 5 -7 2.5 end", "'set' 5 -7 2.5f 'end'" },
             { "a;b,c", "'a' ; 'b' , 'c'" },
             { "5. .5 -.5 -. . - --5 5-", "5f 0.5f -0.5f 0f '.' '-' '--5' '5-'" },
             { "1e5 +5 1.2.3 inf nan", "'1e5' '+5' '1.2.3' 'inf' 'nan'" },
             { "0x1F 0xffffFFFF 0x -0x1 0xg 0x1.5 x1", "31 -1 '0x' '-0x1' '0xg' '0x1.5' 'x1'" },
             { "2147483648 -99999999999999999999 0x123456789", "2147483647 -2147483648 591751049" },
             { "$0 $1 $9 $10 $12 $1a $0-x $ $a a$1", "$0 $1 $9 $'10' '$12' $'1a' $'0-x' '$' '$a' 'a$1'" },
             { R"("hello world" "" "5" "$1" a"b c"d)", "'hello world' '' '5' '$1' 'ab cd'" },
             { R"(a\ b a\;b \$1 \\ "a\"b" \5)", R"('a b' 'a;b' '$1' '\' 'a"b' 5)" },
             { "\"never closed; ", "'never closed; '" },
             { "a\\", "'a'" },
             { "\\", "" },
             { "caf\xc3\xa9\xc2\xa0\xe3\x81\x82", "'caf\xc3\xa9\xc2\xa0\xe3\x81\x82'" },
         })
        EXPECT_EQ(described(atoms_parsetext(text)), atoms) << text;
}

TEST_F(AtomText, EndsNamesAtANul)
{
    EXPECT_EQ(described(atoms_parsetext(std::string_view("a\0b c\0 $1\0x \0 2", 15))), "'a' 'c' $'1' '' 2");
}

TEST_F(AtomText, BoxesMayKeepSeparatorsInSymbols)
{
    const char* text = "a;b,c ; ,";
    EXPECT_EQ(described(atoms_parsetext(text, KEEP_COMMAS)), "'a' ; 'b,c' ; ','");
    EXPECT_EQ(described(atoms_parsetext(text, KEEP_SEMICOLONS)), "'a;b' , 'c' ';' ,");
    EXPECT_EQ(described(atoms_parsetext(text, KEEP_COMMAS | KEEP_SEMICOLONS)), "'a;b,c' ';' ','");
}

TEST_F(AtomText, OldPatcherTextKeepsQuotesAroundAWord)
{
    EXPECT_FALSE(readatom_selectcompat(true));
    for (auto [text, atoms] : std::initializer_list<Reading> {
             { R"("word" "two words" "5" "")", R"('"word"' 'two words' '"5"' '""')" },
             { R"(a"b"c 5 2. $1 $1x)", R"('a"b"c' 5 2f $1 $'1x')" },
             { R"("a;b)", "'a' ; 'b'" },
             { R"(";")", "' ' ;" },
             { R"(a\;b)", "'a;b'" },
         })
        EXPECT_EQ(described(atoms_parsetext(text)), atoms) << text;
    EXPECT_TRUE(readatom_selectcompat(false));
    EXPECT_EQ(described(atoms_parsetext(R"("word")")), "'word'");
}

TEST_F(AtomText, ReadsOneAtomAtATimeWithinTheGivenLength)
{
    char text[] = "one 2;three";
    char* start = text;
    char token[32768];
    int32_t position = 0;
    t_atom a;
    std::vector<t_atom> atoms;
    while (readatom(token, &start, &position, 8, &a))
        atoms.push_back(a);
    EXPECT_EQ(described(atoms), "'one' 2 ; 'th'");
    EXPECT_STREQ(token, "");
    EXPECT_EQ(position, 8);
}

TEST_F(AtomText, SplitsAWordLongerThanASymbolCanBe)
{
    std::string longest(32767, 'x');
    auto words = atoms_parsetext(longest + "yz");
    ASSERT_EQ(words.size(), 2);
    EXPECT_EQ(words[0].s->name, longest);
    EXPECT_STREQ(words[1].s->name, "yz");

    auto quoted = atoms_parsetext('"' + longest + "; 1\" 2");
    ASSERT_EQ(quoted.size(), 2);
    EXPECT_EQ(quoted[0].s->name, longest);
    EXPECT_EQ(quoted[1].l, 2);
}

TEST_F(AtomText, WritesFloatsAsTheyWereTyped)
{
    for (auto [value, text] : std::initializer_list<std::pair<float, const char*>> {
             { 2.0f, "2." },
             { 2.5f, "2.5" },
             { 0.f, "0." },
             { -0.25f, "-0.25" },
             { 0.1f, "0.1" },
             { 1.99999f, "1.99999" },
             { 100.1f, "100.1" },
             { 1234.56f, "1234.56" },
             { 8.07f, "8.07" },
             { 8.7f, "8.7" },
             { -440.01f, "-440.01" },
             { 2.99999f, "3." },
             { -2.99999f, "-3." },
             { 99.99999f, "100." },
             { 5.09912f, "5.09912" },
             { 440.0995f, "440.099487" },
             { 5.00012f, "5.00012" },
             { 3.1415927f, "3.141593" },
             { 16777216.f, "16777216." },
             { 1e20f, "100000002004087734272." },
             { 0.0000001f, "0." },
         })
        EXPECT_EQ(message_text({ { as_atom(value) } }), text);
}

TEST_F(AtomText, WritesWholeMessages)
{
    t_atom atoms[] = { symbol("a"), as_atom(5), comma, symbol("b c"), semicolon, symbol("x"), dollar(1), dollar_symbol("1-v;"),
        { ATOM_GIMME, { 0 } }, { ATOM_OBJECT, { .o = nullptr } } };
    EXPECT_EQ(message_text(atoms), "a 5, \"b c\";\r\nx $1 $1-v\\; ??? ()");
}

TEST_F(AtomText, QuotesAndEscapesOnlyWhatWouldBeReadOtherwise)
{
    for (auto [name, text] : std::initializer_list<std::pair<const char*, const char*>> {
             { "plain-word", "plain-word" },
             { "a;b", R"(a\;b)" },
             { R"(a\b"c)", R"(a\\b\"c)" },
             { "a b;c", R"("a b;c")" },
             { R"(a \ ")", R"("a \\ \"")" },
             { "1", R"("1")" },
             { "-2.5", R"("-2.5")" },
             { "1-2", "1-2" },
             { "$1", R"(\$1)" },
             { "$12", R"(\$12)" },
             { "$1;b", R"(\$1\;b)" },
             { "$x", "$x" },
             { "$1 x", R"("$1 x")" },
             { "", R"("")" },
             { "0x1F", R"("0x1F")" },
             { "-.", R"("-.")" },
             { "a\tb", "\"a\tb\"" },
         })
        EXPECT_EQ(message_text({ { symbol(name) } }), text);
    EXPECT_EQ(message_text({ { symbol("a,b;c") } }, KEEP_COMMAS), R"(a,b\;c)");
}

// Names are made of what the reader has rules for.
class Generator {
public:
    std::string text(size_t most)
    {
        static constexpr std::string_view parts[] = { "a", "b", "x", "0", "1", "2", "9", "0x", "-", ".", "$", "$1", "#1", ";",
            ",", "\\", "\"", " ", "\t", "\n", "\xc3\xa9", "(", "\x7f" };
        std::string text;
        for (size_t n = below(most + 1); n > 0; --n)
            text += parts[below(std::size(parts))];
        return text;
    }

    t_atom atom(int flags)
    {
        switch (below(flags ? 6 : 8)) {
        case 0: return as_atom(int32_t(m_engine()) >> below(32));
        case 1: return as_atom(float(int32_t(m_engine()) >> below(32)) / float(std::pow(10, below(7))));
        case 2: return dollar(int32_t(below(10)));
        case 3: {
            auto name = std::to_string(below(10)) + text(4);
            return name.size() > 1 && (name[1] < '1' || name[1] > '9') ? dollar_symbol(name.c_str()) : dollar(3);
        }
        case 6: return comma;
        case 7: return semicolon;
        default: return symbol(text(5).c_str());
        }
    }

    size_t below(size_t limit) { return m_engine() % limit; }

private:
    std::mt19937 m_engine { 20070131 };
};

TEST_F(AtomText, WhatIsWrittenIsReadAsTheSameAtoms)
{
    Generator generate;
    for (int round = 0; round < 40000; ++round) {
        int flags = int(generate.below(4));
        std::vector<t_atom> atoms(generate.below(8));
        for (auto& a : atoms)
            a = generate.atom(flags);
        auto text = message_text(atoms, flags);
        auto read = atoms_parsetext(text, flags);
        ASSERT_TRUE(std::equal(atoms.begin(), atoms.end(), read.begin(), read.end(), same)) << described(
            atoms) << "\nwas written as\n" << text << "\nand read as\n" << described(read);
        ASSERT_EQ(message_text(read, flags), text) << "the second copy differs";
    }
}

TEST_F(AtomText, AnyTextSettlesWhenItIsWrittenBack)
{
    Generator generate;
    for (int round = 0; round < 40000; ++round) {
        auto typed = generate.text(12);
        auto atoms = atoms_parsetext(typed);
        auto text = message_text(atoms);
        auto read = atoms_parsetext(text);
        ASSERT_TRUE(std::equal(atoms.begin(), atoms.end(), read.begin(), read.end(), same)) << typed << "\n" << text;
    }
}

TEST_F(AtomText, StoredSymbolsComeBack)
{
    Generator generate;
    for (int round = 0; round < 10000; ++round) {
        auto name = generate.text(5);
        t_atom stored = symbol(escaped_symbol(gensym(name.c_str())).c_str());
        unescape_symbols({ &stored, 1 });
        ASSERT_EQ(described({ &stored, 1 }), "'" + name + "'");
    }
    std::vector<t_atom> typed = { symbol(";x"), symbol(","), symbol("$2"), symbol("$1abc"), symbol("$0"), symbol("$12"),
        symbol("a\\ b"), as_atom(3) };
    unescape_symbols(typed);
    EXPECT_EQ(described(typed), "; , $2 $'1abc' '$0' '$12' 'a b' 3");
}

TEST_F(AtomText, ShowsAtomsInTheFormAskedFor)
{
    t_atom atoms[] = { symbol("a b"), symbol("c;$d"), as_atom(2.0), as_atom(0.1f), as_atom(-3), comma, dollar_symbol("1 x"),
        dollar(2), { ATOM_GIMME, { 0 } }, { ATOM_OBJECT, { .o = reinterpret_cast<t_object*>(12) } } };
    for (auto [flags, text] :
        std::initializer_list<std::pair<int, const char*>> {
            { 0, R"("a b" c\;\$d 2. 0.1 -3, "$1 x" $2 <unknown> <nogood_object>)" },
            { ATOM_TEXT_PLAIN, R"(a b c;$d 2. 0.1 -3, $1 x $2 <unknown> <nogood_object>)" },
            { ATOM_TEXT_QUOTED | ATOM_TEXT_PLAIN, R"("a b" "c;$d" 2. 0.1 -3, "$1 x" $2 <unknown> <nogood_object>)" },
            { ATOM_TEXT_COMMAS | ATOM_TEXT_ALL_ZEROS,
                R"("a b", c\;\$d, 2.000000, 0.100000, -3,, "$1 x", $2, <unknown>, <nogood_object>)" },
            { ATOM_TEXT_TWELVE_DECIMALS | ATOM_TEXT_TWO_DECIMALS,
                R"("a b" c\;\$d 2. 0.10000000149 -3, "$1 x" $2 <unknown> <nogood_object>)" },
            { ATOM_TEXT_TWO_DECIMALS | ATOM_TEXT_ALL_ZEROS, R"("a b" c\;\$d 2.00 0.10 -3, "$1 x" $2 <unknown> <nogood_object>)" },
        })
        EXPECT_EQ(atoms_text(atoms, flags), text) << flags;
}

TEST_F(AtomText, FillsOrBringsTheCallersText)
{
    t_atom atoms[] = { symbol("hello"), as_atom(5) };
    char* text = nullptr;
    int32_t size = 0;
    ASSERT_EQ(atom_gettext(2, atoms, &size, &text, 0), 0);
    EXPECT_STREQ(text, "hello 5");
    EXPECT_EQ(size, 8);
    sysmem_freeptr(text);

    char own[] = "??????????";
    text = own;
    size = 4;
    ASSERT_EQ(atom_gettext(2, atoms, &size, &text, 0), 0);
    EXPECT_EQ(text, own);
    EXPECT_STREQ(own, "hel");
    EXPECT_EQ(own[4], '?');
    EXPECT_EQ(atom_gettext(-1, atoms, &size, &text, 0), -1);

    atoms_totext(own, 2, atoms);
    EXPECT_STREQ(own, "hello 5");
    atoms_totext(own, 0, atoms);
    EXPECT_STREQ(own, "");
}

TEST_F(AtomText, NamesASingleAtom)
{
    for (auto [atom, text] : std::initializer_list<std::pair<t_atom, const char*>> {
             { semicolon, ";" },
             { comma, "," },
             { symbol("a b"), "a b" },
             { as_atom(-5), "-5" },
             { as_atom(1.005f), "1.00" },
             { dollar(3), "$3" },
             { dollar_symbol("1x"), "$1x" },
             { { ATOM_NONE, { 0 } }, "(end)" },
             { { ATOM_CANT, { 0 } }, "?" },
             { { ATOM_OBJECT, { .o = nullptr } }, "NULL" },
         })
        EXPECT_STREQ(atom_string(&atom), text);
}

}
