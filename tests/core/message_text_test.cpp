// Evaluating message text.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>
#include <kiv/box.h>
#include <kiv/string.h>

#include "core/atoms/atom.h"
#include "core/atoms/atombuf.h"
#include "core/text/binbuf.h"
#include "core/text/evaluate.h"
#include "support/support.h"

namespace {

using Lines = std::vector<std::string>;

// Writes down every message that reaches it, with its own name in front.
class Listener : public kiv::Object {
public:
    static void set_up() { kiv::Class<Listener>("messagetext-listener", sym::nobox).on<&Listener::hear>("anything"); }

    explicit Listener(const char* name)
        : m_name(name)
    {
    }

    static inline Lines heard;
    static inline void (*when_heard)() = nullptr;

private:
    t_word hear(t_symbol* selector, kiv::Atoms atoms)
    {
        auto line = std::string(m_name) + ": " + selector->name;
        if (when_heard)
            std::exchange(when_heard, nullptr)();      // which may free this object
        for (auto& a : atoms)
            line += std::string(" ") + atom_string(&a);
        heard.push_back(line);
        return t_word(heard.size());
    }

    const char* m_name;
};

class MessageText : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        if (!kiv::class_of<Listener>)
            Listener::set_up();
        for (const char* name : { "r1", "r2" })
            gensym(name)->thing = kiv::make<Listener>(name);
        m_target = kiv::make<Listener>("target");
        m_binbuf = binbuf_new();
        m_atombuf = atombuf_new(0, nullptr);
        Listener::heard.clear();
        posted();
    }

    void TearDown() override
    {
        for (const char* name : { "r1", "r2" })
            object_free(std::exchange(gensym(name)->thing, nullptr));
        object_free(m_target);
        object_free(m_binbuf);
        atombuf_free(m_atombuf);
    }

    t_binbuf* binbuf(std::string text)
    {
        char* start = text.data();
        EXPECT_EQ(binbuf_text(m_binbuf, &start, int32_t(text.size())), 0);
        return m_binbuf;
    }
    t_atombuf* atombuf(std::string text)
    {
        char* start = text.data();
        return atombuf_text(&m_atombuf, &start, int32_t(text.size()));
    }

    static std::string text_of(t_binbuf* x) { return message_text(x->atoms); }
    static std::string text_of(t_atombuf* x) { return message_text(atoms_in(x)); }

    static Lines heard() { return std::exchange(Listener::heard, {}); }

    Listener* m_target;
    t_binbuf* m_binbuf;
    t_atombuf* m_atombuf;
};

struct Sending {
    const char* text;
    const char* arguments;
    bool has_target;
    Lines heard;
    Lines posted;
};

TEST_F(MessageText, BinbufsSendTheirMessages)
{
    for (const auto& run : std::initializer_list<Sending> {
             { "; r1 set 5; r2 bang", "", false, { "r1: set 5", "r2: bang" }, {} },
             { "1 2, 3, 2.5, x 2.5; r1 7", "", true,
                 { "target: list 1 2", "target: int 3", "target: float 2.50", "target: x 2.50", "r1: int 7" }, {} },
             { "r1 1, 2; 3", "", false, { "r1: int 1", "r1: int 2" }, { "3: not a symbol" } },
             { "$1 $2 $9", "7", true, { "target: list 7 0 0" }, {} },
             { "$1-vol $2", "x 1.5", true, { "target: x-vol 1.50" }, {} },
             { "$1 $2; $1$2 1", "r2 hello", false, { "r2: hello" }, { "r2$2: no such object" } },
             { "$0", "", true, { "target: $0" }, { "\"$\" variable out of range" } },
             { "$0 x; $2 x; $1-a x", "r1 5", false, {},
                 { "$0: argument out of range", "5: not a symbol", "r1-a: no such object" } },
             { "nobody x 1; r1 bang", "", false, { "r1: bang" }, { "nobody: no such object" } },
             { "#f1 #i2", "", true, { "target: #f1 #i2" }, {} },
             { "", "", true, {}, {} },
         }) {
        auto arguments = atoms_parsetext(run.arguments);
        binbuf_eval(binbuf(run.text), int32_t(arguments.size()), arguments.data(), run.has_target ? m_target : nullptr);
        EXPECT_EQ(heard(), run.heard) << run.text;
        EXPECT_EQ(posted(), run.posted) << run.text;
    }
}

