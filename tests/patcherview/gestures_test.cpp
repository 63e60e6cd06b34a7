// Editing an unlocked patcher with the pointer and the keys.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/uibox.h>

#include <numeric>
#include <optional>
#include <random>
#include <sstream>
#include <string>

#include "app/services/clues.h"
#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include "patcherview/companions/companions.h"
#include "patcherview/companions/cord_badge.h"
#include "patcherview/gestures/mouse.h"
#include "patcherview/hooks.h"
#include "support/edited_patcher.h"
#include "support/events.h"
#include "support/random_gestures.h"
#include "support/support.h"

namespace {

using juce::KeyPress;

std::string heard;
std::string take_heard() { return std::exchange(heard, {}); }

// A box with five inlets and three outlets, at least 30 wide, that records what reaches it.
struct Part : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH;
    void build(t_dictionary*)
    {
        for (int i = 0; i < 4; ++i)
            inlet_new(this, nullptr);
        for (int i = 0; i < 3; ++i)
            outlet_new(this, "gauge");
    }
    int32_t check_size(t_rect* r)
    {
        r->width = std::max(r->width, 30.0);
        return 1;
    }
    void press(void* view, t_pt, int32_t)
    {
        heard += "press ";
        if (closes_view)
            object_free(view);
    }
    int32_t wants(void*, t_pt, int32_t) { return wants_presses; }
    void start_probe(int32_t, int32_t* index)
    {
        heard += "start ";
        *index = 0;
    }
    void end_probe(int32_t) { heard += "end "; }
    void take(t_symbol*, kiv::Atoms) { }
    void notify(t_symbol*, t_symbol* message, void*, t_object* data)
    {
        if (message == sym::attr_modified)
            message = reinterpret_cast<t_symbol*>(object_method(data, sym::getname));
        if (message == sym::selectedboxes || message == sym::startdrag || message == sym::enddrag)
            heard += message->name + std::string(" ");
    }
    bool wants_presses, closes_view;
};

class ByHand : public EditedPatcherTest {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        display_init();
        kiv::BoxClass<Part>("gestures.part")
            .on<&Part::take>("anything")
            .raw<&Part::check_size>("oksize")
            .raw<&Part::press>("mousedown")
            .raw<&Part::wants>("wantsunlockedinteraction")
            .raw<&Part::start_probe>("gauge_startprobe")
            .raw<&Part::end_probe>("gauge_endprobe")
            .raw<&Part::notify>("notify");
    }
    void SetUp() override
    {
        EditedPatcherTest::SetUp();
        hand.emplace(*canvas);
        take_heard();
    }

    Part* part(int x, int y) { return static_cast<Part*>(box("gestures.part", x, y, 100, 50)); }
    t_jpatchline* join(t_jbox* from, int outlet, t_jbox* to, int inlet)
    {
        jpatcher_connectboxes(from, patcher, outlet, to, inlet, -1, 0);
        return patcher->lines().back();
    }

    static t_pt port(t_jbox* b, int index, bool is_outlet)
    {
        t_rect r {};
        jbox_getioletrect(b, nullptr, index, &r, nullptr, is_outlet);
        return { b->patching_rect.x + r.x + r.width / 2, b->patching_rect.y + r.y + 1 };
    }
    static t_pt inlet(t_jbox* b, int index) { return port(b, index, false); }
    static t_pt outlet(t_jbox* b, int index) { return port(b, index, true); }
    static t_pt body(t_jbox* b, double dx = 0, double dy = 0)
    {
        return { b->patching_rect.x + 20 + dx, b->patching_rect.y + 10 + dy };
    }
    static t_pt along(t_jpatchline* l, double from_end)
    {
        t_pt a = l->points().end()[-2], z = l->end();
        double share = from_end / std::hypot(a.x - z.x, a.y - z.y);
        return { z.x + (a.x - z.x) * share, z.y + (a.y - z.y) * share };
    }
    static std::string text(t_rect r)
    {
        return (std::ostringstream() << r.x << ' ' << r.y << ' ' << r.width << ' ' << r.height).str();
    }
    static std::string rect(t_jbox* b) { return text(b->patching_rect); }

    // Each cord as "outlet>inlet", with the left edge of the box that it enters.
    std::string cords() const
    {
        std::vector<std::string> all;
        for (auto* l : patcher->lines())
            all.push_back(std::to_string(l->outletnum) + '>' + std::to_string(l->inletnum) + '@'
                + (l->box2 ? std::to_string(int(as_box(l->box2)->patching_rect.x)) : "") + ' ');
        std::ranges::sort(all);
        return std::accumulate(all.begin(), all.end(), std::string());
    }
    bool key(int code, int modifiers = 0) { return canvas->handleKey(KeyPress(code, modifiers, code < 128 ? code : 0)); }
    void command(t_symbol* name)
    {
        t_atom unread;
        object_method_typed(view, name, 0, nullptr, &unread);
    }

    // The edit must be one step: undoing gives the patcher before it, and redoing the one after it.
    template<class Edit> void in_one_step(Edit edit)
    {
        auto before = contents_as_text(patcher);
        edit();
        auto after = contents_as_text(patcher);
        EXPECT_NE(after, before);
        controller->undo();
        EXPECT_EQ(contents_as_text(patcher), before);
        controller->redo();
        EXPECT_EQ(contents_as_text(patcher), after);
    }

    std::optional<Hand> hand;
};

