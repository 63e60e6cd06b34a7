// The kiv object's services for menus and for keys typed in patchers.
#include <gtest/gtest.h>
#include <kiv/atomarray.h>
#include <kiv/hashtab.h>
#include <kiv/window.h>

#include <string>

#include "app/kiv/kiv_menus.h"
#include "app/menus/file_menus.h"
#include "app/menus/menu_dispatch.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

t_atom send_to_kiv(const char* selector, std::initializer_list<t_atom> given)
{
    AtomList atoms(int32_t(given.size()), given.begin());
    t_atom answer = as_atom(0);
    object_method_typed(sym::kiv->thing, gensym(selector), atoms.size(), atoms.data(), &answer);
    return answer;
}

t_atom word(const char* text) { return as_atom(gensym(text)); }

TEST(KeyCommands, AreFoundByTheirContext)
{
    start_core();
    send_to_kiv("definecommand", { word("foo"), word("patching"), word("insertobj"), word("toggle") });
    auto found = send_to_kiv("lookupcommand", { word("patching"), word("foo") });
    ASSERT_EQ(found.type, ATOM_OBJECT);
    int32_t count;
    t_atom* atoms;
    atomarray_getatoms(reinterpret_cast<t_atomarray*>(found.o), &count, &atoms);
    ASSERT_EQ(count, 4);
    EXPECT_EQ(atoms[0].l, 1);
    EXPECT_EQ(atoms[1].l, 0);
    EXPECT_EQ(atoms[2].s, sym::insertobj);
    EXPECT_EQ(atoms[3].s, gensym("toggle"));
    EXPECT_EQ(send_to_kiv("lookupcommand", { word("foo"), word("patching") }).s, sym::empty);

    send_to_kiv("definecommandinstructions", { word("foo"), word("patching"), word("Makes a toggle.") });
    EXPECT_EQ(send_to_kiv("lookupcommandinstructions", { word("patching"), word("foo") }).s, gensym("Makes a toggle."));
    send_to_kiv("definecommand", { word("foo"), word("patching"), word("insertobj"), word("button") });
    EXPECT_EQ(send_to_kiv("lookupcommandinstructions", { word("patching"), word("foo") }).s, sym::empty);
}

struct Document : kiv::Object {
    static Document* make(const char* title)
    {
        if (!kiv::class_of<Document>)
            kiv::Class<Document>("listeddocument", sym::nobox)
                .attribute<&Document::title>("title")
                .attribute<&Document::visible>("visible")
                .attribute<&Document::listwindow>("listwindow");
        auto* x = kiv::make<Document>();
        x->title = gensym(title);
        x->window = static_cast<t_object*>(object_new(sym::nobox, sym::jwind, x));
        return x;
    }
    void closed() { object_free(window); }

    t_symbol* title;
    t_object* window;
    char visible = 1, listwindow = 1;
};

std::string texts(const char* menu)
{
    std::string all;
    for (auto* item : jmenu_lookup(gensym(menu))->items)
        all += std::string(item->text->name) + (is_enabled(*item) ? "|" : "?|");
    return all;
}

TEST(WindowMenu, ListsTheWindowsThatWantIt)
{
    start_core();
    std::vector<Document*> documents;
    for (auto* title : { "Waltz", "Aria & Fugue", "", "Hidden", "Unlisted" })
        documents.push_back(Document::make(title));
    documents[3]->visible = 0;
    documents[4]->listwindow = 0;
    auto* menu = jmenu_lookup(sym::windowmenu);
    MenuTarget target(documents[0]->window);
    kiv_updatemenu(menu->native);
    auto all = texts("windowmenu");
    EXPECT_EQ(all.substr(all.find("<untitled>")), "<untitled>|Aria & Fugue|Waltz|");
    EXPECT_EQ(all.substr(0, 9), "Minimize|");

    kiv_updatemenu(menu->native);
    EXPECT_EQ(texts("windowmenu"), all);
    {
        MenusOnHold hold;
        documents[0]->title = gensym("Polka");
        kiv_updatemenu(menu->native);
        EXPECT_EQ(texts("windowmenu"), all);
    }
    for (auto* d : { documents[0], documents[1] })
        object_method(d->window, sym::vis);
    EXPECT_EQ(jmenu_process(menu->items.back()->id, documents[1]->window), 0);
    EXPECT_EQ(jwind_getactive(), documents[0]->window);
    for (auto* d : documents)
        object_free(d);
}

TEST(KivMenus, ShowPreferencesAsTheyAre)
{
    start_core();
    auto snaps = [] {
        int32_t state = -1;
        jmenu_command_getstate(sym::snaptogrid, &state);
        return state;
    };
    send_to_kiv("snaptogrid", { as_atom(1) });
    EXPECT_EQ(snaps(), 1);
    send_to_kiv("snaptogrid", { as_atom(0) });
    EXPECT_EQ(snaps(), 0);

    auto* overdrive = gensym("overdrive");
    int32_t before = object_attr_getlong(sym::kiv->thing, overdrive), state = -1;
    for (int32_t on : { 1 - before, before }) {
        object_attr_setlong(sym::kiv->thing, overdrive, on);
        kiv_updatemenu(jmenu_lookup(gensym("optionsmenu"))->native);
        jmenu_command_getstate(overdrive, &state);
        EXPECT_EQ(state, on);
    }
}

// Every menu that shows the files leads back to them, also when another one was filled since.
TEST(FileMenus, KnowTheFileOfEachEntry)
{
    start_core();
    FileTree tree;
    tree.write("Tuner.kivpat", "{\"patcher\": {}}");
    static t_pathid folder;
    folder = tree.path("");
    FileMenu files("no folder of a package", [] { return folder; });
    auto* command = jcommand_new({ .name = gensym("km_files") });
    std::vector<t_jmenu*> menus;
    for (auto* name : { "km_one", "km_two" })
        menus.push_back(jmenu_new(gensym(name), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0, nullptr));
    for (int i = 0; i < 2; ++i)
        for (auto* menu : menus)
            files.fill(menu, command);
    EXPECT_EQ(hashtab_getsize(files.files()), 2);
    for (auto* menu : menus) {
        ASSERT_EQ(menu->items.size(), 1u);
        EXPECT_STREQ(menu->items[0]->text->name, "Tuner");
        auto* file = enumerated_file(files.files(), menu->items[0]->id);
        ASSERT_NE(file, nullptr);
        EXPECT_STREQ(file->name->name, "Tuner.kivpat");
        object_free(menu);
    }
    object_free(command);
}

}
