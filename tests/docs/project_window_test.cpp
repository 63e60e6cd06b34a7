// A project as the client of the project view, and its window.
#include <kiv/convenience.h>
#include <kiv/string.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "docs/project_fixture.h"
#include "docs/project_window/window.h"
#include "graphics/drawing/display.h"
#include "patcher/box/drag.h"
#include "patcher/model/patcher.h"

namespace {

class ProjectWindow : public ProjectTest {
protected:
    template<class... Args> t_word ask(const char* message, const char* name, Args... args)
    {
        auto* item = x->find_item(name);
        return object_method(x, gensym(message), item->category, x->items().index_of(item), args...);
    }

    std::string menu_of(const char* name)
    {
        int32_t count = 0;
        t_symbol** entries = nullptr;
        ask("getcontextualmenu", name, &count, &entries);
        std::string text;
        for (int32_t i = 3; i < count; ++i)
            text += std::string(i == 3 ? "" : " | ") + entries[i]->name;
        return text;
    }

    void show_window()
    {
        display_init();
        x->window().show();
        settle();
    }

    ProjectViewWindow& window() { return ProjectViewWindow::of(x); }

    void select(const char* name)
    {
        auto* item = x->find_item(name);
        object_method(window().view_box(), gensym("restoreselection"), item->category, x->items().index_of(item));
    }

    std::string details()
    {
        int32_t length = 0;
        const char* text = "";
        object_method(window().details_text(), gensym("getattrtext"), sym::text, nullptr, &length, &text);
        return text;
    }