// ---- selecting ------------------------------------------------------------------------------------------------------

TEST_F(ByHand, ClicksAndBandsSelect)
{
    t_jbox *a = part(50, 50), *b = part(200, 150), *c = part(350, 50);
    auto* cord = join(a, 0, b, 0);
    using Boxes = std::vector<t_jbox*>;
    hand->click(body(c));
    hand->click(body(a), Hand::shift);
    EXPECT_EQ(canvas->selectedBoxes(), (Boxes { c, a }));
    hand->click(body(c), Hand::shift);
    EXPECT_EQ(canvas->selectedBoxes(), Boxes { a });
    hand->click(along(cord, 40));
    EXPECT_EQ(canvas->selectedBoxes(), Boxes {});
    EXPECT_EQ(canvas->selected_cords.size(), 1u);
    hand->drag({ 10, 10 }, { 49, 60 });      // touches only the margin
    EXPECT_TRUE(canvas->selected_boxes.is_empty() && canvas->selected_cords.is_empty());
    hand->drag({ 10, 10 }, { 220, 170 }, Hand::alt);
    EXPECT_EQ(canvas->selected_boxes.size() + canvas->selected_cords.size(), 3u);
    hand->drag({ 500, 300 }, { 250, 60 }, Hand::shift);
    EXPECT_EQ(canvas->selectedBoxes(), (Boxes { a, c }));

    hand->click({ 10, 10 });
    object_attach_byptr_register(a, view, sym::nobox);
    hand->press({ 10, 10 });
    for (double x : { 500, 510 })
        hand->move({ x, 300 });
    hand->release();
    EXPECT_EQ(take_heard(), "startdrag selectedboxes enddrag ");
    EXPECT_FALSE(controller->can_undo());
}

TEST_F(ByHand, ObjectsGetThePressesThatAreForThem)
{
    auto *a = part(50, 50), *b = part(50, 200);
    hand->click(body(a));
    EXPECT_EQ(take_heard(), "");
    hand->click(body(a), Hand::ctrl);
    EXPECT_EQ(take_heard(), "press ");
    EXPECT_TRUE(key(KeyPress::rightKey));      // the button is up again
    b->wants_presses = true;
    hand->click(body(b));
    EXPECT_EQ(take_heard(), "press ");
    EXPECT_EQ(canvas->interactingBox(), canvas->getComponentForObject(b));
    hand->drag(inlet(b, 1), outlet(a, 2));      // its ports still make cords
    EXPECT_EQ(cords() + take_heard(), "2>1@50 ");

    a->closes_view = true;
    hand->drag(body(a), body(b), Hand::ctrl);
    EXPECT_EQ(patcher->view_count(), 0);
}

// ---- moving and resizing --------------------------------------------------------------------------------------------

