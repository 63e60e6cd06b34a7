// Patchers as their views show them, looked at in pictures.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>
#include <kiv/console.h>
#include <kiv/convenience.h>
#include <kiv/jgraphics.h>
#include <kiv/patcherview.h>
#include <kiv/scheduler.h>
#include <kiv/uibox.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "app/services/clues.h"
#include "core/atoms/atom.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/old_format.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/components/box_clue.h"
#include "patcherview/components/box_component.h"
#include "patcherview/components/box_layer.h"
#include "patcherview/components/cord_component.h"
#include "patcherview/gestures/mouse.h"
#include "support/events.h"
#include "support/support.h"
#include "system/events/main_queue.h"
#include "system/scheduler/systimer.h"
#include "ui/widgets/tooltips.h"

namespace {

std::string heard;
std::string take_heard() { return std::exchange(heard, {}); }

// A red square that records what is done to it.
struct Square : kiv::Box {
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_GROWBOTH;
    void paint(void* view)
    {
        ++paints;
        auto* name = gensym("face");
        if (auto* g = jbox_start_layer(this, view, name, 0, 0)) {
            ++drawings;
            jgraphics_set_source_rgba(g, 1, 0, 0, 1);
            jgraphics_rectangle(g, 0, 0, patching_rect.width, patching_rect.height);
            jgraphics_fill(g);
            EXPECT_EQ(jbox_end_layer(this, view, name), 0);
        }
        EXPECT_EQ(jbox_paint_layer(this, view, name, 0, 0), 0);
        if (frees_itself)
            object_free(this);
    }
    template<char Kind> void mouse(void*, t_pt p, int32_t modifiers)
    {
        heard += Kind + std::to_string(int(p.x)) + ',' + std::to_string(int(p.y)) + ':' + std::to_string(modifiers) + ' ';
        if (frees_itself)
            object_free(this);
    }
    void enter(void*, t_pt, int32_t)
    {
        heard += "enter ";
        if (frees_patcher)
            object_free(patcher);
        else if (frees_itself)
            object_free(this);
    }
    void leave(t_object* view)
    {
        EXPECT_GT(object_attr_getfloat(view, sym::zoomfactor), 0);
        EXPECT_EQ(jbox_invalidate_layer(this, view, nullptr), -1);
    }
    int32_t paints, drawings;
    bool frees_itself, frees_patcher;
};

class PatcherViews : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        display_init();
        kiv::BoxClass<Square>("square")
            .raw<&Square::paint>("paint")
            .raw<&Square::leave>("freepatcherview")
            .raw<&Square::enter>("mouseenter")
            .raw<&Square::mouse<'d'>>("mousedown")
            .raw<&Square::mouse<'m'>>("mousedrag")
            .raw<&Square::mouse<'u'>>("mouseup");
    }
    void SetUp() override
    {
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        take_heard();
        posted();
    }
    void TearDown() override
    {
        if (is_object(patcher))
            object_free(patcher);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    t_patcherview* open()
    {
        auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        return static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
    }
    Square* square(int x, int y)
    {
        auto text = "@kivclass square @patching_rect " + std::to_string(x) + ' ' + std::to_string(y) + " 40 20";
        return static_cast<Square*>(newobject_sprintf(patcher, "%s", text.c_str()));
    }
    static juce::Colour pixel(t_patcherview* view, double x, double y)
    {
        auto image = view->canvas->createComponentSnapshot(view->canvas->getLocalBounds());
        auto p = view->canvas->canvasToComponentPoint({ x, y }, *view->canvas);
        return image.getPixelAt(p.x, p.y);
    }

    t_jpatcher* patcher;
};

TEST_F(PatcherViews, ShowBoxesWhereTheyAre)
{
    auto* first = square(50, 30);
    auto* view = open();
    ASSERT_TRUE(view);
    EXPECT_EQ(pixel(view, 55, 35), juce::Colours::red);
    EXPECT_EQ(pixel(view, 45, 35), juce::Colours::white);
    square(200, 30);
    EXPECT_EQ(pixel(view, 205, 35), juce::Colours::red);
    object_attr_setdouble_array(first, sym::patching_position, 2, std::array { 100.0, 100.0 }.data());
    EXPECT_EQ(pixel(view, 55, 35), juce::Colours::white);
    EXPECT_EQ(pixel(view, 105, 105), juce::Colours::red);
    object_free(first);
    EXPECT_EQ(pixel(view, 105, 105), juce::Colours::white);
}

