// What is dragged onto a canvas or over its boxes, and watchpoints on its cords.
#include <kiv/uibox.h>

#include "app/services/tracing.h"
#include "app/services/wiretap.h"
#include "core/messages/message_stack.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "dataview/model/dataview.h"
#include "dataview/table/component.h"
#include "patcher/box/drag.h"
#include "patcherview/companions/circle_menu.h"
#include "support/edited_patcher.h"
#include "support/hand.h"
#include "system/events/main_queue.h"

namespace {

std::string heard;

struct Item : kiv::Object {
    Item(const char* role, const char* name)
        : dragrole(gensym(role))
        , name(gensym(name))
    {
    }
    t_symbol* get_name() { return name; }
    t_symbol *dragrole, *name;
};

// It reads files, wants boxes that are dragged over it, and owns views.
struct Bin : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH;
    int32_t accept(t_jdrag* drag, void*)
    {
        jdrag_box_add(drag, this, sym::read);
        return jdrag_matchdragrole(drag, sym::file, 0);
    }
    void read(t_symbol* name) { heard += name->name + std::string(" "); }
    int32_t wants(t_jbox*) { return 1; }
    void take_files(void*, double x, double, int32_t count, t_atom* files)
    {
        heard += std::to_string(int(x)) + ' ' + atoms_text({ files, size_t(count) });
    }
};

class Dropping : public EditedPatcherTest {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Item>("dropping.item", sym::nobox).attribute<&Item::dragrole>("dragrole").raw<&Item::get_name>("getname");
        kiv::BoxClass<Bin>("dropping.bin")
            .raw<&Bin::accept>("acceptsdrag_unlocked")
            .on<&Bin::read>("read")
            .raw<&Bin::wants>("testdragoverfeedback")
            .raw<&Bin::take_files>("dropfiles");
    }

    bool drop(DragRecipient& target, const char* role, std::initializer_list<const char*> names)
    {
        auto* drag = jdrag_new();
        for (auto* name : names)
            jdrag_additem(drag, kiv::make<Item>(role, name));
        DragRecipient::SourceDetails source(
            juce::String(jdrag_tostring(drag)), nullptr, canvas->canvasToComponentPoint({ 120, 80 }, canvas->content));
        bool is_taken = target.isInterestedInDragSource(source);
        if (is_taken) {
            target.itemDragEnter(source);
            target.itemDragMove(source);
            target.itemDropped(source);
        }
        for (auto* item : drag->items)
            object_free(item);
        object_free(drag);
        EXPECT_FALSE(target.isInterestedInDragSource(source));
        return is_taken;
    }
};

TEST_F(Dropping, ObjectsBecomeBoxesAndEachFileIsReadOnce)
{
    EXPECT_FALSE(drop(canvas->content, "file", { "a.wav" }));
    ASSERT_TRUE(drop(canvas->content, "object", { "pack" }));
    EXPECT_EQ(box_text(patcher->first_box()), "pack");
    EXPECT_EQ(patcher->first_box()->patching_rect.x, 120);
    EXPECT_FALSE(canvas->is_drag_active);
    controller->undo();
    ASSERT_TRUE(drop(canvas->content, "object", { "dropping.bin" }));
    ASSERT_EQ(patcher->box_count(), 1);
    EXPECT_TRUE(drop(*canvas->getComponentForObject(patcher->first_box()), "file", { "a.wav", "b.wav" }));
    EXPECT_EQ(std::exchange(heard, {}), "a.wav b.wav ");
    view->locked = 1;
    EXPECT_FALSE(drop(canvas->content, "object", { "pack" }));
}

TEST_F(Dropping, BoxesAreMadeAtTheControllersPlace)
{
    controller->view = view;
    controller->place_point = { 70, 90 };
    auto* made =
        jpatchercontroller_createobject(controller, dictionary_sprintf("@kivclass slider @patching_rect 10 10 50 20"), AT_PLACE);
    ASSERT_TRUE(made);
    EXPECT_EQ(made->patching_rect.x, 70);
    EXPECT_EQ(made->patching_rect.y, 90);
    EXPECT_EQ(made->patching_rect.width, 50);
    controller->view = nullptr;
}

TEST_F(Dropping, FilesGoToTheViewsOwner)
{
    juce::StringArray files { "/a", "/b" };
    EXPECT_FALSE(canvas->content.isInterestedInFileDrag(files));
    view->owner = box("dropping.bin", 0, 0, 50, 50);
    EXPECT_TRUE(canvas->content.isInterestedInFileDrag(files));
    auto place = canvas->content.getLocalPoint(canvas, juce::Point(30, 40));
    canvas->content.filesDropped(files, place.x, place.y);
    view->owner = nullptr;
    EXPECT_EQ(std::exchange(heard, {}), "30 /a /b");
}

TEST_F(Dropping, ABadgeMarksABoxWhileItIsOverOneThatWantsIt)
{
    box("dropping.bin", 200, 50, 100, 100);
    auto* moved = box("newobj @text pack", 20, 20, 80, 22);
    auto& badges = canvas->layer(PatcherComponent::BADGES);
    Hand hand(*canvas);
    hand.press({ 60, 30 });
    for (auto [x, count] : { std::pair(230.0, 1), { 500, 0 }, { 240, 1 } }) {
        hand.move({ x, 90 });
        EXPECT_EQ(badges.getNumChildComponents(), count) << x;
    }
    hand.release();
    EXPECT_EQ(badges.getNumChildComponents(), 0);
    hand.press({ 240, 90 });
    hand.move({ 250, 100 });
    object_free(moved);
    EXPECT_EQ(badges.getNumChildComponents(), 0);
    hand.release();
}

