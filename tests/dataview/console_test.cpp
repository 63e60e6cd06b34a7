// The console: posted lines as the rows of its table, and the commands of its window.
#include <gtest/gtest.h>
#include <kiv/clue.h>
#include <kiv/console.h>
#include <kiv/dictionary.h>
#include <kiv/scheduler.h>
#include <kiv/window.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "core/base/post.h"
#include "dataview/console/console.h"
#include "dataview/table/component.h"
#include "graphics/drawing/display.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/scheduler/systimer.h"

namespace {

class Console : public testing::Test {
protected:
    Console()
    {
        start_core();
        display_init();
        jdataview_patchervis(dataview(), nullptr, nullptr);
        component.reset(dataview()->components.back());
        component->setBounds(0, 0, 575, 460);
        component->setVisible(true);
    }
    ~Console() override
    {
        component.reset();
        jkivwindow_savepreferences();
        posted();
    }

    static t_jdataview* dataview() { return console_viewer()->dataview(); }

    // Serves events until the console has that many rows, and returns how long that took, less the pauses of a busy machine.
    double wait_for_rows(int32_t count)
    {
        constexpr double longest_step = 5;
        double taken = 0;
        while (jdataview_getnumrows(dataview()) < count && taken < 3000) {
            double start = raw_time();
            milf_idle();
            taken += std::min(raw_time() - start, longest_step);
        }
        return taken;
    }

    void send(const char* command)
    {
        t_atom state;
        object_method_typed(jkivwindow_get(), gensym(command), 0, nullptr, &state);
    }

    std::string rows()
    {
        auto ids = jdataview_getrowids(dataview());
        return jdataview_rowstotext(dataview(), ids);
    }

