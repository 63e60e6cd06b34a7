// The bars, tabs, search and drawer of a patcher's window.
#include "patcherview/view/frame.h"

#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/eventcontext.h>
#include <kiv/jpatcher.h>

#include <string>
#include <utility>
#include <vector>

#include "app/menus/menu_model.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "graphics/images/surface.h"
#include "patcherview/bars/drawer.h"
#include "patcherview/bars/tab_action_menu.h"
#include "patcherview/bars/tabs.h"
#include "patcherview/bars/toolbar.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/search.h"
#include "support/events.h"
#include "support/support.h"
#include "system/events/main_queue.h"
#include "ui/windows/window_object.h"

namespace {

// Shows one tool, whatever is chosen.
struct SmallController : kiv::Object {
    t_symbol* first_tab() { return tabs; }
    void select_tab(t_symbol* name)
    {
        activeviewname = name;
        object_method(view, sym::opendrawerwithpatcherview, tool);
    }
    t_object *view = nullptr, *tool = nullptr, *activeview = nullptr;
    t_symbol *tabs = gensym("Tool"), *activeviewname = nullptr;
    int32_t drawerwidth = 320;
};

// Stands behind a view: as its owner, its "findmaster", or a window that belongs to it.
struct Companion : kiv::Object {
    static Companion* make()
    {
        if (!kiv::class_of<Companion>)
            kiv::Class<Companion>("test.companion", sym::nobox)
                .raw<&Companion::show_find>("showfind")
                .raw<&Companion::find_next>("findnextclicked")
                .raw<&Companion::vis>("vis")
                .raw<&Companion::invis>("invis")
                .raw<&Companion::supply>("test.supply")
                .on<&Companion::take>("test.take")
                .on<&Companion::turn>("test.turn");
        return kiv::make<Companion>();
    }
    void show_find(int32_t* answer) { *answer = allows_find; }
    void find_next() { heard += "next "; }
    void vis() { heard += "vis "; }
    void invis() { heard += "invis "; }
    void turn(t_symbol* name, kiv::Atoms, t_atom* answer)
    {
        heard += std::to_string(jcommand_lookup(name)->state) + " ";
        *answer = as_atom(7);
    }
    void supply(int32_t* count, t_tabmenuitem** items, t_symbol** header)
    {
        *count = 2;
        *header = gensym("See also");
        *items = static_cast<t_tabmenuitem*>(sysmem_newptr(2 * sizeof **items));
        (*items)[0] = { gensym("first"), sym::patcher, nullptr };
        (*items)[1] = { gensym("metro"), sym::object, gensym("Ticks") };
    }
    void take(t_symbol*, kiv::Atoms words, t_atom*)
    {
        for (auto& word : words)
            heard += std::string(word.s->name) + " ";
    }
    int32_t allows_find = 0;
    std::string heard;
};

class Frames : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        display_init();
        patcher = new_patcher();
        patcher->locked = 0;
    }
    void TearDown() override
    {
        object_free(patcher);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    static t_jpatcher* new_patcher() { return static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr)); }
    static t_jbox* box(t_jpatcher* p, const char* text)
    {
        return static_cast<t_jbox*>(newobject_sprintf(p, "@kivclass newobj @text \"%s\"", text));
    }
    t_jpatcher* subpatcher(const char* text, bool is_tabbed)
    {
        auto* p = static_cast<t_jpatcher*>(box(patcher, text)->object);
        object_attr_setchar(p, sym::tabbed, is_tabbed);
        jbox_orderbefore(as_box(p->box), nullptr);
        return p;
    }
    void open()
    {
        patcher->vis();
        view = as_view(patcher->first_view());
    }
    juce::Rectangle<int> window_area() { return as_jwind(view->window)->window->area(); }
    std::string tab_names()
    {
        return view->frame->tabs() ? view->frame->tabs()->getTabNames().joinIntoString(" ").toStdString() : "";
    }

    t_jpatcher* patcher = nullptr;
    t_patcherview* view = nullptr;
};
using DisplayedFrames = Frames;

