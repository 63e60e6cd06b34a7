// The bars, tabs, search and drawer of a patcher's window.
#include "patcherview/view/frame.h"

#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/jpatcher.h>

#include <string>
#include <vector>

#include "app/menus/menu_model.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/display.h"
#include "patcherview/bars/drawer.h"
#include "patcherview/bars/tabs.h"
#include "patcherview/bars/toolbar.h"
#include "patcherview/canvas/canvas.h"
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
    int32_t drawerwidth = 150;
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
    box(patcher, "print");
    open();
    object_method(view, sym::executefind, "pack");
    sched_servicequeue();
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

TEST_F(Frames, TheDrawerWidensTheWindowOnceAndKeepsItsWidth)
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
    for (int i = 0; i < 2; ++i)
        view->frame->toolbar()->itemNamed(sym::opendrawerwithpatcherview)->choose({});
    EXPECT_EQ(window_area().getWidth(), 640 + 6 + 150);
    EXPECT_EQ(as_view(controller->tool)->canvas->getWidth(), 150);
    view->frame->drawer()->setSize(200, 10);
    EXPECT_EQ(controller->drawerwidth, 200);
    EXPECT_EQ(view->canvas->getWidth(), 590);
    object_free(tool);
}

}
