// The explorer and its two browsers, without a window: filtering, choosing, and making the box.
#include "dataview/browsers/explorer.h"

#include <gtest/gtest.h>
#include <kiv/convenience.h>

#include "core/object/object_range.h"
#include "dataview/browsers/icon_palette.h"
#include "dataview/browsers/title_order.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/components/box_component.h"
#include "patcherview/view/view.h"
#include "support/own_process.h"
#include "support/patcher_text.h"
#include "support/support.h"

namespace {

TEST(ExplorerFilter, WantsAKindAndThenTheNameOrTheDigest)
{
    start_core();
    using enum ExplorerFilter::Kind;
    struct {
        unsigned kinds;
        const char *text, *name, *digest;
        t_word flags;
        bool is_wanted;
    } cases[] = {
        { 1 << ALL, "m", "Metro", "", 0, true },
        { 1 << ALL, "m", "a.m", "", 0, true },
        { 1 << ALL, "m", "random", "makes", 0, false },
        { 1 << ALL, "DO", "random", "", 0, true },
        { 1 << ALL, "sine", "cycle~", "A Sine", OBJDATA_AUDIO, true },
        { 1 << MESSAGES, "sine", "cycle~", "A Sine", OBJDATA_AUDIO, false },
        { 1 << AUDIO | 1 << VIDEO, "", "film", "", OBJDATA_VIDEO, true },
        { 1 << FACES, "", "gate", "", 0, false },
        { 1 << PATCHERS, "", "mine.kivpat", "", OBJDATA_QUERIED, true },
        { 1 << PATCHERS, "", "hello.kivpat", "", OBJDATA_QUERIED, false },
    };
    for (auto& c : cases) {
        ExplorerFilter filter { c.kinds, c.text };
        EXPECT_EQ(c.is_wanted, ExplorerFilter::accepts(&filter, gensym(c.name), gensym(c.digest), c.flags, nullptr)) << c.name;
    }
}

TEST(TitleOrder, CountsTheNumbersOfASeries)
{
    start_core();
    EXPECT_TRUE(doctitle_compare(gensym("Tutorial 2: b"), gensym("Tutorial 10: a")));
    EXPECT_FALSE(doctitle_compare(gensym("Tutorial 10: a"), gensym("Tutorial 2: b")));
    EXPECT_FALSE(doctitle_compare(gensym("Tutorial 2"), gensym("Tutorial 10")));
    EXPECT_TRUE(doctitle_compare(nullptr, gensym("a")));
}

struct FileSource : kiv::Object {
    void execute(int32_t* count, t_symbol*** names, t_symbol***)
    {
        *count = 1;
        *names = static_cast<t_symbol**>(sysmem_newptr(sizeof **names));
        **names = gensym("my <voice>.kivpat");
    }
    void get_label(t_symbol** label) { *label = gensym("Files"); }
};

struct Exploring : testing::Test {
    Exploring()
    {
        start_core();
        display_init();
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        object_attr_setlong(patcher, sym::locked, 0);
        auto words = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, words.data()));
    }
    ~Exploring() override
    {
        object_free(explorer);
        EXPECT_FALSE(is_object(shown));
        object_free(patcher);
        object_attr_setlong(sym::kiv->thing, sym::explorer_tab, 1);
    }

    void open()
    {
        explorer = static_cast<Explorer*>(static_cast<t_object*>(object_new(sym::box, sym::explorer)));
        shown = reinterpret_cast<t_object*>(object_method(explorer, sym::show, 1));
        object_attr_setobj(explorer, sym::ownerpatcherview, view);
    }
    t_jbox* box(const char* class_name, const char* text = nullptr)
    {
        for (auto* b : reinterpret_cast<t_jpatcher*>(object_attr_getobj(shown, sym::patcher))->boxes())
            if (object_classname(b) == gensym(class_name) && (!text || object_attr_getsym(b, sym::text) == gensym(text)))
                return b;
        return nullptr;
    }
    void command(const char* name)
    {
        t_atom unread;
        object_method_typed(explorer, gensym(name), 0, nullptr, &unread);
    }
    t_jbox* choose(t_jbox* browser, const char* name)
    {
        auto before = patcher->boxes();
        object_attr_setsym(browser, sym::selectedname, gensym(name));
        command("makeone");
        for (auto* b : patcher->boxes())
            if (std::ranges::find(before, b) == before.end())
                return b;
        return nullptr;
    }

    t_jpatcher* patcher;
    t_object *view, *shown = nullptr;
    Explorer* explorer = nullptr;
};

TEST_F(Exploring, TheChosenObjectStandsAtThePointAndIsUndoneInOneStep)
{
    open();
    object_method(explorer, sym::settarget, view, 120.0, 80.0);
    auto* gate = choose(box("iconpalette"), "gate");
    ASSERT_TRUE(gate);
    EXPECT_EQ(sym::gate, object_classname(object_of(gate)));
    t_rect place = *jbox_rect(gate, sym::patching_rect);
    EXPECT_TRUE(place.x == 120 && place.y == 80);

    command("viewbyname");
    EXPECT_FALSE(box("iconpalette"));
    auto* slider = choose(box("obc"), "slider");
    EXPECT_EQ(sym::slider, object_classname(slider));
    EXPECT_NE(120, jbox_rect(slider, sym::patching_rect)->x);
    object_method(object_attr_getobj(patcher, sym::controller), sym::undo);
    EXPECT_EQ(std::vector { gate }, patcher->boxes());

    object_free(view);
    EXPECT_FALSE(choose(box("obc"), "gate"));
}