TEST_F(DisplayedFrames, BarsComeAndGoAroundACanvasThatStays)
{
    open();
    const juce::Rectangle canvas(100, 100, 640, 480);
    auto settles_at = [&](int top, int height) {
        return comes_about([&] {
            return window_area().getY() == top && window_area().getHeight() == height
                && view->canvas->getScreenBounds() == canvas;
        });
    };
    EXPECT_TRUE(settles_at(100, 526));
    int items = view->frame->toolbar()->getNumItems();
    object_attr_setchar(view, sym::toolbarvisible, 0);
    object_attr_setchar(view, sym::statusbarvisible, 0);
    EXPECT_TRUE(settles_at(100, 480));
    object_attr_setchar(view, gensym("bookmarksbarvisible"), 1);
    object_attr_setchar(view, sym::toolbarvisible, 1);
    EXPECT_TRUE(settles_at(74, 532));
    EXPECT_EQ(view->frame->toolbar()->getNumItems(), items);
    view->invis();
    object_attr_setchar(view, sym::statusbarvisible, 1);
    view->vis();
    EXPECT_TRUE(settles_at(74, 552));
}

TEST_F(Frames, EveryToolbarItemHasAnIconAndACaption)
{
    auto* command = jtoolbar_lookup(sym::patcherwindow)->items.back()->command;
    juce::ScopedValueSetter<t_symbol*> has_only_a_label(command->caption, nullptr);
    open();
    for (auto* id :
        { "patcherwindow", "kivwindow", "inspectorwindow", "defaultswindow", "explorerwindow", "docwindow", "refbarwindow" }) {
        object_attr_setsym(view, sym::toolbarid, gensym(id));
        ASSERT_EQ(size_t(view->frame->toolbar()->getNumItems()), jtoolbar_lookup(gensym(id))->items.size() + 1);      // the gap
        for (auto* item : view->frame->toolbar()->items())
            EXPECT_TRUE(item->hasIcon() && item->captionText().isNotEmpty()) << item->name()->name;
    }
}

TEST_F(Frames, AnUnknownToolbarIsLeftOut)
{
    patcher->toolbarid = gensym("no_such_toolbar");
    open();
    object_attr_setchar(view, sym::toolbarvisible, 1);
    EXPECT_FALSE(view->frame->toolbar() || view->toolbarvisible);
    EXPECT_EQ(view->canvas->getHeight(), 480);
}

TEST_F(Frames, TabsFollowTheirPatchers)
{
    auto *one = subpatcher("p one", true), *two = subpatcher("p two", true), *three = subpatcher("p three", false);
    patcher->title = gensym("root");
    open();
    EXPECT_EQ(tab_names(), "root one two");
    auto* kept = two->first_view();
    two->vis();
    object_attr_setchar(three, sym::tabbed, 1);
    object_attr_setlong(patcher, sym::showrootpatcherontab, 0);
    object_free(one->box);
    EXPECT_EQ(tab_names(), "two three");
    EXPECT_EQ(view->current_tab(), kept);
    object_free(two->box);
    object_attr_setchar(three, sym::tabbed, 0);
    EXPECT_EQ(tab_names(), "");
    EXPECT_EQ(three->view_count(), 0);
    EXPECT_TRUE(view->frame->isParentOf(view->canvas.get()) && view->canvas->isVisible());
    EXPECT_EQ(object_attr_getobj(view->window, sym::commandtarget), view);
}

TEST_F(Frames, HidingTheRootsTabIsUndoneOnTheTabThatIsLeft)
{
    subpatcher("p one", true);
    auto* two = subpatcher("p two", true);
    patcher->title = gensym("root");
    open();
    for (bool is_on_root : { true, false }) {
        if (!is_on_root)
            two->vis();
        auto hide = atoms_of(sym::showrootpatcherontab, 1, 0);
        controller_of(patcher)->set_patcher_attribute(sym::setpatcherattr, hide);
        ASSERT_EQ(tab_names(), "one two");
        auto* history = controller_of(view->current_tab()->patcher);
        EXPECT_EQ(history->undo(), 0);
        EXPECT_EQ(tab_names(), "root one two");
        EXPECT_EQ(history->redo(), 0);
        EXPECT_EQ(tab_names(), "one two");
        EXPECT_EQ(history->undo(), 0);
        patcher->vis();
    }
}

