// Which of an object's messages are documented, and under which name its class is.
#include "files/search/class_reference.h"

#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/convenience.h>

#include <cstring>
#include <string>
#include <utility>

#include "core/text/atom_text.h"
#include "files/search/object_names.h"
#include "support/support.h"

namespace {

struct Documented : kiv::Object {
    static Documented* make(const char* help_name, int32_t signal_inlets);

    void nothing() { }
    void get_help_name(char* name) { std::strcpy(name, help_name); }
    int32_t count_signal_inlets() { return signal_inlets; }
    void keep(t_symbol* selector, kiv::Atoms atoms) { kept = selector->name + (' ' + atoms_text(atoms, ATOM_TEXT_COMMAS)); }

    const char* help_name;
    int32_t signal_inlets;
    std::string kept;
};

Documented* Documented::make(const char* help_name, int32_t signal_inlets)
{
    start_core();
    if (!kiv::class_of<Documented>) {
        kiv::Class<Documented> c("testdocumented", sym::nobox);
        for (auto* name :
            { "set", "int", "bang", "clear", "signal", "preset", "help", "old", "rare", "getstate", "rebuild_geometry" })
            c.on<&Documented::nothing>(name);
        for (auto* name : { "dblclick", "mousedown", "paint", "plugged" })
            c.raw<&Documented::nothing>(name);
        c.raw<&Documented::get_help_name>("helpname").raw<&Documented::count_signal_inlets>("nsiginlets");
        c.on<&Documented::keep>("newfilebrowser");
        auto mark = [&](const char* message, const char* attribute, t_symbol* type, const char* value) {
            object_addattr_parse(class_getmethod_object(c.get(), gensym(message)), attribute, type, 0, value);
        };
        mark("old", "obsolete", sym::long_, "1");
        mark("mousedown", "undocumented", sym::long_, "1");
        mark("plugged", "documentable", sym::long_, "1");
        mark("rare", "undocumentedfor", sym::symbol, "third plain");
    }
    auto* x = kiv::make<Documented>();
    x->help_name = help_name;
    x->signal_inlets = signal_inlets;
    return x;
}

TEST(ClassReference, FlagsAndMarksSelectTheMessages)
{
    const struct {
        const char* help_name;
        int32_t signal_inlets, flags;
        const char* messages;
    } cases[] = {
        { "plain", 0, REFPAGE_STRICT, "bang int clear getstate newfilebrowser rebuild_geometry set " },
        { "other", 1, 0, "bang int clear getstate help newfilebrowser rare rebuild_geometry set signal " },
        { "plain", 0, 1 | REFPAGE_EVENTS, "bang int clear dblclick getstate newfilebrowser plugged rebuild_geometry set " },
        { "plain", 0, 3, "bang int clear newfilebrowser rebuild_geometry set " },
        { "plain", 0, 3 | REFPAGE_SPECIAL_GRAPHICS | REFPAGE_KEEP_STATE, "int clear getstate newfilebrowser set " },
        { "plain", 0, 3 | REFPAGE_SPECIAL_CLEAR_AND_BANG, "int newfilebrowser rebuild_geometry set " },
        { "plain", 0, 3 | 0x8 | 0x20 | 0x80 | REFPAGE_ONLY_SPECIAL, "bang clear getstate " },
        { "plain", 0, 3 | 0x10 | 0x40 | REFPAGE_ONLY_SPECIAL, "bang rebuild_geometry " },
    };
    for (auto& c : cases) {
        auto* x = Documented::make(c.help_name, c.signal_inlets);
        std::string names;
        for (auto* entry : documented_messages(x, c.flags))
            names += entry->selector->name + std::string(" ");
        EXPECT_EQ(c.messages, names) << c.flags;
        object_free(x);
    }
    EXPECT_TRUE(posted().empty());
}

TEST(ClassReference, TheWalkTakesEachSelectorOnceAndLeavesOutTheLastEntry)
{
    auto* x = Documented::make("plain", 0);
    t_messlist first { gensym("a") }, twin { gensym("a") }, last { gensym("b") };
    t_messlist* entries[] = { &first, &twin, &last };
    t_linklist* list = nullptr;
    EXPECT_EQ(-1, object_refpage_collectmethods(nullptr, x, nullptr, 3, 0, &list));
    EXPECT_EQ(0, object_refpage_collectmethods(nullptr, x, entries, 1, 0, &list));
    EXPECT_EQ(nullptr, list);
    EXPECT_EQ(0, object_refpage_collectmethods(nullptr, x, entries, 3, 0, &list));
    EXPECT_EQ(1, linklist_getsize(list));
    EXPECT_EQ(&first, linklist_getindex(list, 0));
    object_free(list);
    object_free(x);
}

TEST(ClassReference, NamesAndQueries)
{
    auto* x = Documented::make("plain", 0);
    for (auto [name, documented_as] : { std::pair("jpatcher", "patcher"), { "gate", "gate" }, { "+", "plus" } })
        EXPECT_STREQ(documented_as, object_refpage_getdocname(gensym(name))->name);
    EXPECT_EQ(nullptr, object_refpage_getspecialname(x));
    object_addattr_parse(x, "parameter_enable", sym::long_, 0, "1");
    EXPECT_EQ(gensym("paraminspector"), object_refpage_getspecialname(x));

    auto* kiv_object = std::exchange(sym::kiv->thing, x);
    classname_openquery("a b");
    sym::kiv->thing = kiv_object;
    EXPECT_EQ("newfilebrowser @default_query, \"ezquery text contains a b\"", x->kept);
    object_free(x);
}

}