TEST_F(ByHand, BoxesMoveWithTheCornersOfTheirCords)
{
    t_jbox *a = part(50, 50), *b = part(200, 200), *c = part(400, 200);
    auto *inner = join(a, 0, b, 0), *outer = join(a, 2, c, 0);
    inner->midpoints = { { 60, 150 }, { 210, 150 } };
    outer->midpoints = { { 410, 120 } };
    canvas->setZoom(2);
    canvas->scrollToCanvasPoint({ 0, 0 }, false);
    auto ids = atoms_of(a->id, b->id);
    canvas->selected_boxes.select_atoms(ids);
    in_one_step([&] { hand->drag(body(a), body(a, 30, 20)); });
    EXPECT_EQ(rect(a) + ", " + rect(b), "80 70 100 50, 230 220 100 50");
    EXPECT_EQ(inner->midpoints[1].x, 240);
    EXPECT_EQ(outer->midpoints[0].x, 410);
    EXPECT_STREQ(controller->undo_name(), "Move Objects");

    hand->press(body(a));
    hand->move(body(a, 30, 6), Hand::shift);
    hand->release();
    EXPECT_EQ(rect(a), "110 70 100 50");
}

TEST_F(ByHand, BoxesSnap)
{
    auto *fixed = part(200, 50), *moved = part(50, 300);
    const struct {
        bool to_objects, to_grid;
        int keys;
        t_pt dropped, snapped;
    } cases[] {
        { true, false, 0, { 204, 200 }, { 200, 200 } },
        { true, false, 0, { 206, 200 }, { 206, 200 } },
        { true, false, 0, { 303, 53 }, { 300, 50 } },      // side by side
        { true, false, Hand::ctrl, { 204, 200 }, { 204, 200 } },
        { false, false, Hand::ctrl, { 204, 200 }, { 200, 200 } },
        { false, true, 0, { 204, 200 }, { 210, 195 } },
        { true, true, 0, { 204, 200 }, { 200, 195 } },
    };
    auto drop = [&](t_pt corner, int keys) {
        hand->press(body(moved));
        hand->move({ 500, 400 });
        hand->move({ corner.x + 20, corner.y + 10 }, keys);
        hand->release();
    };
    for (auto& c : cases) {
        view->snaptoobjects = c.to_objects;
        view->gridsnap = c.to_grid;
        drop(c.dropped, c.keys);
        EXPECT_EQ(rect(moved), text({ c.snapped.x, c.snapped.y, 100, 50 })) << &c - cases;
    }
    view->gridsnap = 0;
    auto* cord = join(fixed, 2, moved, 0);
    drop({ 284, 200 }, 0);
    EXPECT_EQ(cord->start().x, cord->end().x);
}

TEST_F(ByHand, AltDragAndDuplicateMakeCopies)
{
    auto* a = part(50, 50);
    hand->drag(body(a), body(a, 3, 0), Hand::alt);
    EXPECT_FALSE(controller->can_undo());
    in_one_step([&] { hand->drag(body(a), body(a, 0, 100), Hand::alt); });
    EXPECT_EQ(rect(patcher->boxes()[0]) + ", " + rect(patcher->boxes()[1]), "50 50 100 50, 50 150 100 50");
    controller->undo();
    hand->drag(body(a), body(a, 0, 100), Hand::alt);
    for (auto* next : { "50 250 100 50", "50 350 100 50" }) {      // the row goes on
        command(sym::dup);
        EXPECT_EQ(rect(patcher->boxes().back()), next);
        sched_servicequeue();
    }
    controller->undo();
    controller->undo();

    hand->click(body(patcher->boxes()[1]));
    command(sym::dup);
    auto* copy = patcher->boxes().back();
    hand->drag(body(copy), body(copy, 105, -15));
    command(sym::dup);
    EXPECT_EQ(rect(patcher->boxes().back()), "290 150 100 50");
}

