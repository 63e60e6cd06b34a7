// A document goes on as it was once another one from another folder is open: it finds and writes its own files, and its abstractions
// come back whole.
#include <gtest/gtest.h>
#include <kiv/dictobj.h>
#include <kiv/loader.h>

#include <algorithm>
#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/containers/dictionary.h"
#include "graphics/drawing/display.h"
#include "params/hub/hub.h"
#include "patcher/box/box.h"
#include "patcherview/editing/controller.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

using Texts = std::vector<std::string>;

class SecondDocument : public testing::Test {
protected:
    SecondDocument()
    {
        start_core();
        display_init();
        // An abstraction sends a value when it is loaded, and has a parameter.
        tree.write("first/plus.kivpat", R"({"patcher": {"boxes": [
            {"box": {"kivclass": "newobj", "id": "start", "text": "loadbang"}},
            {"box": {"kivclass": "newobj", "id": "value", "text": "int 7"}},
            {"box": {"kivclass": "outlet", "id": "out"}},
            {"box": {"kivclass": "number", "id": "amount", "parameter_enable": 1,
                "saved_attribute_attributes": {"valueof": {"parameter_longname": "Amount"}}}}],
            "lines": [{"patchline": {"source": ["start", 0], "destination": ["value", 0]}},
                {"patchline": {"source": ["value", 0], "destination": ["out", 0]}}]}})");
        tree.write("first/document.kivpat", R"({"patcher": {"locked": 0, "boxes": [
            {"box": {"kivclass": "newobj", "id": "plus", "text": "plus"}},
            {"box": {"kivclass": "newobj", "id": "print", "text": "print"}},
            {"box": {"kivclass": "newobj", "id": "dict", "text": "dict second.document"}},
            {"box": {"kivclass": "newobj", "id": "sound", "text": "buffer~ second.document.sound 10"}}],
            "lines": [{"patchline": {"source": ["plus", 0], "destination": ["print", 0]}}]}})");
        tree.write("second/document.kivpat", R"({"patcher": {"boxes": []}})");
        for (std::string folder : { "first", "second" })
            tree.write(folder + "/own.json", R"({"from": ")" + folder + "\"}");
        first = static_cast<t_jpatcher*>(fileload("document.kivpat", tree.path("first")));
        second = fileload("document.kivpat", tree.path("second"));
        EXPECT_EQ(posted(), Texts { "7" });
    }
    ~SecondDocument()
    {
        object_free(first);
        object_free(second);
        path_setdefault(0);
    }

    t_jbox* box(const char* id) { return first->box_by_id(gensym(id)); }
    t_jbox* abstraction(size_t index = 0)
    {
        for (auto* b : first->boxes())
            if (is_patcher(b->object) && index-- == 0)
                return b;
        return nullptr;
    }
    void edit(const char* message, std::vector<t_atom> atoms)
    {
        object_method_typed(controller_of(first), gensym(message), int32_t(atoms.size()), atoms.data(), nullptr);
    }
    // The long names in the document's hub.
    Texts parameters()
    {
        Texts names;
        for (auto* p : static_cast<t_param_hub*>(param_hub_get(first, 1))->copy_of(&t_param_set::params))
            names.push_back(p->longname.load()->name);
        std::ranges::sort(names);
        return names;
    }

    FileTree tree;
    t_jpatcher* first;
    t_object* second;
};

TEST_F(SecondDocument, LeavesTheFirstItsAbstractions)
{
    EXPECT_EQ(parameters(), Texts { "Amount" });
    edit("removeobjects", { as_atom(static_cast<t_object*>(abstraction())) });
    EXPECT_EQ(abstraction(), nullptr);
    controller_of(first)->undo();
    ASSERT_TRUE(abstraction());
    EXPECT_EQ(posted(), Texts {});      // it starts before it has its cords to others: these have heard it already
    EXPECT_EQ(parameters(), Texts { "Amount" });

    edit("duplicate", { as_atom(static_cast<t_object*>(abstraction())), as_atom(static_cast<t_object*>(box("print"))) });
    ASSERT_TRUE(abstraction(1));
    EXPECT_EQ(posted(), Texts { "7" });      // the load bang of what is new comes when it has its cords
    EXPECT_EQ(parameters(), (Texts { "Amount", "Amount[1]" }));

    edit("entertext", { as_atom(static_cast<t_object*>(abstraction())), as_atom(0), as_atom(gensym("plus 3")) });
    EXPECT_TRUE(abstraction(1));
    EXPECT_EQ(posted(), Texts { "7" });
    EXPECT_EQ(parameters().size(), 2u);
}

TEST_F(SecondDocument, GivesTheNameOfASoundBack)
{
    auto* name = gensym("second.document.sound");
    auto* sound = box("sound")->object;
    EXPECT_EQ(name->thing, sound);
    auto* copy = fileload("document.kivpat", tree.path("first"));
    EXPECT_NE(name->thing, sound);
    object_free(copy);
    EXPECT_EQ(name->thing, sound);
    EXPECT_EQ(posted(), Texts { "7" });
}

TEST_F(SecondDocument, LeavesTheFirstItsFiles)
{
    EventContext context(EVENTCONTEXT_UI, second);      // somebody outside lets it do all this
    auto* dict = box("dict")->object;
    auto send = [&](const char* message, const char* file) {
        t_atom name = as_atom(gensym(file));
        typedmess(dict, gensym(message), 1, &name);
    };
    send("read", "own.json");
    auto* contents = dictobj_findregistered_retain(gensym("second.document"));
    t_symbol* from = nullptr;
    dictionary_getsym(contents, gensym("from"), &from);
    EXPECT_STREQ(from->name, "first");
    dictobj_release(contents);
    send("write", "new.json");
    send("write", "inner/new.json");      // there is no such folder
    t_atom name = as_atom(gensym("new.wav"));
    typedmess(box("sound")->object, gensym("write"), 1, &name);
    EXPECT_NE(tree.read("first/new.wav"), "");
    EXPECT_NE(tree.read("first/new.json"), "");
    EXPECT_EQ(tree.read("second/new.json"), "");
    EXPECT_EQ(posted().size(), 1u);
}

}
