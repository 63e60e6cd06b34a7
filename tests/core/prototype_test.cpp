// What objects begin with: their class's defaults, the dictionary that a constructor takes, and values from dictionaries.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>

#include <set>
#include <sstream>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/hooks.h"
#include "core/text/atom_text.h"
#include "support/support.h"

namespace {

std::string text_of(t_dictionary* d)
{
    int32_t argc = 0;
    t_atom* argv = nullptr;
    if (dictobj_dictionarytoatoms(d, &argc, &argv) != 0)
        return "";
    auto text = atoms_text({ argv, size_t(argc) }, ATOM_TEXT_PLAIN);
    sysmem_freeptr(argv);
    return text;
}

t_dictionary* dictionary(const char* text)
{
    t_dictionary* d = nullptr;
    dictobj_dictionaryfromstring(&d, text, false, nullptr);
    return d;
}

// An object that is made from a dictionary, and records that dictionary.
struct Lamp : kiv::Object {
    static inline std::string begun;
    static inline t_object* bound;

    static Lamp* create(kiv::Atoms atoms)
    {
        auto* d = object_dictionaryarg(int32_t(atoms.size()), atoms.data());
        begun = text_of(d);
        bound = sym::hash_D->thing;
        return kiv::make<Lamp>();
    }
    static void take_arguments(t_dictionary* d, t_symbol* name, int32_t argc, t_atom* argv)
    {
        EXPECT_EQ(name, gensym("lamp"));
        dictionary_appendatoms(d, gensym("arguments"), argc, argv);
    }

    float color[4];
    int32_t size[3];
    int32_t on;
};

class Prototypes : public testing::Test {
protected:
    Prototypes()
    {
        start_core();
        static bool is_there = false;
        if (std::exchange(is_there, true))
            return;
        kiv::Class<Lamp> c("lamp", sym::nobox);
        c.attribute<&Lamp::color>("color")
            .about({ .style = "rgba", .default_value = "0.5 0.5 0.5 1." })
            .attribute<&Lamp::size>("size")
            .attribute<&Lamp::on>("on")
            .about({ .style = "onoff", .user_default = "1" })
            .raw<&Lamp::take_arguments>("stdargs");
        c.get()->flags |= CLASS_FLAG_DICTIONARY | CLASS_FLAG_UI;
    }

    static Lamp* make(std::vector<t_atom> atoms)
    {
        return static_cast<Lamp*>(object_new_typed(sym::nobox, gensym("lamp"), int32_t(atoms.size()), atoms.data()));
    }
    static std::string value(Lamp* lamp, const char* name)
    {
        ReceivedAtoms atoms([&](auto* argc, auto* argv) { object_attr_getvalueof(lamp, gensym(name), argc, argv); });
        return atoms_text({ atoms.argv, size_t(atoms.argc) });
    }
};

// "a : 1 b : 2 3" as { "a : 1", "b : 2 3" }: the order of a class's defaults is the same in every run, but not fixed.
std::set<std::string> entries(const std::string& text)
{
    std::set<std::string> found;
    std::istringstream words(text);
    std::string word, entry, last;
    while (words >> word) {
        if (word == ":") {
            if (!entry.empty())
                found.insert(entry);
            entry = last + " :";
            last.clear();
            continue;
        }
        if (!last.empty())
            entry += " " + last;
        last = word;
    }
    found.insert(entry + " " + last);
    return found;
}

TEST_F(Prototypes, BeginWithTheDefaultsOfTheClass)
{
    auto* lamp = make(atoms_parsetext("1 two @on 0 @size 4 5 6"));
    ASSERT_TRUE(lamp);
    EXPECT_EQ(entries(Lamp::begun), entries("on : 0 color : 0.5 0.5 0.5 1. arguments : 1 two size : 4 5 6"));
    EXPECT_NE(Lamp::bound, nullptr);
    EXPECT_EQ(sym::hash_D->thing, nullptr);
    object_free(lamp);

    // A dictionary that is given stays the caller's, and gets what it lacks.
    auto* given = dictionary("on : 0 text : x");
    lamp = make({ as_atom(static_cast<t_object*>(given)) });
    EXPECT_EQ(entries(Lamp::begun), entries("on : 0 text : x color : 0.5 0.5 0.5 1."));
    EXPECT_EQ(Lamp::bound, given);
    EXPECT_EQ(entries(text_of(given)), entries(Lamp::begun));
    object_free(given);
    object_free(lamp);

    // The user's defaults count more than the class's.
    auto former = hooks.default_value;
    hooks.default_value = [](t_object* holder, t_symbol* class_name, t_symbol* attribute, t_atom* value) {
        *value = as_atom(7);
        return !holder && class_name == gensym("lamp") && attribute == gensym("on");
    };
    given = dictionary("a : 1");
    dictionary_prototype_withdefaults(given, kiv::class_of<Lamp>);
    EXPECT_EQ(entries(text_of(given)), entries("a : 1 on : 7 color : 0.5 0.5 0.5 1."));
    hooks.default_value = former;
    object_free(given);
}

TEST_F(Prototypes, ExchangeValuesWithAttributes)
{
    auto* lamp = make({});
    auto* d = dictionary("here : 1 2 3 on : 1");
    EXPECT_EQ(dictionary_getattribute(d, gensym("here"), gensym("size"), lamp), 0);
    EXPECT_EQ(value(lamp, "size"), "1 2 3");
    EXPECT_EQ(dictionary_getattribute(d, gensym("on"), gensym("on"), lamp), 0);
    EXPECT_EQ(lamp->on, 1);
    EXPECT_EQ(dictionary_getattribute(d, gensym("color"), gensym("color"), lamp), 0);      // from the class
    EXPECT_EQ(value(lamp, "color"), "0.5 0.5 0.5 1.");
    EXPECT_EQ(dictionary_getattribute(d, gensym("missing"), gensym("on"), lamp), -1);

    dictionary_clear(d);
    EXPECT_EQ(dictionary_appendattribute(d, gensym("a"), gensym("on"), lamp), 0);
    EXPECT_EQ(dictionary_appendattribute(d, gensym("b"), gensym("size"), lamp), 0);
    EXPECT_EQ(dictionary_appendattribute(d, gensym("c"), gensym("missing"), lamp), -1);
    EXPECT_EQ(text_of(d), "a : 1 b : 1 2 3");
    EXPECT_FALSE(dictionary_entryisatomarray(d, gensym("a")));
    object_free(d);
    object_free(lamp);
}

// Pasting a value: the entry of the same name, else the first whose shape fits.
TEST_F(Prototypes, TakeTheValueThatFits)
{
    struct {
        const char* attribute;
        const char* offered;
        int32_t result;
        const char* then;
    } cases[] = {
        { "size", "a : 9 9 9 size : 1 2 3", 0, "1 2 3" },
        { "size", "a : x y z b : 1 2 c : 4 5. 6 d : 7 8 9", 0, "4 5 6" },
        { "color", "a : 255 0 0 255 b : 1. 0. 0. 1.", 0, "1. 0. 0. 1." },
        { "color", "a : 2. 0. 0. 1.", -1, "0. 0. 0. 0." },
        { "on", "a : 7 b : 1", 0, "1" },
        { "on", "a : 1.", -1, "0" },
        { "missing", "a : 1", -1, "" },
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.offered);
        auto* lamp = make({});
        auto* d = dictionary(c.offered);
        EXPECT_EQ(object_attr_setfromdictionary(d, lamp, gensym(c.attribute)), c.result);
        EXPECT_EQ(value(lamp, c.attribute), c.then);
        object_free(d);
        object_free(lamp);
    }
}

}