TEST_F(ByHand, HandlesResize)
{
    auto* a = part(100, 100);
    in_one_step([&] { hand->drag({ 197, 144 }, { 217, 154 }); });
    EXPECT_EQ(rect(a), "100 100 120 60");

    object_attr_setchar(a, sym::presentation, 1);
    object_attr_setchar(view, sym::presentation, 1);
    const struct {
        t_pt from, to;
        int keys;
        const char* result;
    } cases[] {
        { { 100, 100 }, { 80, 70 }, Hand::shift, "40 70 160 80" },
        { { 100, 125 }, { 400, 125 }, 0, "170 100 30 50" },      // the least width, with the right edge where it was
        { { 150, 150 }, { 150, 0 }, 0, "100 100 100 10" },
        { { 200, 125 }, { 300, 125 }, Hand::shift, "100 75 200 100" },
    };
    for (auto& c : cases) {
        jbox_setrect(a, sym::presentation_rect, { 100, 100, 100, 50 });
        hand->click({ 150, 125 });
        hand->drag(c.from, c.to, c.keys);
        EXPECT_EQ(text(a->presentation_rect), c.result);
    }
    EXPECT_EQ(canvas->layer(PatcherComponent::COMPANIONS).getNumChildComponents(), 8);
    canvas->deselectAll();
    EXPECT_EQ(canvas->layer(PatcherComponent::COMPANIONS).getNumChildComponents(), 0);
}

TEST_F(ByHand, TheScalingToolScalesFromItsStart)
{
    t_jbox *a = part(50, 50), *words = box("newobj @text \"pack 1\"", 150, 150, 100, 22);
    double font = jbox_get_fontsize(words);
    hand->drag({ 20, 20 }, { 300, 300 }, Hand::ctrl);
    in_one_step([&] {
        hand->press({ 250, 110 });
        for (double x : { 600, 20, 333, 450 })
            hand->move({ x, 110 });
        hand->release();
    });
    EXPECT_EQ(rect(a), "50 50 200 50");
    EXPECT_EQ(words->patching_rect.x, 250);
    EXPECT_EQ(jbox_get_fontsize(words), 2 * font);
    controller->undo();
    sched_servicequeue();
    hand->drag({ 250, 110 }, { 450, 110 }, Hand::ctrl);
    EXPECT_EQ(rect(a) + ", " + std::to_string(int(words->patching_rect.x)), "50 50 100 50, 250");
    EXPECT_EQ(jbox_get_fontsize(words), font);
}

TEST_F(ByHand, TheOpeningAreaIsDraggedByItsEdges)
{
    object_attr_setdouble_array(patcher, sym::openrect, 4, std::array { 0.0, 0.0, 300.0, 200.0 }.data());
    hand->drag({ 301, 100 }, { 0, 150 });
    EXPECT_EQ(patcher->openrect[2], 5);
    EXPECT_EQ(patcher->openrect[3], 200);
    controller->undo();
    EXPECT_EQ(patcher->openrect[2], 300);
}

// ---- cords ----------------------------------------------------------------------------------------------------------

TEST_F(ByHand, CordsAreDrawn)
{
    t_jbox *a = part(50, 50), *b = part(200, 200);
    hand->drag(outlet(a, 0), { 400, 400 });
    hand->drag(outlet(a, 0), inlet(a, 1));
    EXPECT_EQ(cords(), "");
    EXPECT_FALSE(controller->can_undo());
    in_one_step([&] {
        hand->press(outlet(a, 1));
        hand->move({ inlet(b, 3).x + 4, 185 });      // near enough
        EXPECT_EQ(current_clue().text, "Release mouse button to connect to highlighted inlet");
        hand->release();
    });
    EXPECT_EQ(cords(), "1>3@200 ");
    EXPECT_TRUE(patcher->lines()[0]->midpoints.empty());

    hand->press(outlet(a, 0));
    hand->move(inlet(b, 0));
    hand->release(Hand::shift);      // goes on with another cord
    hand->click(inlet(b, 1));
    EXPECT_EQ(cords(), "0>0@200 0>1@200 1>3@200 ");
}