    t_project* x = nullptr;
};

TEST_F(ProjectWindow, AnItemsMenuOffersWhatItsFilesAllow)
{
    for (auto* name : { "Song/both.txt", "shared/both.txt", "Song/own.txt", "shared/global.txt", "far/far.txt", "shared/far.txt",
             "far/only far.txt", "Song/needed.txt" })
        tree.write(name, name);
    tree.write("Song/main.kivpat", patcher_needing({ "needed.txt", "lost.txt" }));
    x = open(R"("searchpath": {"0": {"projectrelativepath": "../far", "enabled": 1}}, )"
        + contents_of({ "main.kivpat", "~both.txt", "own.txt", "~global.txt", "~far.txt", "only far.txt", "gone.txt" }));
    auto of_text = [](const std::string& scope) {
        return "Remove From Project | (Open on Project Load | " + scope + " | (Update Dependencies";
    };
    EXPECT_EQ(menu_of("both.txt"), of_text("Use Project-Local Version | Overwrite Project-Local Version"));
    EXPECT_EQ(menu_of("own.txt"), of_text("(Use Global Version | (Overwrite Project-Local Version"));
    EXPECT_EQ(menu_of("global.txt"), of_text("Create Project-Local Version | (Overwrite Project-Local Version"));
    EXPECT_EQ(menu_of("far.txt"), of_text("Use Project-Searchpath Version | Create Project-Local Version"));
    EXPECT_EQ(menu_of("only far.txt"), of_text("(Use Global Version | Create Project-Local Version"));
    EXPECT_EQ(menu_of("gone.txt"), "Remove From Project");
    EXPECT_EQ(menu_of("lost.txt"), "Include in Project");

    ask("contextualmenuresult", "main.kivpat", 4);
    EXPECT_TRUE(menu_of("main.kivpat").starts_with("Remove From Project | Don't Open on Project Load"));
    ask("contextualmenuresult", "both.txt", 5);
    EXPECT_EQ(found(x, "both.txt"), "Song/both.txt");
    EXPECT_EQ(menu_of("both.txt"), of_text("Use Global Version | (Overwrite Project-Local Version"));
    ask("contextualmenuresult", "only far.txt", 6);
    EXPECT_EQ(tree.read("Song/data/only far.txt"), "far/only far.txt");
    ask("contextualmenuresult", "needed.txt", 3);
    ask("deleteitem", "main.kivpat");
    EXPECT_TRUE(x->find_item("needed.txt") && !x->find_item("lost.txt"));

    int32_t count = -1;
    t_symbol** entries = nullptr;
    object_method(x, gensym("getcontextualmenu"), &count, 0, &count, &entries);      // no category
    EXPECT_EQ(count, 0);
}

TEST_F(ProjectWindow, DropsGoToTheCategoryOfTheirKind)
{
    for (auto* name : { "desk/a.wav", "desk/b.wav", "desk/c.wav", "desk/d.wav", "desk/more/e.txt", "shared/first.kivpat" })
        tree.write(name, "{}");
    x = open("");
    show_window();
    auto *patchers = &project_patchercategory(), *media = project_categorynamed("media");
    auto with_files = [&](const char* message, const t_projectcategory* category, int32_t index, Lines names) {
        std::vector<t_atom> atoms;
        for (auto& name : names)
            atoms.push_back(as_atom(gensym(in_tree("desk/" + name).c_str())));
        return object_method(x, gensym(message), category, index, int32_t(atoms.size()), atoms.data());
    };
    EXPECT_FALSE(with_files("candropfiles", patchers, 0, { "a.wav" }));
    EXPECT_FALSE(with_files("candropfiles", media, 0, { "a.wav", "more/e.txt" }));
    EXPECT_TRUE(with_files("candropfiles", nullptr, -1, { "a.wav" }));
    EXPECT_TRUE(with_files("dropfiles", nullptr, -1, { "a.wav", "d.wav", "more" }));
    EXPECT_TRUE(with_files("dropfiles", media, 0, { "b.wav", "c.wav" }));
    EXPECT_EQ(items(x), (Lines { "media/a.wav", "media/b.wav", "media/c.wav", "media/d.wav", "data/e.txt" }));

    auto drag = [&](const char* name, const char* role, const t_projectcategory* category, int32_t index) {
        object_method(window().view_box(), gensym("setname"), gensym(name));
        object_attr_setsym(window().view_box(), sym::dragrole, gensym(role));
        auto* dragged = jdrag_new();
        jdrag_additem(dragged, window().view_box());
        bool is_taken = object_method(x, sym::acceptsdrag, category, index, dragged, 0)
            && object_method(x, sym::dragdrop, category, index, dragged, 0);
        object_free(dragged);
        return is_taken;
    };
    EXPECT_FALSE(drag("d.wav", "audiofile", patchers, 0));
    EXPECT_TRUE(drag("d.wav", "audiofile", media, 1));
    EXPECT_TRUE(drag("first.kivpat", "patcher", nullptr, -1));
    EXPECT_EQ(items(x),
        (Lines { "patchers/first.kivpat top global", "media/a.wav", "media/d.wav", "media/b.wav", "media/c.wav", "data/e.txt" }));
}

TEST_F(ProjectWindow, ItsSearchPathsWindowEditsTheFolders)
{
    tree.write("far/deep/far.txt", "");
    x = open(contents_of({ "far.txt" }));
    display_init();
    x->show_search_paths();
    t_jpatcher* window = nullptr;
    auto find_window = [](t_jpatcher* p, void* result) -> int32_t {
        if (p->title == gensym("Project Search Paths"))
            *static_cast<t_jpatcher**>(result) = p;
        return 0;
    };
    patcher_eachdo(find_window, &window);
    ASSERT_TRUE(window);
    t_atom folder = as_atom(gensym(in_tree("far").c_str()));
    object_method(*window->boxes().begin(), gensym("setcellvalue"), sym::path, 2, 1, &folder);      // the empty last row
    object_method(window, sym::wclose);
    settle();
    EXPECT_EQ(items(x), Lines { "data/far.txt" });
}

TEST_F(ProjectWindow, ShowsDetailsAndKeepsItsProjectAlive)
{
    tree.write("Song/main.kivpat", patcher_needing({ "a&b.txt" }));
    tree.write("Song/a&b.txt", "");
    x = open(R"("viewrect": [50, 60, 320, 400], )" + contents_of({ "*main.kivpat" }));
    show_window();
    auto height_of_view = [&] {
        t_rect rect {};
        object_attr_get_rect(window().view_box(), sym::presentation_rect, &rect);
        return rect.height;
    };
    EXPECT_EQ(height_of_view(), 400);
    window().toggle_details();
    EXPECT_EQ(height_of_view(), 280);

    select("main.kivpat");
    EXPECT_TRUE(details().ends_with("Is opened on project load (currently open)<br />")) << details();
    select("a&b.txt");
    EXPECT_EQ(details(),
        "<b>a&#0038;b.txt</b><br />Kind: <i>textfile</i><br />Path: <i>" + in_tree("Song/a&#0038;b.txt")
            + "</i> (project-local)<br /><i>Implicit</i> dependency [<showparents>show parent(s)</showparents>]<br />");
    auto* main = x->find_item("main.kivpat");
    object_method(window().details_text(), gensym("action"), "showparents");
    settle();
    EXPECT_TRUE(main->is_highlighted);      // also after the refresh has restored the selection
    select("main.kivpat");
    EXPECT_FALSE(main->is_highlighted);
    EXPECT_EQ(posted(), Lines {});

    object_free(main->open_patcher);
    settle();
    ASSERT_TRUE(is_object(x));
    EXPECT_TRUE(details().ends_with("Is opened on project load<br />")) << "the patcher has closed";
    object_method(window().patcher(), sym::wclose);
    settle();
    EXPECT_FALSE(is_object(x));
}

}