TEST_F(Exploring, ItsPaneTellsWhatTheObjectDoesAndWhyItIsNotMade)
{
    open();
    auto pane = [&] {
        auto* saved = dictionary_new();
        object_method(box("markup"), gensym("appendtodictionary"), saved);
        const char* text = "";
        dictionary_getstring(saved, sym::text, &text);
        std::string shown = text;
        object_free(saved);
        return shown;
    };
    object_attr_setsym(box("iconpalette"), sym::selectedname, sym::gate);
    EXPECT_NE(std::string::npos, pane().find(objdata_entry(sym::gate)->digest->name)) << pane();
    as_view(view)->locked = 1;
    object_notify(box("iconpalette"), sym::action, sym::makeone);      // a double click
    EXPECT_EQ(0, patcher->box_count());
    EXPECT_NE(std::string::npos, pane().find("locked")) << pane();
}

TEST_F(Exploring, TextsKindsAndCategoriesNarrowWhatIsCounted)
{
    if (has_run_in_own_process())      // its source must be the first of all
        return;
    kiv::Class<FileSource>("testfilesource", sym::nobox)
        .raw<&FileSource::execute>("execute")
        .raw<&FileSource::get_label>("getlabel");
    explorer_addquerykind(kiv::make<FileSource>());
    open();
    command("viewbyname");
    auto count = [&] { return object_method(box("obc"), sym::count); };
    auto all = count();
    object_notify(box("searchentry"), sym::searchtext, gensym("loadb"));
    EXPECT_EQ(1, count());
    object_attr_setsym(box("obc"), sym::selectedname, gensym("loadbang"));
    object_notify(box("searchentry"), sym::searchtext, gensym("nothing like it"));
    EXPECT_EQ(0, count());
    EXPECT_EQ(sym::empty, explorer->selected_name());
    object_notify(box("searchentry"), sym::searchtext, sym::empty);
    object_method(box("obc"), sym::disclosecategory, gensym("Timing"));
    auto timing = count();
    EXPECT_TRUE(timing > 0 && timing < 10);

    object_notify(box("textbutton", "Files ▼"), sym::mouseup, nullptr);
    EXPECT_EQ(1, count());
    choose(box("obc"), "my <voice>.kivpat");
    EXPECT_NE(std::string::npos, contents_as_text(patcher).find(R"(\"my <voice>\")"));
    for (auto& line : posted())
        EXPECT_EQ(std::string::npos, line.find("parsing")) << line;

    object_notify(box("textbutton", "All"), sym::mouseup, nullptr);
    EXPECT_EQ(timing, count());
    object_method(box("obc"), sym::disclosecategory, sym::empty);
    EXPECT_EQ(all, count());
}

TEST_F(Exploring, ArrowKeysWalkThroughIconsAndHeaders)
{
    auto* palette = static_cast<IconPalette*>(newobject_sprintf(patcher, "@kivclass iconpalette @xsize 50 @ysize 0"));
    EXPECT_EQ(1, palette->ysize);
    object_method(palette, sym::performfilter, nullptr, nullptr, 0, 0, nullptr);
    palette->categories[0].entries.resize(5);
    IconGrids grids(*palette);
    grids.layOut(170);
    using Key = juce::KeyPress;
    constexpr int header = IconPalette::Place::header;
    struct {
        int key;
        IconPalette::Place place;
    } steps[] = { { Key::downKey, { 0, header } }, { Key::downKey, { 0, 0 } }, { Key::leftKey, { 0, 0 } },
        { Key::rightKey, { 0, 1 } }, { Key::rightKey, { 0, 2 } }, { Key::rightKey, { 0, 2 } }, { Key::downKey, { 0, 4 } },
        { Key::downKey, { 1, header } }, { Key::upKey, { 0, 3 } }, { Key::upKey, { 0, 0 } } };
    for (auto& step : steps) {
        EXPECT_TRUE(grids.keyPressed(Key(step.key)));
        EXPECT_EQ(step.place, palette->selection) << &step - steps;
    }
    EXPECT_EQ(palette->categories[0].entries[0].action, palette->selectedname);
}

struct ActionListener : kiv::Object {
    void notify(t_symbol*, t_symbol* message, void*, t_symbol* data) { heard = message == sym::action ? data : heard; }
    t_symbol* heard = nullptr;
};

TEST_F(Exploring, ADetailsBoxShowsItsLinksInEveryViewWhileItHasATitle)
{
    auto* details =
        newobject_sprintf(patcher, "@kivclass details @button1 Help help @button2 Page page @patching_rect 0 0 200 90");
    kiv::Class<ActionListener>("testactionlistener", sym::nobox).raw<&ActionListener::notify>("notify");
    auto* listener = kiv::make<ActionListener>();
    object_attach_byptr_register(listener, details, sym::box);
    object_free(view);
    object_method_parse(details, sym::show, "gate", nullptr);

    auto words = atoms_of(static_cast<t_object*>(patcher), sym::empty);
    auto* later = as_view(object_new_typed(sym::nobox, sym::patcherview, 2, words.data()));
    auto* component = later->canvas->getComponentForObject(static_cast<t_jbox*>(details))->containedComponent();
    auto* second = dynamic_cast<juce::Button*>(component->getChildComponent(1));
    ASSERT_TRUE(second->isVisible());
    EXPECT_FALSE(component->getChildComponent(2)->isVisible());
    second->onClick();
    EXPECT_EQ(gensym("page"), listener->heard);
    object_method_parse(details, sym::show, "", nullptr);
    EXPECT_FALSE(second->isVisible());
    object_free(listener);
}

}