TEST_F(ByHand, SegmentedCordsGetCorners)
{
    t_jbox *a = part(50, 50), *b = part(200, 200);
    double x = outlet(a, 0).x;
    hand->click(outlet(a, 0), Hand::shift);
    hand->click({ 30, 300 });
    static int heard;
    auto* listener = +[](int32_t, int32_t, int32_t, int32_t) { ++heard; };
    canvas->handleKeyState();      // all are up
    for (auto* of_keys : { "##keylistener##", "##keyuplistener##" })
        gensym(of_keys)->thing = reinterpret_cast<t_object*>(listener);
    EXPECT_TRUE(key('4') && key(KeyPress::escapeKey));
    canvas->handleKeyState();
    EXPECT_EQ(heard, 0);
    key('4');
    canvas->handleKeyState();
    EXPECT_EQ(heard, 2);
    for (auto* of_keys : { "##keylistener##", "##keyuplistener##" })
        gensym(of_keys)->thing = nullptr;
    EXPECT_EQ(cords(), "");

    hand->click(outlet(a, 0), Hand::shift);
    hand->click({ x + 3, 150 });
    hand->click({ 400, 400 });
    hand->click({ 400, 420 }, Hand::alt);
    hand->click({ 210, 153 });
    hand->click(inlet(b, 0));
    ASSERT_EQ(cords(), "0>0@200 ");
    auto corners = [&] {
        auto& m = patcher->lines()[0]->midpoints;
        return text({ m.front().x, m.front().y, m.back().x, m.back().y });
    };
    EXPECT_EQ(corners(), text({ x, 150, 210, 150 }));
    in_one_step([&] { hand->drag({ 90, 150 }, { 95, 170 }); });
    EXPECT_EQ(corners(), text({ x, 170, 210, 170 }));
    in_one_step([&] { hand->click({ 90, 170 }, Hand::ctrl); });
    EXPECT_EQ(corners(), text({ 210, 170, 210, 170 }));
}

TEST_F(ByHand, EndsOfCordsAreMovedTogetherOrNotAtAll)
{
    t_jbox *a = part(50, 50), *b = part(50, 200), *c = part(300, 200);
    for (int i : { 0, 1, 2 })
        join(a, i, b, i);
    auto drag_middle_end = [&](t_pt to, int keys = 0) {
        hand->drag({ 20, 140 }, { 200, 150 }, Hand::alt);
        sched_servicequeue();
        auto lines = patcher->lines();
        auto* middle = *std::ranges::find_if(lines, [&](auto* l) { return l->outletnum == 1 && l->box2 == b; });
        hand->drag(along(middle, 7), to, keys);
    };
    auto before = contents_as_text(patcher);
    for (t_pt refused : { inlet(c, 4), inlet(b, 1), t_pt { 500, 400 } }) {
        drag_middle_end(refused);
        EXPECT_EQ(contents_as_text(patcher), before);
        EXPECT_FALSE(controller->can_undo());
    }
    in_one_step([&] { drag_middle_end(inlet(c, 3)); });
    EXPECT_EQ(cords(), "0>2@300 1>3@300 2>4@300 ");
    controller->undo();
    in_one_step([&] { drag_middle_end(inlet(c, 1), Hand::alt); });
    EXPECT_EQ(cords(), "0>0@300 0>0@50 1>1@300 1>1@50 2>2@300 2>2@50 ");
}

TEST_F(ByHand, EveryProbeIsEndedAndMarksGoWithTheirCord)
{
    auto* cord = join(part(50, 50), 0, part(50, 200), 0);
    object_attr_setlong(sym::kiv->thing, gensym("probeenable"), 1);
    hand->move(along(cord, 20));
    hand->move({ 300, 300 });
    EXPECT_EQ(take_heard(), "start end ");
    hand->move(along(cord, 20));
    object_attr_setchar(cord, sym::disabled, 1);
    cord->pulsate(1);
    auto& badges = canvas->layer(PatcherComponent::BADGES);
    EXPECT_EQ(badges.getNumChildComponents(), 3);      // the button, the badge and the dot
    object_free(cord);
    EXPECT_EQ(take_heard(), "start end ");
    EXPECT_EQ(badges.getNumChildComponents(), 0);
    object_attr_setlong(sym::kiv->thing, gensym("probeenable"), 0);
}