TEST_F(Frames, AnErrorThatNobodyCanSeeIsPostedAndDismissed)
{
    auto* tab = subpatcher("p tab", true);
    open();
    jpatcher_adderror(tab, nullptr, "it broke", nullptr, 0, nullptr);
    EXPECT_EQ(posted(), std::vector<std::string> { "it broke" });
    EXPECT_TRUE(tab->errors.empty() && patcher->errors.empty());
}

TEST_F(Frames, ASearchWrapsAndForgetsFreedBoxes)
{
    auto *a = box(patcher, "pack 1"), *b = box(patcher, "pack 2");
    box(patcher, "r Grüße");
    open();
    auto can_step = [&] { return object_method(view, sym::updatecommand, sym::findnext, nullptr) != 0; };
    object_method(view, sym::executefind, "gRÜ");
    sched_servicequeue();
    EXPECT_TRUE(can_step());
    object_method(view, sym::executefind, "packet");
    sched_servicequeue();
    EXPECT_FALSE(can_step());
    object_method(view, sym::executefind, "pack");
    sched_servicequeue();
    EXPECT_TRUE(can_step());
    auto after = [&](t_symbol* message) {
        object_method(view, message);
        return view->canvas->selectedBoxes();
    };
    auto first = after(sym::findnextclicked), last = after(sym::findnextclicked);
    EXPECT_TRUE(first.size() == 1 && last.size() == 1 && first != last);
    EXPECT_EQ(after(sym::findnextclicked), first);
    EXPECT_EQ(after(sym::findprevclicked), last);
    object_free(a);
    sched_servicequeue();
    EXPECT_EQ(after(sym::findselectallclicked), std::vector { b });
    EXPECT_EQ(view->canvas->getHeight(), 480 - 26);
    after(sym::finddoneclicked);
    EXPECT_EQ(view->canvas->getHeight(), 480);
}

TEST_F(Frames, AMatchInAPatcherThatItsBoxShowsSelectsThatBox)
{
    auto* holder = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass bpatcher @embed 1"));
    auto* inside = static_cast<t_jpatcher*>(holder->object);
    ASSERT_TRUE(inside);
    box(inside, "pack 1");
    open();
    object_method(view, sym::executefind, "pack");
    sched_servicequeue();
    object_method(view, sym::findresults2clicked, 0.0, 0.0);
    EXPECT_EQ(view->canvas->selectedBoxes(), std::vector { holder });
}

TEST_F(Frames, TheParentsMenuListsTheOutermostFirst)
{
    auto* inner = subpatcher("p inner", false);
    patcher->name = gensym("[outer]");
    inner->vis();
    auto* item = jtoolbar_lookup(sym::patcherwindow)->items[0];
    for (int i = 0; i < 2; ++i)
        object_method(inner->first_view(), sym::toolbarclick, item);
    ASSERT_EQ(item->menu->items.size(), 2u);
    EXPECT_STREQ(item->menu->items[0]->text->name, "outer");
    jmenu_process(item->menu->items[0]->id, as_view(inner->first_view())->window);
    EXPECT_EQ(patcher->view_count(), 1);
}