TEST_F(PatcherViews, DrawAGridOfAnySize)
{
    patcher->locked = 0;
    auto* view = open();
    view->grid = 1;
    auto is_line = [&](double x, double y) { return pixel(view, x, y) != pixel(view, 33, 33); };
    for (auto [width, height] : { std::pair(15.f, 15.f), { 15.f, 600.f }, { 1e9f, 15.f }, { 1e9f, 1e30f } }) {
        patcher->gridsize[0] = width;
        patcher->gridsize[1] = height;
        EXPECT_EQ(is_line(30, 37), width == 15) << width << ' ' << height;
        EXPECT_EQ(is_line(37, 30), height == 15) << width << ' ' << height;
        EXPECT_TRUE(is_line(0, 37)) << width << ' ' << height;
    }
}

TEST_F(PatcherViews, LayATintOverABox)
{
    auto* b = square(50, 30);
    auto* view = open();
    auto* component = view->canvas->getComponentForObject(b);
    component->getProperties().set("tint", int(juce::Colours::blue.getARGB()));
    EXPECT_EQ(pixel(view, 60, 40), juce::Colours::blue);
    component->getProperties().remove("tint");
    component->repaint();
    EXPECT_EQ(pixel(view, 60, 40), juce::Colours::red);
}

TEST_F(PatcherViews, TellWhoWroteAHint)
{
    auto* b = square(50, 30);
    object_attr_setsym(b, sym::hint, gensym("a red square"));
    object_addattr_parse(b, "annotation_name", sym::symbol, 0, "Square");
    show_hint_as_clue(b);
    EXPECT_EQ(current_clue().headline + ": " + current_clue().text, "Square: a red square");
    EXPECT_TRUE(current_clue().is_annotation);
    object_attr_addattr_parse(b, sym::annotation_name, "invisible", sym::long_, 0, "1");
    show_hint_as_clue(b);
    EXPECT_FALSE(current_clue().is_annotation);

    auto* canvas = open()->canvas.get();
    auto* c = canvas->getComponentForObject(b);
    canvas->setHover({ CanvasPart::INLET, c });
    EXPECT_NE(current_clue().text, "a red square");
    canvas->setHover({ CanvasPart::BOX, c });
    EXPECT_EQ(current_clue().text, "a red square");
    object_attr_setchar(b, sym::ignoreclick, 1);
    EXPECT_FALSE(c->hitTest(10, 10));
    juce::ScopedValueSetter<bool> looks_for_tips(TrackingTooltipWindow::tooltipHitTesting, true);
    EXPECT_TRUE(c->hitTest(10, 10));
}

TEST_F(PatcherViews, KeepARedrawWhilePartsOfTheBoxArePainted)
{
    auto* b = square(50, 30);
    auto* canvas = open()->canvas.get();
    auto corner = canvas->canvasToComponentPoint({ 50, 30 }, *canvas);
    jbox_redraw(b);
    canvas->createComponentSnapshot({ corner.x, corner.y, 40, 3 });
    EXPECT_NE(b->redrawstate, 0);
}

