// What can be set on an object comes back when it is made again from its dictionary, as by Undo, Duplicate and Paste.
#include "patcher/document/saved_attributes.h"

#include <gtest/gtest.h>
#include <kiv/convenience.h>

#include <fstream>
#include <map>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/classes/object_data.h"
#include "patcher/cords/patchline.h"
#include "support/changed_boxes.h"
#include "support/first_classes.h"
#include "support/folders.h"
#include "support/support.h"

namespace {

using Texts = std::map<std::string, std::string>;

Texts changed_values(t_object* x)
{
    for (auto* name : settable_attributes(x))
        change(x, name);
    Texts values;
    for (auto* name : settable_attributes(x))
        values[name->name] = text_of(x, name);
    return values;
}

// The original has gone when the other patcher is made, as after a cut.
t_jpatcher* made_again(t_jpatcher* p)
{
    auto* d = dictionary_new();
    p->write(d);
    object_free(p);
    t_atom argument = as_atom(static_cast<t_object*>(d));
    auto* again = t_jpatcher::create({ &argument, 1 });
    object_free(d);
    return again;
}

std::string lost(const Texts& values, t_object* x)
{
    std::string names;
    for (auto& [name, text] : values)
        if (text_of(x, gensym(name.c_str())) != text)
            names += (names.empty() ? "" : " ") + name;
    return names;
}

t_jpatcher* patcher_with_a_cord()
{
    auto* p = t_jpatcher::create({});
    auto *source = add_box(p, gensym("button")), *destination = add_box(p, gensym("button"));
    EXPECT_EQ(jpatcher_connectboxes(source, p, 0, destination, 0, -1, 0), 0);
    return p;
}

const Texts meant_to_be_lost {
    // Where it comes from, and how it stands at present.
    { "jpatcher", "arguments dirty filename filepath fileversion ishelpfile name rect savefilepath vol" },
    { "jpatchline", "defpaintmethod straightthresh wiretap_info" },      // how it is edited and watched at present
    { "jweb", "enablefind patcher_title patcher_title_prefix" },         // set by the documentation window
    { "markup", "listenermessage" },                                     // for its "listener", an object
    { "print", "popup" },                                                // a help of the moment
    { "slider", "valueof" },                                             // a parameter tells what it begins with
};

// The patcher in a "bpatcher" is among them: once all is changed, it is embedded.
TEST(SavedAttributes, ComeBackForEveryClass)
{
    start_core();
    display_init();
    Texts all_lost;
    for (auto* name : classes_of_the_program()) {
        if (name == gensym("s") || name == gensym("v"))      // short for "send" and "value", whose entries have an argument
            continue;
        SCOPED_TRACE(name->name);
        auto* p = t_jpatcher::create({});
        auto* b = add_box(p, name);
        ASSERT_TRUE(b);
        auto* x = object_of(b);
        auto* class_name = object_classname(x);
        EXPECT_TRUE(is_for_tool_windows(name) || class_name != sym::jbogus);
        auto of_box = x == b ? Texts() : changed_values(b), of_object = changed_values(x);
        p = made_again(p);
        ASSERT_EQ(p->box_count(), 1);
        b = p->first_box();
        EXPECT_EQ(object_classname(object_of(b)), class_name);
        EXPECT_EQ(lost(of_box, b), "");
        if (auto names = lost(of_object, object_of(b)); !names.empty() && !is_for_tool_windows(name))
            all_lost[class_name->name] = names;
        object_free(p);
    }
    auto* p = patcher_with_a_cord();
    auto of_cord = changed_values(p->first_line());
    p = made_again(p);
    all_lost["jpatchline"] = lost(of_cord, p->first_line());
    object_free(p);
    EXPECT_EQ(all_lost, meant_to_be_lost);
    posted();
}

// The head of that file tells whoever writes a document by hand what it may hold.
TEST(SavedAttributes, OfPatchersAndCordsAreDescribedWithTheirDefaults)
{
    start_core();
    std::ifstream file(in_source_folder("src/patcher/document/write.cpp"));
    Texts rows;
    for (std::string line; std::getline(file, line) && line.starts_with("//");)
        if (line.starts_with("// \""))
            rows[line.substr(4, line.find('"', 4) - 4)] += line + "  ";
    auto* p = patcher_with_a_cord();
    for (auto* x : { static_cast<t_object*>(p), p->first_line() })
        for (auto* a : shared_attributes_of(x)) {
            if (!object_attr_getlong(a, sym::save))
                continue;
            auto usual = text_of(a, sym::default_);
            auto& row = rows[a->name->name];
            EXPECT_NE(row.find(usual.empty() || usual == "\"\"" ? a->name->name : "  " + usual + "  "), row.npos)
                << "The head of src/patcher/document/write.cpp lacks " << a->name->name << " with its default " << usual;
        }
    object_free(p);
}

}