// ---- keys and messages ----------------------------------------------------------------------------------------------

TEST_F(ByHand, KeysMoveSelectDeleteAndInsert)
{
    t_jbox *a = part(60, 60), *b = part(60, 200);
    join(a, 0, b, 0);
    EXPECT_FALSE(key(KeyPress::leftKey));
    hand->click(body(a));
    key(KeyPress::rightKey);
    key(KeyPress::downKey, Hand::shift);
    view->gridsnap = 1;
    key(KeyPress::rightKey);
    key(KeyPress::upKey, Hand::shift);
    EXPECT_EQ(rect(a), "76 74 100 50");
    key(KeyPress::downKey, Hand::ctrl);
    EXPECT_EQ(canvas->selectedBoxes(), std::vector { b });
    in_one_step([&] { key(KeyPress::backspaceKey); });
    EXPECT_EQ(patcher->boxes(), std::vector { a });

    auto definition = atoms_of(gensym("q"), sym::patcher, sym::insertobj, gensym("gestures.part"));
    object_method_typed(sym::kiv->thing, gensym("definecommand"), 4, definition.data(), nullptr);
    hand->move({ 301, 299 });
    in_one_step([&] { EXPECT_TRUE(key('Q', Hand::shift)); });
    EXPECT_TRUE(rect(patcher->boxes().back()).starts_with("300 300 "));
    key('Q', Hand::shift);      // still held
    EXPECT_EQ(patcher->box_count(), 2);
}

TEST_F(ByHand, InletsAskForTheQuickReference)
{
    auto* a = part(50, 50);
    auto usual = std::exchange(patcherview_hooks.show_quickref, [](t_jbox*, t_object*, int32_t inlet, int32_t flags) {
        heard += std::to_string(inlet) + ':' + std::to_string(flags) + ' ';
    });
    hand->click(inlet(a, 1));
    hand->click(inlet(a, 2), Hand::right | Hand::alt);
    hand->drag(inlet(a, 3), { 300, 300 });
    patcherview_hooks.show_quickref = usual;
    EXPECT_EQ(take_heard(), "1:0 2:3 ");
}

TEST_F(ByHand, DragsScrollBeyondTheEdges)
{
    part(3000, 50);
    canvas->updateLayout();
    hand->press({ 300, 300 });
    auto scroll = [&](double beyond) {
        t_rect seen = canvas->visibleArea();
        hand->move({ seen.x + (beyond > 0 ? seen.width : 0) + beyond, 300 });
        return canvas->visibleArea().x - seen.x;
    };
    EXPECT_EQ(scroll(1000) + scroll(1000) + scroll(250), 250);
    EXPECT_EQ(scroll(-1000), -200);
    EXPECT_EQ(scroll(-1000), -50);
    hand->release();
}

TEST_F(ByHand, TingesFadeAndTheScreenTakesClicks)
{
    t_jbox* a = part(50, 50);
    auto& marks = canvas->layer(PatcherComponent::COMPANIONS);
    t_atom named = as_atom(static_cast<t_object*>(a));
    auto tinge = object_method(view, sym::tinge, 1, &named, nullptr, 0, 0, 1);
    ASSERT_EQ(marks.getNumChildComponents(), 1);
    EXPECT_EQ(marks.getChildComponent(0)->getWidth(), 108);
    object_method(view, sym::fadetinge, tinge);
    EXPECT_TRUE(comes_about([&] { return marks.getNumChildComponents() == 0; }));
    object_method(view, sym::fadetinge, tinge);

    auto* holder =
        static_cast<t_jbox*>(newobject_sprintf(view->patcher, "@kivclass newobj @text \"int 5\" @patching_rect 200 50 60 22"));
    named = as_atom(object_of(holder));      // as in the console's lines
    object_method(view, sym::tinge, 1, &named, nullptr, 1, 1, 0);
    ASSERT_EQ(marks.getNumChildComponents(), 1);
    EXPECT_EQ(marks.getChildComponent(0)->getWidth(), 68);

    for (int32_t is_disabled : { 1, 0 }) {
        object_method(view, gensym("disableui"), is_disabled);
        hand->click(body(a));
        EXPECT_EQ(canvas->selected_boxes.is_empty(), bool(is_disabled));
    }
}