TEST_F(Frames, TheDrawerWidensTheWindowUntilItsButtonClosesIt)
{
    kiv::Class<SmallController>("small_controller", sym::nobox)
        .raw<&SmallController::first_tab>("getfirsttab")
        .raw<&SmallController::select_tab>("selecttab")
        .attribute<&SmallController::tabs>("tabs")
        .attribute<&SmallController::activeview>("activeview")
        .attribute<&SmallController::activeviewname>("activeviewname")
        .attribute<&SmallController::drawerwidth>("drawerwidth");
    open();
    auto* tool = new_patcher();
    auto arguments = atoms_of(static_cast<t_object*>(tool), sym::empty);
    auto* controller = kiv::make<SmallController>();
    controller->view = view;
    controller->tool = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
    object_free(std::exchange(view->drawercontroller, controller));
    auto press_button = [&] { view->frame->toolbar()->itemNamed(gensym("togglesidebar"))->choose({}); };
    press_button();
    object_method(view, sym::opendrawerwithpatcherview, sym::opendrawerwithpatcherview);      // as plug-ins do: it only opens
    EXPECT_EQ(window_area().getWidth(), 640 + 6 + 320);
    EXPECT_EQ(as_view(controller->tool)->canvas->getWidth(), 320);
    view->frame->drawer()->setWantedWidth(350);
    EXPECT_EQ(controller->drawerwidth, 350);
    EXPECT_EQ(view->canvas->getWidth(), 610);
    press_button();
    EXPECT_FALSE(view->frame->drawer());
    EXPECT_EQ(window_area(), juce::Rectangle(100, 100, 640, 526));

    controller->drawerwidth = 0;      // as settings may still have it
    press_button();
    const int least = as_view(controller->tool)->canvas->getWidth();
    EXPECT_GT(least, 100);
    as_jwind(view->window)->window->setBounds(200, 150, 150, 300);
    EXPECT_LE(as_view(controller->tool)->canvas->getWidth(), 150);
    EXPECT_EQ(controller->drawerwidth, least);
    press_button();
    EXPECT_GT(window_area().getWidth(), 50);
    press_button();

    t_rect wanted { 200, 150, 500, 300 }, now {};
    object_attr_set_rect(view, sym::rect, &wanted);
    object_attr_get_rect(view, sym::rect, &now);
    EXPECT_EQ(rounded(now), rounded(wanted));
    object_free(tool);
}

TEST_F(Frames, ALockedViewLendsItsFindBarToItsFindMasterWhileThatIsThere)
{
    patcher->locked = 1;
    open();
    auto* master = Companion::make();
    auto shows_bar = [&] {
        object_method(view, gensym("command"), sym::find, 0, nullptr);
        return view->frame->isFindBarVisible();
    };
    EXPECT_FALSE(shows_bar());
    object_attr_setobj(view, sym::findmaster, master);
    EXPECT_FALSE(shows_bar());
    master->allows_find = 1;
    EXPECT_TRUE(shows_bar());
    object_method(view, gensym("command"), sym::findnext, 0, nullptr);
    EXPECT_EQ(master->heard, "next ");
    object_attr_setobj(view, sym::findmaster, nullptr);
    EXPECT_FALSE(view->frame->isFindBarVisible());
    object_attr_setobj(view, sym::findmaster, master);
    EXPECT_TRUE(shows_bar());
    object_free(master);
    EXPECT_FALSE(view->findmaster);
    EXPECT_FALSE(view->frame->isFindBarVisible());
}

TEST_F(Frames, ADialSendsItsCommandAtEachStepAndStopsAtItsEnds)
{
    t_symbol *name = gensym("test.turn"), *items[] { name, gensym("test.nobody") };
    auto* owner = Companion::make();
    gensym("test.turned")->thing = owner;
    jcommand_new({ .name = name, .target = gensym("test.turned"), .flags = JCOMMAND_DIAL });
    patcher->toolbarid = toolbar_new(gensym("test.dials"), items, 0)->id;
    open();
    EXPECT_FALSE(view->frame->toolbar()->itemNamed(items[1]));
    auto* dial = view->frame->toolbar()->itemNamed(name);
    auto at = [&](float y) {
        auto now = juce::Time::getCurrentTime();
        return juce::MouseEvent(
            juce::Desktop::getInstance().getMainMouseSource(), { 5, y }, {}, 0, 0, 0, 0, 0, dial, dial, now, {}, now, 1, true);
    };
    dial->mouseDown(at(10));
    for (float y : { 40.0f, 10.0f, -190.0f, -180.0f }) {
        dial->updateState(true);      // as in an active window
        dial->mouseDrag(at(y));
    }
    EXPECT_EQ(owner->heard, "0 30 127 117 ");

    object_attr_setobj(view, sym::owner, owner);
    EXPECT_EQ(object_method(view, gensym("command"), name, 0, nullptr), 7);
    view->owner = gensym("test.turned")->thing = nullptr;
    object_free(owner);
}