TEST(CircleMenu, SectorsRunClockwiseFromTheTop)
{
    int sector = 0;
    for (auto way : { juce::Point(1, -10), { 10, 0 }, { 3, 10 }, { -3, 10 }, { -10, 0 }, { 0, -10 } })
        EXPECT_EQ(circlemenu_sector(way), sector++);
}

// ---- watchpoints ----------------------------------------------------------------------------------------------------

class Watchpoints : public EditedPatcherTest {
protected:
    t_jpatchline* watched(int32_t id, int32_t mode)
    {
        jpatcher_connectboxes(
            box("newobj @text \"t l\"", 0, 0, 50, 20), patcher, 0, box("newobj @text \"t b\"", 0, 50, 50, 20), 0, -1, 0);
        patcher->lines().back()->add_watchpoint(id, mode);
        return patcher->lines().back();
    }
    static t_wiretap::Record record(t_jpatchline* l)
    {
        return static_cast<t_wiretap*>(l->wiretap)->with_record([](auto& r) { return r; });
    }
};

TEST_F(Watchpoints, IdsAreUniqueAndTracingEndsWithTheLast)
{
    std::vector cords { watched(0, 1), watched(7, 1), watched(7, 1) };
    object_free(cords[0]);
    cords[0] = watched(2000, 1);
    EXPECT_EQ(std::vector({ cords[0]->wiretap_info[0], cords[1]->wiretap_info[0], cords[2]->wiretap_info[0] }),
        std::vector({ 1, 7, 2 }));
    trace_messages(true);
    for (auto* l : cords) {
        EXPECT_TRUE(is_tracing_messages());
        l->add_watchpoint(0, 0);
    }
    EXPECT_FALSE(is_tracing_messages());
}

TEST_F(Watchpoints, RecordWhileMessagesAreTraced)
{
    auto* l = watched(0, WIRETAP_WATCH);
    outlet_int(l->outlet, 1);
    EXPECT_EQ(record(l).count, 0);
    trace_messages(true);
    auto atoms = atoms_of(1, static_cast<t_object*>(patcher));
    outlet_bang(l->outlet);
    outlet_anything(l->outlet, gensym("foo"), 2, atoms.data());
    auto last = record(l).last_message;
    EXPECT_EQ(atoms_text(last), "foo 1 jpatcher");
    for (char flag : { 1, 0 })
        object_attr_setchar(l, sym::disabled, flag);
    for (int i = 0; i < 2049; ++i)
        outlet_int(l->outlet, i);
    EXPECT_EQ(record(l).count, 2051);
    EXPECT_EQ(record(l).history.size(), 2048);
    EXPECT_EQ(record(l).history.front().l, 1);
}

TEST_F(Watchpoints, TheirTableIsDrawnAgainForEachMessage)
{
    auto* l = watched(0, WIRETAP_WATCH);
    auto* viewer = box("tapviewer", 100, 100, 500, 100);
    auto* table = static_cast<t_jdataview*>(object_attr_getobj(viewer, gensym("dv")))->components.back();
    table->setBufferedToImage(true);      // what nobody has drawn again stays as it was, as on the screen
    auto picture = [&] {
        juce::MemoryOutputStream file;
        juce::PNGImageFormat().writeImageToStream(
            table->getParentComponent()->createComponentSnapshot(table->getBoundsInParent()), file);
        return file.getMemoryBlock();
    };
    trace_messages(true);
    auto before = picture();
    for (int value : { 123, 456 }) {
        outlet_int(l->outlet, value);
        sched_servicequeue();
        EXPECT_NE(std::exchange(before, picture()), before) << value;
    }
    trace_disable();
}

TEST_F(Watchpoints, AreListedChangedAndRemovedInTheirTable)
{
    auto* l = watched(0, WIRETAP_WATCH);
    auto* viewer = box("tapviewer", 100, 100, 200, 200);
    watched(0, WIRETAP_BREAK);
    auto* table = static_cast<t_jdataview*>(object_attr_getobj(viewer, gensym("dv")));
    ASSERT_EQ(jdataview_getnumrows(table), 2);
    auto* row = jdataview_getrowids(table)[0];
    trace_messages(true);
    for (int i = 1; i <= 5; ++i)
        outlet_int(l->outlet, i);
    trace_disable();
    for (auto [column, wanted] : { std::pair("value", "5"), { "count", "5" }, { "history", "4 3 2" } }) {
        char text[64];
        object_method(viewer, sym::getcelltext, gensym(column), row, text, 64);
        EXPECT_STREQ(text, wanted);
    }
    for (auto [column, item] : { std::pair("action", 3), { "number", 0 } }) {
        t_atom chosen = as_atom(item);
        object_method(viewer, sym::menu_setvalue, gensym(column), row, 1, &chosen);
    }
    sched_servicequeue();
    EXPECT_EQ(jdataview_getnumrows(table), 1);
    controller->undo();
    EXPECT_EQ(jdataview_getnumrows(table), 2);
    EXPECT_EQ(object_attr_getlong(l->wiretap, sym::flags), 3);

    row = jdataview_getrowids(table)[0];
    object_method(viewer, sym::freepatcherview, view);      // a window's view goes before its boxes
    object_free(viewer);
    EXPECT_FALSE(is_object(row)) << "it would look for the table when its watchpoint goes";
}

}