TEST_F(ByHand, CtrlClicksReachThePatcherInABox)
{
    auto* holder = box("bpatcher", 100, 100, 200, 200);
    auto* inner = static_cast<t_jpatcher*>(object_of(holder));
    newobject_sprintf(inner, "@kivclass gestures.part @patching_rect 10 10 50 50");
    hand->click({ 130, 130 });
    EXPECT_EQ(canvas->selectedBoxes(), std::vector { holder });
    hand->click({ 130, 130 }, Hand::ctrl | Hand::shift);
    EXPECT_EQ(take_heard(), "");
    hand->click({ 130, 130 }, Hand::ctrl);
    EXPECT_EQ(take_heard(), "press ");
    EXPECT_FALSE(view->unlockedinteraction || canvas->mouse->isButtonDown());
}

// JUCE itself calls mouse listeners, so these events go through a real window.
using DisplayedByHand = ByHand;

TEST_F(DisplayedByHand, MouseListenersGoWithTheirTargets)
{
    struct Follower : kiv::Object {
        void press(void*, double x, double y, int32_t modifiers) { heard += text({ x, y, double(modifiers), number }) + ", "; }
        double number;
    };
    kiv::Class<Follower>("gestures.follower", sym::nobox).raw<&Follower::press>("mousedown");
    Follower* followers[3];
    for (int i : { 0, 1, 2 }) {
        followers[i] = kiv::make<Follower>();
        followers[i]->number = i;
        EXPECT_EQ(object_method(view, gensym("addmouselistener"), followers[i]), 0);
    }
    object_free(followers[0]);
    EXPECT_EQ(object_method(view, gensym("removemouselistener"), followers[1]), 0);
    part(200, 150);
    canvas->setZoom(2);
    canvas->addToDesktop(0);
    ASSERT_TRUE(comes_about([&] { return canvas->reallyContains(juce::Point(5, 5), true); }));
    auto pixel = canvas->canvasToComponentPoint({ 220, 160 }, *canvas).toFloat();
    for (int buttons : { 0, Hand::right, 0 })
        canvas->getPeer()->handleMouseEvent(
            juce::MouseInputSource::InputSourceType::mouse, pixel, buttons, 0, 0, juce::Time::currentTimeMillis());
    EXPECT_EQ(take_heard(), "220 160 160 2, ");
    canvas->removeFromDesktop();
    object_free(followers[1]);
    object_free(followers[2]);
}

// ---- what goes away meanwhile ---------------------------------------------------------------------------------------

TEST_F(ByHand, GesturesEndWhenTheirBoxOrTheirViewGoes)
{
    t_jbox *a = part(50, 50), *b = part(50, 200), *c = part(300, 50);
    command(sym::selectall);
    hand->press(body(c));
    hand->move(body(c, 10, 0));
    object_free(c);
    sched_servicequeue();
    EXPECT_FALSE(controller->is_editing() || canvas->mouse->isButtonDown());
    hand->release();

    auto* cord = join(a, 0, b, 0);
    hand->click(along(cord, 30));
    sched_servicequeue();
    hand->press(along(cord, 7));
    hand->move({ 300, 300 });
    ASSERT_TRUE(canvas->cord_drag->is_running());
    object_free(a);
    hand->move(inlet(b, 1));
    sched_servicequeue();
    EXPECT_FALSE(controller->is_editing() || canvas->cord_drag->is_running());
    posted();      // the cord can't come back without its box

    hand->press(body(b));
    hand->move(body(b, 10, 0));
    object_free(view);
}

TEST_F(ByHand, GesturesAtRandomCanAllBeUndone)
{
    for (unsigned seed = 0; seed < 40; ++seed) {
        std::mt19937 random(seed);
        std::vector<uint8_t> bytes(400);
        std::ranges::generate(bytes, random);
        EXPECT_EQ(RandomGestures::play(bytes), "") << "seed " << seed;
    }
    posted();
}

}