TEST_F(PatcherViews, DrawLayersOnlyWhenTheyMustChange)
{
    auto* b = square(50, 30);
    auto *view = open(), *other = open();
    pixel(view, 0, 0);
    b->paints = b->drawings = 0;
    auto drawings_after = [&](auto change) {
        change();
        view->canvas->boxChanged(sym::redraw, b);
        int before = b->drawings, painted = b->paints;
        pixel(view, 0, 0);
        EXPECT_EQ(b->paints, painted + 1);
        return b->drawings - before;
    };
    auto zoom = [&](float factor) {
        object_attr_setfloat(view, sym::zoomfactor, factor);
        view->canvas->scrollToCanvasPoint({ 0, 0 }, false);
    };
    auto* name = gensym("face");
    EXPECT_EQ(drawings_after([] {}), 0);
    EXPECT_EQ(drawings_after([&] { EXPECT_EQ(jbox_invalidate_layer(b, view, name), 0); }), 1);
    pixel(other, 0, 0);
    EXPECT_EQ(drawings_after([&] { EXPECT_EQ(jbox_invalidate_layer(b, nullptr, nullptr), 0); }), 1);
    EXPECT_EQ(drawings_after([&] { zoom(2); }), 1);
    EXPECT_EQ(jgraphics_image_surface_get_width(view->box_layer(b, name)->surface), 80);
    EXPECT_EQ(drawings_after([&] { zoom(6); }), 1);
    EXPECT_EQ(jgraphics_image_surface_get_width(view->box_layer(b, name)->surface), 160);
    EXPECT_EQ(pixel(view, 89, 49), juce::Colours::red);
    EXPECT_EQ(pixel(view, 91, 49), juce::Colours::white);
    EXPECT_EQ(drawings_after([&] { EXPECT_EQ(jbox_remove_layer(b, view, name), 0); }), 1);

    EXPECT_EQ(jbox_remove_layer(b, view, gensym("never used")), -1);
    EXPECT_EQ(jbox_invalidate_layer(b, view, gensym("never used")), -1);
    EXPECT_EQ(jbox_end_layer(b, view, name), -1);
    EXPECT_EQ(jbox_paint_layer(b, view, name, 0, 0), -1);
    EXPECT_EQ(jbox_start_layer(b, view, name, 0.1, 0), nullptr);
    EXPECT_EQ(jbox_start_layer(b, nullptr, name, 0, 0), nullptr);
    EXPECT_EQ(jbox_start_layer(b, b, name, 0, 0), nullptr);
}

juce::MouseEvent mouse_at(juce::Component& c, double x, double y, int modifiers = juce::ModifierKeys::leftButtonModifier)
{
    juce::Point<float> place { float(x), float(y) };
    auto now = juce::Time::getCurrentTime();
    return { juce::Desktop::getInstance().getMainMouseSource(), place, modifiers, 0, 0, 0, 0, 0, &c, &c, now, place, now, 1,
        false };
}

TEST_F(PatcherViews, TellTheMouseToBoxesInTheirOwnCoordinates)
{
    auto* b = square(50, 30);
    auto* view = open();
    object_attr_setfloat(view, sym::zoomfactor, 2);
    auto& c = *view->canvas->getComponentForObject(b);
    int edge = c.inset();
    EXPECT_FALSE(c.hitTest(edge - 1, edge + 5));
    EXPECT_TRUE(c.hitTest(edge + 1, edge + 5));
    auto click = [&](double x, double y) {
        c.mouseDown(mouse_at(c, x, y));
        c.mouseDrag(mouse_at(c, x + 4, y));
        c.mouseUp(mouse_at(c, x + 4, y));
        return take_heard();
    };
    EXPECT_EQ(click(edge + 20, edge + 10), "d10,5:16 m12,5:16 u12,5:16 ");
    object_attr_setchar(b, sym::ignoreclick, 1);
    EXPECT_EQ(click(edge + 20, edge + 10), "");
    object_attr_setchar(b, sym::ignoreclick, 0);

    b->frees_itself = true;
    juce::Component::SafePointer<juce::Component> component(&c);
    c.mouseDown(mouse_at(c, edge + 20, edge + 10));
    EXPECT_EQ(take_heard(), "d10,5:16 ");
    EXPECT_FALSE(component);
}

TEST_F(PatcherViews, SurviveBoxesThatGoWhileTheyArePainted)
{
    square(10, 10)->frees_itself = true;
    square(30, 15);
    auto* view = open();
    pixel(view, 0, 0);
    EXPECT_EQ(pixel(view, 15, 12), juce::Colours::white);
    EXPECT_EQ(pixel(view, 35, 20), juce::Colours::red);
    view->canvas->updateLayout();
    EXPECT_EQ(patcher->box_count(), 1);
}

using DisplayedPatcherViews = PatcherViews;