TEST_F(Frames, TemporaryWindowsFollowTheProgramUntilTheViewIsHidden)
{
    open();
    auto* window = Companion::make();
    object_method(view, gensym("addtempwindow"), window);
    for (int32_t flag : { 0, 1 })
        object_method(view, sym::processactive, flag);
    view->invis();
    object_method(view, sym::processactive, 1);
    EXPECT_EQ(window->heard, "invis vis ");
    object_free(window);
}

TEST_F(Frames, TheImageOfABoxIsFourTimesItsSizeAndLeavesTheViewAsItWas)
{
    auto* b = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass newobj @text print @patching_rect 900 700 60 20"));
    open();
    view->canvas->selectOnly(*view->canvas->getComponentForObject(b));
    t_rect area = b->patching_rect, seen = view->canvas->visibleArea();
    auto* picture = reinterpret_cast<t_jsurface*>(object_method(view, gensym("getboximage"), b, &area));
    ASSERT_TRUE(picture);
    auto image = picture->image;
    jgraphics_surface_destroy(picture);
    EXPECT_EQ(image.getBounds(), juce::Rectangle(int(4 * area.width), int(4 * area.height)));
    int w = image.getWidth(), h = image.getHeight();
    for (auto [x, y] : { std::pair(1, h / 2), { w - 2, h / 2 }, { w / 2, 1 }, { w / 2, h - 2 } })
        EXPECT_GT(image.getPixelAt(x, y).getAlpha(), 128) << "the box doesn't reach " << x << ", " << y;
    EXPECT_EQ(view->zoom(), 1);
    EXPECT_EQ(view->canvas->visibleArea().x, seen.x);
    EXPECT_EQ(view->canvas->selectedBoxes(), std::vector { b });
}

TEST_F(DisplayedFrames, TheTabMenuOffersWhatTheOwnerSupplies)
{
    // Chooses the last item of the menu that is open.
    struct Chooser : juce::Timer {
        void timerCallback() override
        {
            for (int key : { juce::KeyPress::upKey, juce::KeyPress::returnKey })
                if (auto* menu = juce::Component::getCurrentlyModalComponent())
                    menu->keyPressed(juce::KeyPress(key));
        }
    } chooser;
    open();
    auto* owner = Companion::make();
    view->owner = owner;
    auto* menu = jmenu_lookup(sym::tab_actionmenu);
    auto* command = jcommand_new({ .name = gensym("test.take"), .enumeration_message = gensym("test.supply") });
    jmenu_appendcommand(command, menu);
    chooser.startTimer(1);
    patcherview_showtabactionmenu(view, 200, 200);
    EXPECT_EQ(owner->heard, "metro object ");
    jmenu_removecommand(menu, command);
    object_free(std::exchange(view->owner, nullptr));
}

TEST_F(DisplayedFrames, EventsNameTheirWindowAlsoOnATabAndInANewNativeWindow)
{
    auto* tab = subpatcher("p tab", true);
    open();
    tab->vis();
    for (auto* words : { "flags notitle", "exec" })
        object_method_parse(patcher, sym::window, words, nullptr);
    {
        CanvasEvent event(*as_view(tab->first_view())->canvas, EVENTVARIANT_MOUSE);
        EXPECT_EQ(eventcontext_get()->object, view->window);
    }
    EventScope scope(EventScope::MOUSE, *view->frame->toolbar());
    EXPECT_EQ(eventcontext_get()->object, view->window);
}

}