TEST_F(MessageText, AtomBuffersSendTheirMessages)
{
    for (const auto& run : std::initializer_list<Sending> {
             { "#f2 #i1 #x #1; r1 bang", "", true, { "target: list 0.00 0 #x #1", "r1: bang" }, {} },
             { "$1 $2", "7 8", true, { "target: list 7 8" }, {} },
             { "a $3 $3-x", "7 8", true, { "target: a $3 3-x" },
                 { "\"$\" variable out of range (3)", "\"$\" symbol variable out of range" } },
             { "a $1", "", true, { "target: a $1" }, { "\"$\" variable out of range (1)" } },
             { "2.5 x", "", false, {}, { "2.50: not a symbol" } },
         }) {
        auto arguments = atoms_parsetext(run.arguments);
        atombuf_eval(atombuf(run.text), int32_t(arguments.size()), arguments.data(), run.has_target ? m_target : nullptr);
        EXPECT_EQ(heard(), run.heard) << run.text;
        EXPECT_EQ(posted(), run.posted) << run.text;
    }
}

TEST_F(MessageText, AnswersWhatTheLastMessageDid)
{
    EXPECT_EQ(binbuf_eval(binbuf("a; r1 b; nobody c"), 0, nullptr, m_target), 2);
    EXPECT_EQ(binbuf_eval(binbuf("nobody c"), 0, nullptr, nullptr), 0);
}

TEST_F(MessageText, EachRunOfABinbufHasANumberOfItsOwn)
{
    binbuf_eval(binbuf("$0-x"), 0, nullptr, m_target);
    binbuf_eval(m_binbuf, 0, nullptr, m_target);
    auto names = heard();
    int first = 0, second = 0;
    ASSERT_EQ(std::sscanf(names[0].c_str(), "target: %d-x", &first), 1);
    ASSERT_EQ(std::sscanf(names[1].c_str(), "target: %d-x", &second), 1);
    EXPECT_GE(first, 1000);
    EXPECT_EQ(second, first + 1);
}

TEST_F(MessageText, PlaceholdersEndWhereTheCallersAtomsEnd)
{
    auto arguments = atoms_of(10, 11);
    binbuf_make(binbuf("a $1 $2"), 2, arguments.data(), m_target);
    EXPECT_EQ(heard(), Lines { "target: a 11 $2" });
}

TEST_F(MessageText, AMessageMayChangeTheTextThatItStandsIn)
{
    static t_atombuf** running;
    running = &m_atombuf;
    Listener::when_heard = [] { atombuf_replace(running, nullptr, 0, nullptr); };
    atombuf_eval(atombuf("one 1 2 3, two; r1 three"), 0, nullptr, m_target);
    EXPECT_EQ(heard(), (Lines { "target: one 1 2 3", "target: two", "r1: three" }));
    EXPECT_EQ(atombuf_count(m_atombuf), 0);
}

TEST_F(MessageText, AReceiverMayGoWithAMessage)
{
    static Listener* going;
    going = kiv::make<Listener>("going");
    Listener::when_heard = [] { object_free(going); };
    atombuf_eval(atombuf("one, r1 two, 3; r1 four"), 0, nullptr, going);
    EXPECT_EQ(heard(), (Lines { "going: one", "r1: four" }));
    EXPECT_EQ(posted(), Lines {});
}

TEST_F(MessageText, OnlyBinbufsLimitAMessage)
{
    std::string text = "long";
    for (int i = 1; i < 5000; ++i)
        text += " 1";
    binbuf_eval(binbuf(text + ", short"), 0, nullptr, m_target);
    EXPECT_EQ(heard(), Lines { "target: short" });
    EXPECT_EQ(posted(), Lines { "Message stack overflow" });

    atombuf_eval(atombuf(text), 0, nullptr, m_target);
    EXPECT_EQ(heard()[0].size(), std::string("target: ").size() + text.size());
}

TEST_F(MessageText, BinbufsTakeTypedSymbolsForWhatTheyStandFor)
{
    auto typed = atoms_parsetext(R"(\; foo \, \$2 \$1abc a\\\,b 5)");
    auto before = message_text(typed);
    binbuf_set(m_binbuf, nullptr, int32_t(typed.size()), typed.data());
    EXPECT_EQ(text_of(m_binbuf), ";\r\nfoo, $2 $1abc a\\,b 5");
    binbuf_append(m_binbuf, nullptr, 1, typed.data());
    EXPECT_EQ(text_of(m_binbuf), ";\r\nfoo, $2 $1abc a\\,b 5;\r\n");
    EXPECT_EQ(message_text(typed), before) << "the caller's atoms are still being delivered to others";

    binbuf_set(m_binbuf, nullptr, 2, m_binbuf->atoms.data() + 1);
    EXPECT_EQ(text_of(m_binbuf), "foo,");
}