TEST_F(DisplayedPatcherViews, SurviveBoxesThatFreeThemselvesOrTheirPatcherWhenThePointerEnters)
{
    auto *first = square(50, 30), *second = square(150, 30);
    patcher->vis();
    auto* canvas = as_view(patcher->first_view())->canvas.get();
    ASSERT_TRUE(comes_about([&] { return canvas->reallyContains(juce::Point(5, 5), true); }));
    auto point_at = [&](double x, double y) {
        auto* peer = canvas->getPeer();
        peer->handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse,
            canvas->canvasToComponentPoint({ x, y }, peer->getComponent()).toFloat(), 0, 0, 0, juce::Time::currentTimeMillis());
        return take_heard();
    };
    point_at(100, 100);
    first->frees_itself = second->frees_patcher = true;
    EXPECT_EQ(point_at(60, 40), "enter ");
    EXPECT_FALSE(is_object(first));
    EXPECT_EQ(point_at(160, 40), "enter ");
    EXPECT_FALSE(is_object(patcher));
}

TEST_F(DisplayedPatcherViews, ShowWhatJoinsThePresentation)
{
    auto* b = square(50, 30);
    object_attr_setdouble_array(b, sym::presentation_rect, 4, std::array { 50.0, 30.0, 40.0, 20.0 }.data());
    patcher->vis();
    auto* view = as_view(patcher->first_view());
    auto* canvas = view->canvas.get();
    ASSERT_TRUE(comes_about([&] { return canvas->reallyContains(juce::Point(5, 5), true); }));
    object_attr_setchar(view, sym::presentation, 1);
    ASSERT_TRUE(
        comes_about([&] { return !canvas->transform.animator.isAnimating() && pixel(view, 60, 40) == juce::Colours::white; }));
    object_attr_setchar(b, sym::presentation, 1);
    EXPECT_EQ(pixel(view, 60, 40), juce::Colours::red);
}

TEST_F(PatcherViews, ScrollAsFarAsTheBoxesReach)
{
    auto* view = open();
    auto& canvas = *view->canvas;
    canvas.setSize(300, 200);
    auto span = [&] {
        canvas.updateLayout();
        t_rect r = canvas.wholeArea();
        return std::to_string(int(r.x)) + ' ' + std::to_string(int(r.y)) + ' ' + std::to_string(int(r.width)) + ' '
            + std::to_string(int(r.height));
    };
    EXPECT_EQ(span(), "0 0 300 200");
    auto* far = square(500, 100);
    EXPECT_EQ(span().substr(0, 8), "0 0 540 ");
    auto* outside = square(-100, -50);
    EXPECT_EQ(canvas.visibleArea().x, 0);
    EXPECT_EQ(span().substr(0, 12), "-100 -50 640");
    EXPECT_LT(canvas.wholeArea().height, 250);      // no second scroll bar because of the first
    EXPECT_EQ(canvas.visibleArea().x, 0);

    canvas.scrollToShowRect({ 500, 100, 40, 20 }, false);
    t_rect seen = canvas.visibleArea();
    EXPECT_EQ(seen.x + seen.width, 540);
    object_free(far);
    object_free(outside);
    canvas.scrollToCanvasPoint({ 0, 0 }, false);
    EXPECT_EQ(span(), "0 0 300 200");

    canvas.setZoom(1.005);
    EXPECT_EQ(view->zoom(), 1);
    object_attr_setfloat(view, sym::zoomfactor, 3);
    int32_t x, y;
    double back_x, back_y;
    object_method(view, sym::canvastoscreen, 12.0, 7.0, &x, &y);
    object_method(view, gensym("screentocanvas"), x, y, &back_x, &back_y);
    EXPECT_NEAR(back_x, 12, 1e-5);
    EXPECT_NEAR(back_y, 7, 1e-5);
}

