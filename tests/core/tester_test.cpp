// The built-in classes for trying out attributes and messages.
#include <gtest/gtest.h>
#include <kiv/attribute.h>
#include <kiv/dictionary.h>

#include "core/atoms/atom.h"
#include "core/text/atom_text.h"
#include "support/support.h"

namespace {

using Lines = std::vector<std::string>;

class ObexTest : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        posted();
    }

    // Makes an object with its attributes given as text, as in "@attrint 5".
    static t_object* made(const char* name, const char* arguments)
    {
        auto atoms = atoms_parsetext(arguments);
        return static_cast<t_object*>(object_new_typed(sym::nobox, gensym(name), int32_t(atoms.size()), atoms.data()));
    }
    static std::string value(void* x, const char* attribute)
    {
        int32_t count = 0;
        t_atom* atoms = nullptr;
        object_attr_getvalueof(x, gensym(attribute), &count, &atoms);
        auto text = atoms_text({ atoms, size_t(count) });
        sysmem_freeptr(atoms);
        return text;
    }
    static Lines said(void* x, const char* message)
    {
        auto atoms = atoms_parsetext(message);
        typedmess(x, atoms[0].s, int32_t(atoms.size() - 1), atoms.data() + 1);
        return posted();
    }
};

TEST_F(ObexTest, IsMadeFromADictionary)
{
    EXPECT_EQ(object_new(sym::nobox, gensym("obex_tester"), sym::empty, 0, nullptr), nullptr);

    auto* x = made("obex_tester", "@attrchar 7 @attrsym hello");
    ASSERT_TRUE(x);
    for (auto [attribute, text] : std::initializer_list<std::pair<const char*, const char*>> { { "attrchar", "7" },
             { "attrint", "0" }, { "attrfloat", "27." }, { "attrsym", "hello" }, { "attrintarray", "10 20 30" },
             { "attratomarray", "wacky 2 39. stuff" } })
        EXPECT_EQ(value(x, attribute), text) << attribute;
    object_free(x);
}

TEST_F(ObexTest, AttributesTakeWhatWasStickyWhenTheyWereAdded)
{
    auto* x = made("obex_tester", "");
    auto described = [&](const char* attribute, const char* name) -> std::string {
        int32_t count = 0;
        t_atom* atoms = nullptr;
        auto* a = object_attr_get(x, gensym(attribute));
        if (!object_attr_get(a, gensym(name)))
            return "none";
        object_attr_getvalueof(a, gensym(name), &count, &atoms);
        auto text = atoms_text({ atoms, size_t(count) }, ATOM_TEXT_PLAIN);
        sysmem_freeptr(atoms);
        return text;
    };
    EXPECT_EQ(described("attrint", "category"), "group1");
    EXPECT_EQ(described("attrsym", "category"), "group2");
    EXPECT_EQ(described("attrintarray", "category"), "none");
    EXPECT_EQ(described("attrintarray", "anotherthing"), "so damn sticky");
    EXPECT_EQ(described("attratomarray", "anotherthing"), "none");
    EXPECT_EQ(described("attratomarray", "squigglestuff"), "74 0.5 1.5 symbol some more text");
    object_free(x);
}

TEST_F(ObexTest, TellsWhatReachesIt)
{
    auto* x = made("obex_tester", "");
    EXPECT_EQ(said(x, "gimme 1 2"), Lines { "obex tester gimme: ac 2" });
    EXPECT_EQ(said(x, "int 5"), Lines { "obex tester int 5" });
    EXPECT_EQ(said(x, "float 2.5"), Lines { "obex tester float 2.500000" });
    EXPECT_EQ(said(x, "symbol a"), Lines { "obex tester symbol a" });
    EXPECT_EQ(said(x, "whatever a"), Lines { "obex tester anything: whatever" });

    auto seven = as_atom(7);
    t_atom result;
    EXPECT_EQ(object_method_typed(x, gensym("gimmeback"), 1, &seven, &result), 0);
    EXPECT_EQ(result.l, 49);
    object_method_typed(x, gensym("gimmeback"), 0, nullptr, &result);
    EXPECT_EQ(result.l, -1);

    posted();
    said(x, "complete");
    EXPECT_EQ(object_method(x, sym::bang), 0);
}

TEST_F(ObexTest, ASubclassCallsItsSuperclass)
{
    auto* x = made("obex_tester_subclass", "@attrint 3");
    ASSERT_TRUE(x);
    EXPECT_STREQ(object_classname(x)->name, "obex_tester_subclass");
    EXPECT_EQ(value(x, "anotherattrint"), "93");
    EXPECT_EQ(value(x, "attrint"), "3");

    object_method(x, sym::int_, 5);
    EXPECT_EQ(posted(),
        (Lines { "SUBCLASS int 5", "SUBCLASS calling super int", "obex tester int 5", "SUBCLASS calling fakebang",
            "obex tester bang" }));
    EXPECT_EQ(said(x, "float 1"), Lines { "obex tester float 1.000000" });
    object_free(x);
}

}