TEST_F(MessageText, BinbufsTakeWholeMessages)
{
    auto message = atoms_parsetext("a 5 #1 #0 #2x #12 #x");
    binbuf_insert(m_binbuf, nullptr, int32_t(message.size()), message.data());
    binbuf_insert(m_binbuf, nullptr, 0, message.data());
    binbuf_vinsert(m_binbuf, "sl f?", gensym("b"), 6, 0.5);
    EXPECT_EQ(text_of(m_binbuf), "a 5 $1 $0 $2x #12 #x;\r\nb 6 0.5;\r\n");

    std::vector<t_atom> long_message(5000, as_atom(1));
    object_free(std::exchange(m_binbuf, binbuf_new()));
    binbuf_insert(m_binbuf, nullptr, 5000, long_message.data());
    EXPECT_EQ(m_binbuf->atoms.size(), 4097);
    EXPECT_EQ(posted(), Lines { "message too long" });
}

TEST_F(MessageText, BinbufsAreReadAndCutAtomByAtom)
{
    binbuf("a 0.5; 7 b");
    int32_t type = 0, value = 0, first_type = 0, first_value = 0;
    std::vector<t_atom> atoms;
    for (t_atom a; binbuf_getatom(m_binbuf, &type, &value, &a) == 0;) {
        atoms.push_back(a);
        if (atoms.size() == 1) {
            first_type = type;
            first_value = value;
        }
        if (atoms.size() == 3)
            binbuf_delete(m_binbuf, first_type, type, first_value, value);
    }
    EXPECT_EQ(message_text(atoms), "a 0.5;\r\n");
    EXPECT_EQ(text_of(m_binbuf), "a 7 b");
    binbuf_delete(m_binbuf, -5, 100, 0, 0);
    EXPECT_TRUE(m_binbuf->atoms.empty());
}

TEST_F(MessageText, TextMayBeAddedWithItsSeparatorsAsSymbols)
{
    char text[] = "a;b,", *start = text;
    binbuf(text);
    binbuf_addtext(m_binbuf, &start, 4);
    EXPECT_EQ(text_of(m_binbuf), "a;\r\nb, a \\; b \\,");
}

TEST_F(MessageText, TextOfAnOlderMachineIsConverted)
{
    EXPECT_EQ(text_of(binbuf("caf\x8e \xd4two words\xd5")), "caf\xc3\xa9 \"two words\"");
}

TEST_F(MessageText, NumbersOfATableGoThroughAHandle)
{
    t_handle integers = nullptr;
    int32_t count = 0;
    EXPECT_EQ(binbuf_gethandle(binbuf("size 1 2"), &integers, &count, sym::table), 1);
    EXPECT_EQ(integers, nullptr);
    ASSERT_EQ(binbuf_gethandle(binbuf("table 1 -2 x 3"), &integers, &count, sym::table), 0);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(posted(), Lines { "extra baggage after table" });

    binbuf("table");
    EXPECT_EQ(binbuf_inshandle(m_binbuf, integers, count), 0);
    EXPECT_EQ(text_of(m_binbuf), "table 1 -2");
    sysmem_freehandle(integers);

    EXPECT_EQ(binbuf_eval_unlesstable(m_binbuf, 0, nullptr), 0);
    EXPECT_EQ(posted(), Lines {});
}

TEST_F(MessageText, LeavesThroughAHandle)
{
    t_handle text = sysmem_newhandle(0);
    int32_t size = 99;
    EXPECT_EQ(binbuf_totext(m_binbuf, text, &size), 0);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(binbuf_totext(binbuf("a 5;"), text, &size), 0);
    EXPECT_EQ(std::string(text->data, size_t(size)), "a 5;\r\n");
    EXPECT_EQ(atombuf_totext(atombuf("b \"c d\""), text, &size), 0);
    EXPECT_EQ(std::string(text->data, size_t(size)), "b \"c d\"");
    sysmem_freehandle(text);
}

TEST_F(MessageText, AtomBuffersKeepTextOfAnyLength)
{
    std::string text;
    for (int i = 0; i < 10000; ++i)
        text += std::to_string(i) + ' ';
    atombuf(text);
    ASSERT_EQ(atombuf_count(m_atombuf), 10000);
    EXPECT_EQ(m_atombuf->atoms[0].l, 0);
    EXPECT_EQ(m_atombuf->atoms[9999].l, 9999);
    EXPECT_EQ(posted(), Lines {});
    EXPECT_EQ(atombuf_count(atombuf("")), 0);
}

