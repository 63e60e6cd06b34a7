// Prototypes: which files count, and what dropping one on a box does.
#include "patcher/settings/prototypes.h"

#include <gtest/gtest.h>
#include <kiv/convenience.h>

#include <filesystem>

#include "core/atoms/known_symbols.h"
#include "patcher/box/box.h"
#include "patcher/box/drag.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/patcher_text.h"
#include "support/support.h"

namespace {

TEST(ObjectPrototypes, AreFoundByClassAndNameAndNeverByAnOrdinarySearch)
{
    start_core();
    FileTree files;
    files.write("loose.kivproto", "{}");
    files.write("lamp/Red.txt", "#P old;");
    files.write("lamp/Red.kivproto", R"({"box": {"kivclass": "lamp"}})");
    files.write("lamp/Old.txt", "#P old;");
    files.write("lamp/Broken.kivproto", "{");
    files.write("lamp/bulb/Dim.kivproto", "{}");
    files.write("bare/picture.png", "");
    std::filesystem::create_directory_symlink(files.name, files.name + "/lamp/circle");
    prototype_addfolder(files.path(""));

    int32_t count = 0;
    t_atom* names = nullptr;
    t_pathid folder = 0;
    EXPECT_EQ(-1, objectprototype_getclassnames(gensym("bare"), &folder, &count, &names));
    EXPECT_EQ(0, objectprototype_getclassnames(gensym("lamp"), &folder, &count, &names));
    EXPECT_EQ(3, count);
    sysmem_freeptr(names);
    EXPECT_TRUE(prototype_exists(gensym("bulb"), gensym("Dim")));
    EXPECT_FALSE(prototype_exists(gensym("circle"), gensym("loose")));

    t_dictionary* d = nullptr;
    t_binbuf* text = nullptr;
    EXPECT_EQ(0, objectprototype_readdictionary(gensym("Red"), nullptr, &d));
    EXPECT_TRUE(dictionary_hasentry(d, sym::box));
    object_free(d);
    EXPECT_NE(0, objectprototype_readdictionary(gensym("Broken"), gensym("lamp"), &d));
    EXPECT_EQ(-1, objectprototype_readdictionary(gensym("Old"), gensym("lamp"), &d));
    EXPECT_FALSE(d);
    EXPECT_EQ(0, objectprototype_readbinbuf(gensym("lamp"), gensym("Old"), &text));
    object_free(text);

    char name[2048] = "Fader.kivproto";
    EXPECT_TRUE(prototype_exists(sym::slider, gensym("Fader")));
    EXPECT_NE(0, locatefile_extended(name, &folder, nullptr, nullptr, 0));
}

struct DraggedFile : kiv::Object {
    t_symbol* get_name() { return name; }
    t_symbol* name;
    t_symbol* role = sym::prototype;
};

TEST(ObjectPrototypes, OneThatIsDroppedReplacesTheBoxAndKeepsItsPlaceAndCordsInOneStep)
{
    start_core();
    FileTree files;
    files.write("slider/Aged.txt", "#P user slider 5 5 30 90;");
    files.write("slider/Damaged.kivproto", "{");
    prototype_addfolder(files.path(""));
    kiv::Class<DraggedFile>("testdraggedfile", sym::nobox)
        .raw<&DraggedFile::get_name>("getname")
        .attribute<&DraggedFile::role>("dragrole");
    auto* p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    object_attr_setlong(p, sym::locked, 0);
    auto* number = static_cast<t_jbox*>(newobject_sprintf(p, "@kivclass number @patching_rect 40 200 50 22"));
    auto* slider = static_cast<t_jbox*>(newobject_sprintf(p, "@kivclass slider @patching_rect 40 30 20 100"));
    jpatcher_connectboxes(slider, p, 0, number, 0, -1, 0);
    auto before = contents_as_text(p);
    EXPECT_STREQ("_menus_wonderwheel_box_prototypes", jbox_getcirclemenuquery(slider));

    auto* file = kiv::make<DraggedFile>();
    auto* drag = jdrag_new();
    jdrag_additem(drag, file);
    auto drop = [&](const char* name, t_jbox* b) {
        file->name = gensym(name);
        bool is_accepted = drag->is_accepted_by(b, nullptr);
        if (is_accepted)
            object_method(b, sym::dragdrop, drag, nullptr, nullptr, 0.0, 0.0);
        return is_accepted;
    };
    EXPECT_FALSE(drop("Horizontal.kivproto", number));
    EXPECT_FALSE(drop("Heading.kivproto", slider));
    drop("Damaged.kivproto", slider);
    EXPECT_EQ(before, contents_as_text(p));

    for (auto [name, width] : { std::pair("/somewhere/Horizontal.kivproto", 160), { "Aged", 30 } }) {
        auto other = [&] { return p->boxes()[p->boxes()[0] == number]; };
        ASSERT_TRUE(drop(name, other()));
        ASSERT_EQ(2u, p->boxes().size());
        t_rect place = *jbox_rect(other(), sym::patching_rect);
        EXPECT_TRUE(place.x == 40 && place.y == 30 && place.width == width) << name;
        ASSERT_EQ(1u, p->lines().size());
        EXPECT_EQ(other(), p->lines()[0]->box1);
        object_method(object_attr_getobj(p, sym::controller), sym::undo);
        EXPECT_EQ(before, contents_as_text(p));
    }
    for (void* x : std::initializer_list<void*> { drag, file, p })
        object_free(x);
}

}
