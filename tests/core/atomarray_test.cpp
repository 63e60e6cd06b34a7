// Arrays of atoms as objects.
#include "core/atoms/atomarray.h"

#include <gtest/gtest.h>
#include <kiv/memory.h>

#include <cstring>

#include "core/atoms/atom.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "support/support.h"

namespace {

class AtomArray : public testing::Test {
protected:
    void SetUp() override { start_core(); }

    static t_atomarray* array(const char* text)
    {
        auto atoms = atoms_parsetext(text);
        return atomarray_new(int32_t(atoms.size()), atoms.data());
    }
    static std::string text_of(t_atomarray* x) { return message_text(x->atoms); }
};

TEST_F(AtomArray, ChangesLikeAList)
{
    auto* x = array("a b c");
    auto atom = as_atom(5);
    EXPECT_EQ(atomarray_getindex(x, 3, &atom), -1);
    EXPECT_EQ(atom.l, 5);
    EXPECT_EQ(atomarray_chuckindex(x, 3), -1);
    EXPECT_EQ(atomarray_chuckindex(x, -1), -1);
    EXPECT_EQ(atomarray_chuckindex(x, 1), 0);
    atomarray_appendatom(x, &atom);
    EXPECT_EQ(text_of(x), "a c 5");
    atomarray_appendatoms(x, 3, x->atoms.data());
    EXPECT_EQ(text_of(x), "a c 5 a c 5");
    atomarray_setatoms(x, 2, x->atoms.data() + 1);
    EXPECT_EQ(text_of(x), "c 5");

    atomarray_clear(x);
    int32_t count = 9;
    t_atom* atoms = &atom;
    EXPECT_EQ(atomarray_getatoms(x, &count, &atoms), 0);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(atoms, nullptr);
    object_free(x);
}

TEST_F(AtomArray, IsReachedByMessages)
{
    auto atoms = atoms_parsetext("1 2.5");
    auto* x = static_cast<t_atomarray*>(object_new(sym::nobox, sym::atomarray, atoms.size(), atoms.data()));
    ASSERT_TRUE(x);
    object_method(x, gensym("appendatoms"), 1, atoms.data());
    EXPECT_EQ(object_method(x, gensym("getsize")), 3);

    int32_t count = 0;
    t_atom* values = nullptr;
    EXPECT_EQ(object_getvalueof(x, &count, &values), 0);
    EXPECT_EQ(message_text({ values, size_t(count) }), "1 2.5 1");
    sysmem_freeptr(values);
    object_free(x);
}

TEST_F(AtomArray, ShowsItsAtomsWithDoubles)
{
    auto* x = array("0.5 a");
    int32_t count = 0;
    t_atom64* wide = nullptr;
    auto* get = gensym("getatoms64");
    object_method(x, get, &count, &wide);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(wide[0].f, 0.5);
    EXPECT_EQ(wide[1].s, gensym("a"));

    auto five = as_atom(5);
    atomarray_appendatom(x, &five);
    object_method(x, get, &count, &wide);
    ASSERT_EQ(count, 3);
    EXPECT_EQ(wide[2].l, 5);

    t_atom64 precise { ATOM_FLOAT, { .f = 0.1 } };
    object_method(x, gensym("setatoms64"), 1, &precise);
    EXPECT_EQ(x->atoms[0].f, 0.1f);
    object_method(x, get, &count, &wide);
    EXPECT_EQ(wide[0].f, 0.1) << "the double is kept beside the float";
    object_free(x);
}

TEST_F(AtomArray, FreesOnlyTheObjectsThatItOwns)
{
    auto* inner = array("1");
    t_atom held { ATOM_OBJECT, { .o = inner } };
    auto* owner = atomarray_new(1, &held);
    atomarray_flags(owner, ATOMARRAY_FLAG_OWNER);
    auto* shallow = atomarray_duplicate(owner);
    auto* deep = static_cast<t_atomarray*>(object_clone(owner));

    object_free(shallow);
    EXPECT_TRUE(is_object(inner));
    ASSERT_NE(deep->atoms[0].o, inner);
    auto* copy = deep->atoms[0].o;
    EXPECT_EQ(text_of(static_cast<t_atomarray*>(copy)), "1");
    object_free(owner);
    EXPECT_FALSE(is_object(inner));
    EXPECT_TRUE(is_object(copy));
    object_free(deep);
    EXPECT_FALSE(is_object(copy));
}

TEST_F(AtomArray, GoesThroughTextWithWhatItHolds)
{
    auto* other = array("1");
    t_atom held { ATOM_OBJECT, { .o = other } };
    auto* x = atomarray_new(1, &held);      // which it does not own
    const char* json = R"([ 1, 2.5, "two words", [ 3, 4 ] ] and more)";
    EXPECT_EQ(object_method(x, gensym("deserializeblob"), strlen(json) - 9, json), 0);
    EXPECT_TRUE(is_object(other));
    ASSERT_EQ(x->atoms.size(), 4);
    EXPECT_EQ(x->atoms[2].s, gensym("two words"));
    auto* inner = x->atoms[3].o;
    ASSERT_TRUE(atomisatomarray(&x->atoms[3]));

    t_handle text = nullptr;
    EXPECT_EQ(object_method(x, gensym("serializeblob"), &text), 0);
    EXPECT_STREQ(text->data, R"([ 1, 2.5, "two words", [ 3, 4 ] ])");
    sysmem_freehandle(text);

    EXPECT_NE(object_method(x, gensym("deserializeblob"), 0, "[ 5, "), 0);
    EXPECT_EQ(x->atoms.size(), 4);
    object_free(x);
    EXPECT_FALSE(is_object(inner)) << "the text's objects came with it";
    object_free(other);
}

}