TEST_F(MessageText, AtomBuffersGrowAtBothEnds)
{
    auto typed = atoms_parsetext(R"(\; \$1)");
    atombuf("a");
    atombuf_append(&m_atombuf, nullptr, 2, typed.data());
    EXPECT_EQ(text_of(m_atombuf), "a;\r\n$1");
    atombuf_prepend(&m_atombuf, nullptr, 1, &typed[1]);
    EXPECT_EQ(text_of(m_atombuf), "$1 a;\r\n$1");
    atombuf_append(&m_atombuf, nullptr, m_atombuf->count, m_atombuf->atoms);
    EXPECT_EQ(text_of(m_atombuf), "$1 a;\r\n$1 $1 a;\r\n$1");
    atombuf_replace(&m_atombuf, nullptr, 2, m_atombuf->atoms + 1);
    EXPECT_EQ(text_of(m_atombuf), "a;\r\n");

    atombuf_subst(m_atombuf, &typed[1], 1);
    atombuf_subst(m_atombuf, &typed[1], 2);
    atombuf_set(m_atombuf, 0, 0);
    EXPECT_EQ(text_of(m_atombuf), "a $1");
}

TEST_F(MessageText, TellsPatchersAndTextsOfSeveralMessages)
{
    for (auto [text, kind] : std::initializer_list<std::pair<const char*, int>> {
             { "", 0 }, { "p foo", 1 }, { "patcher", 1 }, { "p; foo", 3 }, { "foo, bar", 2 }, { "foo;", 0 }, { "\"p\" ;", 1 } })
        EXPECT_EQ(atombuf_misc(atombuf(text)), kind) << text;
}

TEST_F(MessageText, StoredAtomsComeBack)
{
    auto* text = R"(a "b c" 5 2.5 $1 $1-x\;y \$3 \;z ; d\\e, \" end)";
    atombuf(text);
    auto before = text_of(m_atombuf);
    std::vector<t_atom> saved(size_t(m_atombuf->count));
    atombuf_save(m_atombuf, saved.data(), 100);
    for (const auto& a : saved)
        EXPECT_TRUE(a.type == ATOM_SYMBOL || a.type == ATOM_LONG || a.type == ATOM_FLOAT);
    atombuf_replace(&m_atombuf, nullptr, int32_t(saved.size()), saved.data());
    EXPECT_EQ(text_of(m_atombuf), before);
}

TEST_F(MessageText, ArgumentsTakeThePlaceOfTheirNumbers)
{
    struct Case {
        const char* text;
        char marker;
        bool keep_unmatched;
        const char* result;
    };
    auto arguments = atoms_parsetext("x 7 2.5");
    for (auto [text, marker, keep_unmatched, result] : std::initializer_list<Case> {
             { "#0 #1 #1-vol #2a #x 5", '#', false, "x 7 7-vol 2.50a #x 5" },
             { "#3 #3-x", '#', false, "0 0-x" },
             { "#3 #3-x", '#', true, "#3 #3-x" },
             { "$1 $1-vol #1 \\$2", '#', false, "$1 $1-vol 7 \\$2" },
             { "$1 $1-vol #1 \\$2 $5", '$', false, "7 7-vol #1 2.5 0" },
             { "$5 $5-x", '$', true, "#5 #5-x" },
         }) {
        atombuf(text);
        auto before = text_of(m_atombuf);
        bool has_changed = atombuf_substargs(m_atombuf, arguments, marker, keep_unmatched);
        EXPECT_EQ(text_of(m_atombuf), result) << text;
        EXPECT_TRUE(has_changed);
    }
    atombuf("a $1");
    EXPECT_EQ(atombuf_replacepoundargs(m_atombuf, 3, arguments.data()), 0);
}

TEST_F(MessageText, ArgumentsEnterStringsToo)
{
    auto seven = as_atom(7);
    auto* string = string_new("#0 o'clock");
    t_atom a;
    atom_setobj(&a, string);
    EXPECT_TRUE(atom_substpoundarg(a, { &seven, 1 }, '#', false, true));
    ASSERT_TRUE(atomisstring(&a));
    EXPECT_STREQ(atom_getsym(&a)->name, "7 o'clock");
    EXPECT_STREQ(string_getptr(string), "#0 o'clock");
    object_free(a.o);
    object_free(string);

    atom_setobj(&a, string_new(nullptr));
    EXPECT_FALSE(atom_substpoundarg(a, { &seven, 1 }, '#', false, true));
    object_free(a.o);
}

}