// The layer of the cords is kept as an image, of which only what has been drawn is copied.
TEST_F(PatcherViews, KeepPicturesOfCordsUpToDate)
{
    t_jbox* boxes[6];
    for (int i = 0; i < 6; ++i)
        boxes[i] = static_cast<t_jbox*>(
            newobject_sprintf(patcher, "@kivclass newobj @text t @patching_rect %d %d 30 22", i * 93, i % 3 * 120));
    for (int i = 1; i < 6; ++i)
        EXPECT_EQ(jpatcher_connectboxes(boxes[0], patcher, 0, boxes[i], 0, -1, 0), 0);
    auto& canvas = *open()->canvas;
    auto& content = canvas.content;
    auto differing = [&] {
        canvas.updateLayout();
        auto area =
            content.getLocalArea(&canvas, canvas.getLocalBounds()).getIntersection(content.getLocalBounds());      // in sight
        auto kept = content.createComponentSnapshot(content.getLocalBounds()), fresh = canvas.paintToImage({});
        EXPECT_EQ(kept.getBounds(), fresh.getBounds());
        int count = 0;
        for (int y = area.getY(); y < area.getBottom(); ++y)
            for (int x = area.getX(); x < area.getRight(); ++x)
                count += std::abs(kept.getPixelAt(x, y).getRed() - fresh.getPixelAt(x, y).getRed()) > 8;      // blended twice
        return count;
    };
    EXPECT_EQ(differing(), 0);
    std::array place { 300.0, 230.0 };
    object_attr_setdouble_array(boxes[4], sym::patching_position, 2, place.data());
    EXPECT_EQ(differing(), 0);
    object_free(boxes[5]);
    EXPECT_EQ(differing(), 0);
    canvas.setZoom(1.5);
    EXPECT_EQ(differing(), 0);
}

// A placeholder gets its inlets and outlets with its cords, and the ends of those that came before move along.
TEST_F(PatcherViews, ShowTheCordsOfAPlaceholderWhole)
{
    auto* view = open();
    const char lines[] = "#P newex 10 90 300 9 no.such.object; #P button 10 10 15 0; #P button 200 150 15 0; #P connect 1 0 2 0;"
                         "#P connect 1 0 2 3; #P connect 1 0 2 9; #P connect 2 0 0 0; #P connect 2 7 0 0;";
    auto* text = binbuf_new();
    binbuf_parsetext(text, lines, sizeof lines - 1, 1);
    jpatcher_evalbinbuf(patcher, text, 0);
    object_free(text);
    posted();
    ASSERT_EQ(patcher->lines().size(), 5u);
    for (auto* l : patcher->lines()) {
        auto* c = view->canvas->getComponentForPatchline(l);
        auto shown = c->getBounds();
        c->updateZoomedBounds();
        EXPECT_EQ(shown, c->getBounds()) << l->outletnum << " to " << l->inletnum;
    }
}

TEST_F(PatcherViews, GoWithTheirPatcher)
{
    auto *first = open(), *second = open();
    EXPECT_EQ(patcher->view_count(), 2);
    EXPECT_EQ(object_attr_getobj(first, sym::nextview), second);
    object_method(first, sym::close);
    EXPECT_FALSE(is_object(first));
    EXPECT_TRUE(is_object(patcher));
    object_method(second, sym::close);
    EXPECT_FALSE(is_object(second));
    EXPECT_FALSE(is_object(patcher));

    patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    first = open();
    object_free(patcher);
    EXPECT_FALSE(is_object(first));
}

TEST_F(PatcherViews, CloseWithTheirWindow)
{
    square(10, 10);
    patcher->vis();
    auto* view = as_view(patcher->first_view());
    ASSERT_TRUE(view && view->window);
    EXPECT_TRUE(view->visible);
    auto* window = view->window;
    t_rect r;
    EXPECT_EQ(patcherview_get_rect(view, &r), 0);
    EXPECT_EQ(r.width, 640);
    object_method_typed(patcher, sym::wclose, 0, nullptr, nullptr);
    EXPECT_FALSE(is_object(patcher));
    EXPECT_FALSE(is_object(view));
    EXPECT_FALSE(is_object(window));
}

TEST_F(PatcherViews, WriteTheirWindowWhenThePatcherIsAsked)
{
    auto* text = binbuf_new();
    patcher->vis();
    patcher->save_window(text, sym::hash_P);
    int32_t type = 0, value = 0;
    t_atom receiver {};
    EXPECT_EQ(binbuf_getatom(text, &type, &value, &receiver), 0);
    EXPECT_EQ(atom_getsym(&receiver), sym::hash_P);
    object_free(text);
}