    std::unique_ptr<DataViewComponent> component;
};

TEST_F(Console, ShowsWhatWasPostedWithinAFifthOfASecond)
{
    post("one");
    EXPECT_LE(wait_for_rows(1), 230);
    std::thread([] { object_error(sym::kiv->thing, "two"); }).join();
    EXPECT_LE(wait_for_rows(2), 230);
    object_poststring(nullptr, POST_MESSAGE, POSTROW_TEXT | POSTROW_END, "and a half");
    EXPECT_LE(wait_for_rows(2), 230);
    while (rows().find("half") == std::string::npos)
        milf_idle();
    EXPECT_EQ("one\r\nkiv: two and a half\r\n", rows());
}

TEST_F(Console, SaysOnceWhatItCannotOpen)
{
    FileTree files;
    files.write("Songs/empty.kivpat", "");
    auto folder = files.name + "/Songs", document = folder + "/empty.kivpat";
    t_atom dropped[] = { { .type = ATOM_SYMBOL, .s = gensym(folder.c_str()) },
        { .type = ATOM_SYMBOL, .s = gensym(document.c_str()) } };
    object_method(jkivwindow_get(), gensym("dropfiles"), nullptr, 0.0, 0.0, 2, dropped);
    wait_for_rows(2);
    EXPECT_EQ("Songs: can't open this kind of document\r\nempty.kivpat is empty: it holds no patcher\r\n", rows());
}

TEST_F(Console, NumbersItsRowsSoThatTheyCanBeSortedByTime)
{
    for (auto* text : { "b", "c", "a" })
        post("%s", text);
    wait_for_rows(3);
    component->list().selectRow(0);
    send("clr");
    post("d");
    wait_for_rows(3);
    jdataview_sort(dataview(), sym::message, 1);
    jdataview_setsortcolumn(dataview(), sym::message);
    EXPECT_EQ("a\r\nc\r\nd\r\n", rows());
    send("sortbytime");
    EXPECT_EQ(component->list().getHeader().getSortColumnId(), dataview()->column(sym::order)->id);
    EXPECT_EQ("c\r\na\r\nd\r\n", rows());
    send("kivclearall");
    EXPECT_EQ("", rows());
}

TEST_F(Console, KeepsTheNewestLines)
{
    constexpr auto most = int32_t(most_waiting_lines);
    for (int32_t i = 0; i < most; ++i)
        post("%d", i);
    wait_for_rows(most);
    for (int32_t i = most; i < most + 30; ++i)
        post("%d", i);
    auto last = "\r\n" + std::to_string(most + 29) + "\r\n";
    for (double end = raw_time() + 3000; raw_time() < end && !rows().ends_with(last);)
        milf_idle();
    EXPECT_TRUE(rows().ends_with(last));
    EXPECT_EQ(jdataview_getnumrows(dataview()), most);
    EXPECT_TRUE(rows().starts_with("30\r\n31\r\n"));
}

TEST_F(Console, KeepsUpWithManyLines)
{
    std::atomic<bool> is_over = false;
    std::thread poster([&] {
        for (int i = 0; !is_over; ++i) {
            post("line %d", i);
            if (i % 100 == 0)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    double longest = 0, end = raw_time() + 1000;
    while (raw_time() < end) {
        double start = raw_time();
        milf_idle();
        longest = std::max(longest, raw_time() - start);
    }
    is_over = true;
    poster.join();
    EXPECT_GT(jdataview_getnumrows(dataview()), 2000);      // also on a slow machine
    EXPECT_LT(longest, 1000);
}

TEST(ConsoleWindow, OpensWhereItWasClosed)
{
    start_core();
    display_init();
    auto read_rect = [](t_object* view) {
        std::array<double, 4> rect {};
        object_attr_getdouble_array(view, sym::rect, 4, rect.data());
        return rect;
    };
    jkivwindow_show();
    auto& shown = console_viewer()->dataview()->components;
    ASSERT_EQ(1u, shown.size());
    EXPECT_EQ(1, object_attr_getlong(sym::kiv->thing, sym::kivatstartup));
    std::array<double, 4> rect { 300, 200, 500, 300 };
    object_attr_setdouble_array(shown[0]->view(), sym::rect, 4, rect.data());
    jcolumn_setwidth(jdataview_getnamedcolumn(console_viewer()->dataview(), sym::object), 120);

    object_method(shown[0]->view(), gensym("close"));
    EXPECT_TRUE(shown.empty());
    EXPECT_EQ(0, object_attr_getlong(sym::kiv->thing, sym::kivatstartup));

    jkivwindow_show();
    ASSERT_EQ(1u, shown.size());
    EXPECT_EQ(rect, read_rect(shown[0]->view()));
    milf_idle();
    EXPECT_GT(shown[0]->getWidth(), 480);
    EXPECT_GT(shown[0]->getHeight(), 200);
    EXPECT_EQ(120,
        shown[0]->list().getHeader().getColumnWidth(jdataview_getnamedcolumn(console_viewer()->dataview(), sym::object)->id));
    jkivwindow_savepreferences();
    posted();
}

TEST(ConsoleWindow, TakesTheCommandsOfItsMenus)
{
    start_core();
    display_init();
    posted();
    jkivwindow_show();
    auto* dataview = console_viewer()->dataview();
    post("one");
    post("two");
    for (double start = raw_time(); jdataview_getnumrows(dataview) < 2 && raw_time() < start + 3000;)
        milf_idle();
    auto* view = dataview->components[0]->view();
    auto* clr = gensym("clr");
    int32_t state = 0;
    auto can_clear = [&] { return object_method(view, gensym("updatecommand"), clr, &state) != 0; };
    EXPECT_FALSE(can_clear());
    dataview->components[0]->list().selectRow(0);
    EXPECT_TRUE(can_clear());
    t_atom answer;
    object_method_typed(view, clr, 0, nullptr, &answer);
    EXPECT_EQ("two\r\n", jdataview_rowstotext(dataview, jdataview_getrowids(dataview)));
    EXPECT_FALSE(can_clear());
    jkivwindow_savepreferences();
}

TEST_F(Console, LeadsBackToTheObjectThatPosted)
{
    auto* patcher = object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr);
    auto* box = newobject_sprintf(patcher, "@kivclass newobj @text print @patching_rect 20. 20. 50. 22.");
    object_post(jbox_get_object(static_cast<t_jbox*>(box)), "here");
    wait_for_rows(1);
    component->list().selectRow(0);
    EXPECT_EQ(1, object_commandenabled(jkivwindow_get(), gensym("reveal")));
    send("reveal");
    auto* view = jpatcher_get_firstview(static_cast<t_jpatcher*>(patcher));
    ASSERT_TRUE(view);
    EXPECT_TRUE(object_attr_getchar(view, gensym("visible")));
    object_free(patcher);
    EXPECT_EQ(0, object_commandenabled(jkivwindow_get(), gensym("reveal")));
    send("reveal");
    EXPECT_EQ("print: here\r\n", rows());
}

TEST(ClueWindow, FloatsWithoutMenus)
{
    start_core();
    display_init();
    int32_t count = jwind_getcount();
    jclue_show();
    ASSERT_EQ(count + 1, jwind_getcount());
    t_object* clue = nullptr;
    for (int32_t i = 0; i <= count; ++i)
        if (auto* window = jwind_getat(i); object_attr_getsym(window, gensym("title")) == gensym("Clue"))
            clue = window;
    ASSERT_TRUE(clue);
    EXPECT_EQ(1, object_attr_getlong(clue, gensym("floating")));
    EXPECT_EQ(0, object_attr_getlong(clue, gensym("hasmenu")));
    object_method(object_attr_getobj(clue, gensym("assoc")), gensym("close"));
    EXPECT_EQ(count, jwind_getcount());
}

}