TEST_F(PatcherViews, ShowPatchersInBoxes)
{
    auto text = R"({"box": {"kivclass": "bpatcher", "embed": 1, "patching_rect": [100, 100, 80, 60], "offset": [30, 0],
        "patcher": {"locked": 0, "boxes": [{"box": {"kivclass": "square", "id": "a", "patching_rect": [50, 10, 20, 20]}}], "lines": []}}})";
    auto* d = dictionary_new();
    ASSERT_EQ(dictionary_deserializeblob(d, int32_t(std::strlen(text)), text), 0);
    t_dictionary* contents = nullptr;
    dictionary_getdictionary(d, sym::box, &contents);
    auto* b = patcher->make_box(contents);
    object_free(d);
    auto* view = open();
    EXPECT_EQ(pixel(view, 125, 115), juce::Colours::red);
    EXPECT_EQ(pixel(view, 155, 115), juce::Colours::white);
    EXPECT_EQ(static_cast<t_jpatcher*>(b->object)->view_count(), 1);
    EXPECT_TRUE(as_view(static_cast<t_jpatcher*>(b->object)->first_view())->is_locked());      // as the one around it
    view->visible = 1;
    object_attr_setfloat_array(b, sym::offset, 2, std::array { 0.0f, 0.0f }.data());
    for (double end = raw_time() + 100; raw_time() < end;)
        milf_idle();
    EXPECT_EQ(pixel(view, 155, 115), juce::Colours::red);
    EXPECT_EQ(pixel(view, 125, 115), juce::Colours::white);
    object_attr_setfloat_array(b, sym::offset, 2, std::array { 30.0f, 0.0f }.data());
    auto* c = view->canvas->getComponentForObject(b);
    auto& content = view->canvas->content;
    EXPECT_TRUE(c->isParentOf(content.getComponentAt(view->canvas->canvasToComponentPoint({ 125, 115 }, content))));

    auto* inside = static_cast<t_jpatcher*>(b->object);
    object_attr_setsym(b, sym::hint, gensym("a panel"));
    auto& panel = *as_view(inside->first_view())->canvas;
    auto& in_panel = *panel.getComponentForObject(inside->boxes()[0]);
    panel.mouse->reportToOuterPatcher(true);
    EXPECT_EQ(current_clue().text, "a panel");
    panel.mouse->reportToOuterPatcher(false);
    in_panel.pointerEntered(mouse_at(in_panel, 5, 5));
    EXPECT_EQ(current_clue().text, "a panel");
    in_panel.mouseExit(mouse_at(in_panel, 5, 5));
    EXPECT_EQ(current_clue().text, "");
    auto* shown = as_view(object_reveal(inside->boxes()[0], 1));
    ASSERT_TRUE(shown);
    EXPECT_TRUE(shown->frame);      // in a window of its own
    EXPECT_FALSE(shown->is_locked());
    object_method(shown, sym::close);
    EXPECT_EQ(inside->view_count(), 1);
    object_free(b);
}

// Shows the patchers that it owns in a way of its own.
struct Opener : kiv::Object {
    t_object* open(t_jpatcher*) { return answer; }
    t_object* answer = nullptr;
};

TEST_F(PatcherViews, AreChosenByThePatchersOwnerWhenABoxIsRevealed)
{
    kiv::Class<Opener>("test.opener", sym::nobox).raw<&Opener::open>("openassoc");
    auto* opener = kiv::make<Opener>();
    opener->answer = opener;
    auto* b = newobject_sprintf(patcher, "@kivclass square");
    object_attr_setobj(patcher, sym::owner, opener);
    EXPECT_EQ(object_reveal(b, 1), opener);
    EXPECT_EQ(patcher->view_count(), 0);
    object_attr_setobj(patcher, sym::owner, nullptr);
    object_free(opener);
}

TEST_F(PatcherViews, OpenSubpatchersByDoubleClick)
{
    auto* b = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass newobj @text \"p inside\" @patching_rect 10 10 60 22"));
    auto* inside = static_cast<t_jpatcher*>(b->object);
    auto* view = open();
    auto& c = *view->canvas->getComponentForObject(b);
    c.mouseDoubleClick(mouse_at(c, 20, 10));
    ASSERT_EQ(inside->view_count(), 1);
    EXPECT_TRUE(as_view(inside->first_view())->visible);
    object_method_typed(inside, sym::wclose, 0, nullptr, nullptr);
    EXPECT_TRUE(is_object(inside));
    EXPECT_TRUE(inside->view_count() == 0 || !as_view(inside->first_view())->visible);
}

TEST_F(PatcherViews, PlayTheEverydayBoxes)
{
    auto* m = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass message @text \"7\" @patching_rect 10 10 50 22"));
    auto* n = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass number @patching_rect 10 60 50 22"));
    ASSERT_TRUE(m && n);
    EXPECT_EQ(jpatcher_connectboxes(m, patcher, 0, n, 0, -1, 0), 0);
    auto* view = open();
    auto value = [&] {
        int32_t argc = 0;
        t_atom* argv = nullptr;
        object_method(n, sym::getvalueof, &argc, &argv);
        int32_t number = atom_getlong(argv);
        sysmem_freeptr(argv);
        return number;
    };
    auto& message = *view->canvas->getComponentForObject(m);
    message.mouseDown(mouse_at(message, 20, 10));
    message.mouseUp(mouse_at(message, 20, 10));
    EXPECT_EQ(value(), 7);

    auto& number = *view->canvas->getComponentForObject(n);
    for (char key : { '4', '3', '\b', '2' })
        EXPECT_TRUE(number.keyPressed(juce::KeyPress(key, 0, juce::juce_wchar(key))));
    EXPECT_EQ(value(), 7);
    number.keyPressed(juce::KeyPress(juce::KeyPress::returnKey, 0, '\r'));
    number.keyStateChanged(false);      // all are released
    EXPECT_EQ(value(), 42);
    object_method(n, gensym("mousedragdelta"), view, t_pt { 0, -5 }, 0);
    EXPECT_EQ(value(), 5);      // from where the button went down
}

TEST_F(PatcherViews, TellBoxesAndTheDelegateWhichKeysAreHeldDown)
{
    struct Listener : kiv::Object {
        static Listener* create() { return kiv::make<Listener>(); }
        bool key(t_object*, int32_t, int32_t modifiers, int32_t)
        {
            heard += std::to_string(modifiers) + ' ';
            return false;
        }
    };
    kiv::Class<Listener>("patcherview.keys").raw<&Listener::key>("key");
    auto* b =
        static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass newobj @text patcherview.keys @patching_rect 10 10 90 22"));
    auto* view = open();
    auto& box = *view->canvas->getComponentForObject(b);
    box.mouseDown(mouse_at(box, 20, 10));
    box.mouseUp(mouse_at(box, 20, 10));
    juce::KeyPress four('4', 0, '4');
    box.keyPressed(four);
    box.keyPressed(four);
    EXPECT_EQ(take_heard(), "0 512 ");
    object_attr_setobj(view, gensym("keydelegate"), b->object);
    view->canvas->handleKey(four);
    view->canvas->handleKey(four);
    EXPECT_EQ(take_heard(), "0 512 ");
    box.keyStateChanged(false);
    view->canvas->handleKeyState();
    object_free(b);
    EXPECT_FALSE(view->keydelegate) << "another object may get its place in the memory, and its keys";
}

TEST_F(PatcherViews, TellObjectsNothingThatOnlyHasTheNameOfAUsersMessage)
{
    struct Listener : kiv::Object {
        static Listener* create() { return kiv::make<Listener>(); }
        void hear(int32_t number) { heard += std::to_string(number) + ' '; }
    };
    kiv::Class<Listener>("patcherview.listener").on<&Listener::hear>("mousedown").on<&Listener::hear>("key");
    auto* b = static_cast<t_jbox*>(
        newobject_sprintf(patcher, "@kivclass newobj @text patcherview.listener @patching_rect 10 10 90 22"));
    auto& box = *open()->canvas->getComponentForObject(b);
    box.mouseDown(mouse_at(box, 20, 10));
    box.mouseUp(mouse_at(box, 20, 10));
    EXPECT_FALSE(box.keyPressed(juce::KeyPress('4', 0, '4')));
    EXPECT_EQ(take_heard(), "");
    t_atom four = as_atom(4);
    object_method_typed(b->object, sym::key, 1, &four, nullptr);
    EXPECT_EQ(take_heard(), "4 ");
}

}
