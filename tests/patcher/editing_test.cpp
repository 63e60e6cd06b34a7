// What the editor does with a patcher: a view notes its notifications, cords are drawn, bent and joined, boxes find their
// neighbours.
#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/jgraphics.h>
#include <kiv/jpatchline.h>
#include <kiv/surface.h>
#include <kiv/uibox.h>

#include "core/atoms/atom.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "patcher/box/drag.h"
#include "patcher/box/sets.h"
#include "patcher/cords/patchline.h"
#include "patcher/hooks.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

std::string received;
std::string take_received() { return std::exchange(received, {}); }

void note(const char* kind, kiv::Atoms atoms)
{
    received += std::string(kind) + atom_getsym(&atoms[0])->name;
    if (atoms.size() > 1 && is_box(atoms[1].o))
        received += std::string(":") + as_box(atoms[1].o)->id->name;
    received += ' ';
}

struct Watcher : kiv::Object {
    static Watcher* create(t_jpatcher* p)
    {
        auto* x = kiv::make<Watcher>();
        p->add_view(x);
        return x;
    }
    void patcher_notify(t_symbol*, kiv::Atoms atoms) { note("", atoms); }
    void box_notify(t_symbol*, kiv::Atoms atoms) { note("box.", atoms); }
    void line_notify(t_symbol*, kiv::Atoms atoms)
    {
        note("line.", atoms);
        if (atoms[0].s == sym::free)
            static_cast<t_jpatchline*>(atoms[1].o)->path();      // as a view does, which lets the cord fade
    }
    void window(t_symbol*, kiv::Atoms atoms) { note("window.", atoms); }
    void get_frame(void** frame) { *frame = this; }
    char visible = 1;
    char presentation = 0;
    char locked = 0;
    t_object* patcher = nullptr;
};

// A box with two inlets and two outlets, of which the first sends values.
struct Port : kiv::Box {
    void build(t_dictionary*)
    {
        outlet_new(this, nullptr);
        outlet_new(this, "signal");
        inlet_new(this, nullptr);
    }
    void set(int32_t) { }
    void start(int32_t outlet, int32_t* index) { *index = 40 + outlet; }
    void value(int32_t index, int32_t* count, t_atom** atoms)
    {
        t_atom answer = as_atom(index * 2);
        atoms_copyout(count, atoms, 1, &answer);
    }
    void end(int32_t) { received += "end "; }
};

struct Dragged : kiv::Object {
    Dragged(const char* name, const char* role)
        : name(gensym(name))
        , dragrole(gensym(role))
    {
    }
    t_symbol* get_name() const { return name; }
    t_symbol* name;
    t_symbol* dragrole;
    double color[4] { 1, 0.5, 0, 1 };
};

class Editing : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Watcher>("watcher", sym::nobox)
            .on<&Watcher::patcher_notify>("patchernotify")
            .on<&Watcher::box_notify>("boxnotify")
            .on<&Watcher::line_notify>("linenotify")
            .on<&Watcher::window>("window")
            .raw<&Watcher::get_frame>("getframecomponent")
            .attribute<&Watcher::visible>("visible")
            .attribute<&Watcher::presentation>("presentation")
            .attribute<&Watcher::locked>("locked")
            .attribute<&Watcher::patcher>("patcher");
        kiv::BoxClass<Port>("port", JBOXCLASS_FONT)
            .on<&Port::set>("int")
            .on<&Port::set>("signal")
            .raw<&Port::start>("signal_startprobe")
            .raw<&Port::value>("signal_probevalue")
            .raw<&Port::end>("signal_endprobe");
        kiv::Class<Dragged>("dragged", sym::nobox)
            .raw<&Dragged::get_name>("getname")
            .attribute<&Dragged::dragrole>("dragrole")
            .attribute<&Dragged::color>("color");
        redraw_interval = -1;
    }
    static void TearDownTestSuite() { redraw_interval = 33.333333; }
    void SetUp() override
    {
        posted();
        p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        view = Watcher::create(p);
        upper = add("upper", 100, 50);
        lower = add("lower", 102, 200);
        far = add("far", 400, 210);
        sysqelem_service();
        take_received();
    }
    void TearDown() override
    {
        if (is_object(p))
            object_free(p);
        object_free(view);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    t_jbox* add(const char* id, double x, double y)
    {
        auto* d = dictionary_new();
        dictionary_appendsym(d, sym::kivclass, gensym("port"));
        dictionary_appendsym(d, sym::id, gensym(id));
        t_rect rect { x, y, 60, 20 };
        dictionary_appendtrect(d, sym::patching_rect, &rect);
        auto* b = p->make_box(d);
        object_free(d);
        return b;
    }
    t_jpatchline* cord(t_jbox* source, int32_t outlet, t_jbox* destination, int32_t inlet)
    {
        auto atoms = atoms_of(
            static_cast<t_object*>(p), static_cast<t_object*>(source), outlet, static_cast<t_object*>(destination), inlet);
        return static_cast<t_jpatchline*>(object_new_typed(sym::nobox, sym::jpatchline, 5, atoms.data()));
    }

    t_jpatcher* p;
    Watcher* view;
    t_jbox *upper, *lower, *far;
};

TEST_F(Editing, ViewsHearOfEveryChange)
{
    auto say = [&](const char* what, auto change, const char* heard) {
        SCOPED_TRACE(what);
        change();
        sched_servicequeue();
        sysqelem_service();
        EXPECT_EQ(take_received(), heard);
    };
    t_jpatchline* l = nullptr;
    say(
        "a cord", [&] { l = cord(upper, 0, lower, 0); }, "line.newobject ");
    say(
        "the same again", [&] { EXPECT_FALSE(cord(upper, 0, lower, 0)); }, "");
    say(
        "its colour",
        [&] {
            object_attr_setdouble_array(l, sym::color, 4, std::array { 1.0, 0.0, 0.0, 1.0 }.data());
        },
        "line.color ");
    say(
        "a box moves", [&] { object_attr_setfloat(upper, sym::patching_position, 90); },
        "box.patching_rect:upper line.linechanged ");
    auto both = atoms_of(sym::patching_rect, 5.0, 5.0, static_cast<t_object*>(upper), static_cast<t_object*>(lower));
    say(
        "both of its boxes move", [&] { object_method_typed(p, gensym("moveboxes"), 5, both.data(), nullptr); },
        "box.patching_rect:upper box.patching_rect:lower line.linechanged ");
    say(
        "redraw, twice",
        [&] {
            jbox_redraw(far);
            jbox_redraw(far);
        },
        "box.redraw:far ");
    say(
        "redraw again", [&] { jbox_redrawcontents(far); }, "box.redrawcontents:far ");
    say(
        "focus", [&] { jbox_grabfocus(far); }, "box.grabfocus:far ");
    say(
        "to the front", [&] { object_method(upper, sym::bringtofront); }, "box.zorder:upper ");
    say(
        "the title", [&] { jpatcher_set_title(p, gensym("x")); }, "title ");
    say(
        "a box goes", [&] { object_free(lower); }, "box.free:lower line.free ");
    say(
        "the patcher goes", [&] { object_free(p); }, "free ");
}

TEST_F(Editing, CordsAreDrawnByHand)
{
    auto* l = cord(upper, 1, nullptr, -1);
    ASSERT_TRUE(l);
    jpatchline_insertsegment(l, -1, 150, 120);
    EXPECT_EQ(l->points().size(), 2u);
    l->straightthresh = 5;
    EXPECT_EQ(jpatchline_setmidpoint_snapped(-1, l->start().x + 4, 130, l), 0);
    EXPECT_EQ(l->end().x, l->start().x);
    EXPECT_EQ(p->lines().size(), 1u);

    auto* written = dictionary_new();
    p->write(written);      // without what isn't done yet
    EXPECT_TRUE(entry_atoms(written, sym::lines).empty());
    object_free(written);

    l->remove_segment(-1);
    EXPECT_EQ(object_method(l, gensym("completeconnection"), upper, 0), -1);      // to itself
    EXPECT_EQ(object_method(l, gensym("completeconnection"), lower, 1), 0);
    EXPECT_TRUE(l->is_whole());
    EXPECT_EQ(p->line_from_objects(upper, lower, 1, 1), l);

    auto* other = cord(nullptr, -1, far, 0);      // and from below
    ASSERT_TRUE(other);
    object_free(far);      // takes the unfinished cord with it
    EXPECT_EQ(p->lines().size(), 1u);
}

TEST_F(Editing, CornersRunStraight)
{
    auto* l = cord(upper, 0, lower, 0);
    double x = l->start().x, end = l->end().x;
    l->midpoints = { { x + 3, 90 }, { 300, 93 }, { 301, 150 }, { end - 2, 149 } };
    object_method(l, gensym("straighten"), 1);
    EXPECT_EQ(l->midpoints[0].x, x);
    EXPECT_EQ(l->midpoints[1].y, l->midpoints[0].y);
    EXPECT_EQ(l->midpoints[2].x, l->midpoints[1].x);
    EXPECT_EQ(l->midpoints[3].x, end);
    l->midpoints = { { x + 30, 90 } };
    object_method(l, gensym("straighten"), 1);
    EXPECT_EQ(l->midpoints[0].x, x + 30);
    object_method(l, gensym("lineup"));
    EXPECT_EQ(l->midpoints[0].x, end);
    EXPECT_EQ(l->midpoints[0].y, l->start().y);
}

// The context that views draw into.
t_jgraphics* g_context;

TEST_F(Editing, CordsAreSeen)
{
    auto* l = cord(upper, 0, lower, 0);
    l->midpoints = { { l->start().x, 120 }, { 140, 120 }, { 140, 170 } };
    t_rect bounds;
    jpatchline_getbounds(l, &bounds);
    auto usual = std::exchange(patcher_hooks.graphics_of, [](void*) { return g_context; });
    auto is_drawn = [&](double x, double y, int32_t is_selected) {
        auto* surface = jgraphics_image_surface_create(SURFACE_ARGB, 200, 250);
        g_context = jgraphics_create(surface);
        object_method(l, sym::paint, view, is_selected, 0);
        t_jrgba color;
        jgraphics_image_surface_get_pixel(surface, int32_t(x - bounds.x), int32_t(y - bounds.y), &color);
        jgraphics_destroy(g_context);
        jgraphics_surface_destroy(surface);
        return color.alpha > 0.3;
    };
    EXPECT_TRUE(is_drawn(139.5, 150, 0));
    EXPECT_FALSE(is_drawn(137.5, 150, 0));
    EXPECT_TRUE(is_drawn(137.5, 150, 1));
    EXPECT_FALSE(is_drawn(100, 150, 1));
    EXPECT_LT(bounds.x, l->start().x - 2);
    patcher_hooks.graphics_of = usual;
}

TEST_F(Editing, ADisabledCordPassesNothing)
{
    auto* l = cord(upper, 1, lower, 0);
    auto* o = static_cast<t_outlet*>(jbox_getoutlet(upper, 1));
    auto count = [&] { return outlet_canadd(o, jbox_getinlet(lower, 0)); };
    EXPECT_FALSE(count());
    object_attr_setlong(l, gensym("disabled"), 1);
    EXPECT_TRUE(count());
    object_attr_setlong(l, gensym("disabled"), 0);
    EXPECT_FALSE(count());
    object_attr_setlong(l, gensym("disabled"), 1);
    object_free(l);
}

TEST_F(Editing, ProbesAskTheSource)
{
    auto *signal = cord(upper, 0, lower, 0), *message = cord(upper, 1, lower, 1);
    int32_t index = 0, count = 0;
    t_atom* atoms = nullptr;
    EXPECT_EQ(object_method(message, gensym("startprobe"), &index), -1);
    EXPECT_EQ(object_method(signal, gensym("startprobe"), &index), 0);
    object_method(signal, gensym("getprobevalue"), index, &count, &atoms);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(atom_getlong(atoms), 80);
    sysmem_freeptr(atoms);
    take_received();
    object_method(signal, gensym("endprobe"));
    object_method(signal, gensym("endprobe"));
    EXPECT_EQ(take_received(), "end ");
    EXPECT_TRUE(jpatchline_carriestype(signal, gensym("signal")));
    EXPECT_FALSE(jpatchline_carriestype(message, gensym("signal")));
}

TEST_F(Editing, BoxesFindTheirNeighbours)
{
    std::vector all { upper, lower, far };
    t_rect bounds = jpatcher_getboundsofobjects(nullptr, all);
    EXPECT_EQ(bounds.x, 100);
    EXPECT_EQ(bounds.width, 360);
    EXPECT_EQ(bounds.height, 180);
    EXPECT_EQ(jpatcher_nearestbox(all, { 110, 60 }, nullptr), upper);
    EXPECT_EQ(jpatcher_nearestbox(all, { 390, 0 }, nullptr), far);
    EXPECT_EQ(jpatcher_nearestboxindirection(nullptr, p, upper, Direction::DOWN), lower);
    EXPECT_EQ(jpatcher_nearestboxindirection(nullptr, p, lower, Direction::RIGHT), far);
    EXPECT_EQ(jpatcher_nearestboxindirection(nullptr, p, upper, Direction::UP), nullptr);
    EXPECT_EQ(jbox_nearestiolet(upper, nullptr, true, { 160, 70 }), 1);

    t_pt point { 104, 300 };
    std::vector moving { far };
    EXPECT_EQ(jpatcher_alignbox(p, nullptr, point, {}, moving, Edge::LEFT, 5), lower);
    EXPECT_EQ(point.x, 102);
    EXPECT_EQ(jpatcher_alignbox(p, nullptr, point, {}, moving, Edge::TOP, 5), nullptr);

    cord(upper, 0, lower, 0);
    cord(upper, 1, lower, 1);
    std::vector lowest { lower };
    auto found = jpatcher_findcordalignment(p, lower, lowest, false, 5);
    EXPECT_EQ(found.port, 1);
    EXPECT_TRUE(found.is_inlet);
    EXPECT_EQ(found.here.x - found.there.x, 2);
    EXPECT_EQ(jpatcher_findcordalignment(p, far, moving, false, 5).port, -1);

    std::vector ends { upper, lower }, one { upper };
    EXPECT_EQ(jpatcher_getlines_between(p, ends).size(), 2u);
    EXPECT_EQ(jpatcher_getlines_between(p, one).size(), 0u);
    EXPECT_EQ(jpatcher_getlines_touching(p, one).size(), 2u);
}

TEST_F(Editing, ReferencesOutliveWhatTheyName)
{
    auto* l = cord(upper, 1, lower, 0);
    auto *box = jpatcher_make_objectref(lower), *line = jpatcher_make_objectref(l);
    EXPECT_EQ(jpatcher_resolve_objectref(reinterpret_cast<t_object*>(line), p), l);
    object_free(lower);
    EXPECT_EQ(jpatcher_resolve_objectref(reinterpret_cast<t_object*>(box), p), nullptr);
    EXPECT_EQ(jpatcher_resolve_objectref(reinterpret_cast<t_object*>(line), p), nullptr);
    lower = add("lower", 0, 0);
    l = cord(upper, 1, lower, 0);
    EXPECT_EQ(jpatcher_resolve_objectref(reinterpret_cast<t_object*>(box), p), lower);
    EXPECT_EQ(jpatcher_resolve_objectref(reinterpret_cast<t_object*>(line), p), l);
    EXPECT_EQ(jpatcher_resolve_objectref(upper, p), upper);
    object_free(box);
    object_free(line);
}

TEST_F(Editing, AReplacedBoxKeepsItsPlaceAndCords)
{
    cord(upper, 0, lower, 0)->insert_segment(-1, 150, 160);
    object_attr_setlong(cord(lower, 1, far, 0), sym::disabled, 1);
    jbox_set_varname(lower, gensym("fresh"));
    auto* d = dictionary_new();
    dictionary_appendsym(d, sym::kivclass, gensym("port"));
    dictionary_appendsym(d, sym::varname, gensym("fresh"));
    auto atoms = atoms_of(static_cast<t_object*>(d), static_cast<t_object*>(lower));
    object_method_typed(p, gensym("replace"), 2, atoms.data(), nullptr);
    object_free(d);
    auto* fresh = p->box_by_name(gensym("fresh"));
    ASSERT_TRUE(fresh);
    EXPECT_EQ(fresh->patching_rect.x, 102);
    EXPECT_EQ(fresh->patching_rect.y, 200);
    EXPECT_EQ(p->box_count(), 3);
    EXPECT_EQ(p->lines().size(), 2u);
    ASSERT_TRUE(p->line_from_objects(upper, fresh, 0, 0));
    EXPECT_EQ(p->line_from_objects(upper, fresh, 0, 0)->midpoints.size(), 1u);
    ASSERT_TRUE(p->line_from_objects(fresh, far, 1, 0));
    EXPECT_TRUE(p->line_from_objects(fresh, far, 1, 0)->disabled);
}

TEST_F(Editing, ErrorsWaitToBeRead)
{
    jpatcher_adderror(p, upper, "first", lower, 3, "where");
    jpatcher_adderror(p, upper, "second", nullptr, 0, nullptr);
    jpatcher_adderror(p, upper, "first", nullptr, 0, nullptr);
    const char *text = nullptr, *link = nullptr;
    t_object* culprit = nullptr;
    int32_t parameter = 0;
    jpatcher_geterror(p, &culprit, &text, nullptr, &parameter, &link);
    EXPECT_STREQ(text, "first");
    EXPECT_STREQ(link, "where");
    EXPECT_EQ(culprit, upper);
    EXPECT_EQ(parameter, 3);
    take_received();
    jpatcher_dismisserror(p);
    EXPECT_EQ(take_received(), "obtrusiveerror ");
    jpatcher_geterror(p, nullptr, &text, nullptr, nullptr, nullptr);
    EXPECT_STREQ(text, "second");
    jpatcher_dismisserror(p);
    jpatcher_geterror(p, nullptr, &text, nullptr, nullptr, nullptr);
    EXPECT_STREQ(text, "");
}

TEST_F(Editing, DependenciesGoIntoTheDocument)
{
    auto* name = gensym("picture.png");
    EXPECT_EQ(jpatcher_adddependency(p, name, 7), 0);
    EXPECT_EQ(jpatcher_adddependency(p, name, 7), -1);
    EXPECT_EQ(jpatcher_adddependency(p, gensym("other"), 8), 0);
    auto* d = dictionary_new();
    EXPECT_EQ(jpatcher_appenddependencies(p, d), 0);
    EXPECT_EQ(jpatcher_removedependency(name, 0, p), 0);
    EXPECT_EQ(jpatcher_removedependency(name, 0, p), -1);
    EXPECT_EQ(jpatcher_readdependencies(p, d), 0);
    uint32_t type = 0;
    EXPECT_EQ(jpatcher_getdependency(p, 0, &type, &name), 0);
    EXPECT_EQ(type, 7u);
    EXPECT_EQ(jpatcher_getdependency(p, 2, &type, &name), -1);
    object_free(d);
}

// ---- things that are dropped ----------------------------------------------------------------------------------------

TEST_F(Editing, DroppedNamesBecomeConnectedMessages)
{
    struct Case {
        const char *what, *name, *role;
        int boxes, lines;
    };
    view->patcher = p;
    for (auto& c : { Case { "a message", "int", "message", 1, 1 }, Case { "an unknown message", "nonsense", "message", 0, 0 },
             Case { "a colour", "", "color", 0, 0 }, Case { "anything else", "x", "file", 0, 0 } }) {
        SCOPED_TRACE(c.what);
        int32_t boxes = p->box_count();
        size_t lines = p->lines().size();
        auto* item = kiv::make<Dragged>(c.name, c.role);
        auto* drag = jdrag_new();
        jdrag_additem(drag, item);
        EXPECT_EQ(jdrag_fromstring(jdrag_tostring(drag)), drag);
        bool is_accepted = drag->is_accepted_by(lower, view);
        EXPECT_EQ(is_accepted, c.boxes || c.role == std::string("color"));
        object_method(lower, gensym("dragenter"), drag, view, nullptr, 0.0, 0.0);
        EXPECT_TRUE(lower->dragactive);
        object_method(lower, gensym("dragdrop"), drag, view, nullptr, 5.0, 5.0);
        EXPECT_FALSE(lower->dragactive);
        EXPECT_EQ(p->box_count(), boxes + c.boxes);
        EXPECT_EQ(p->lines().size(), lines + c.lines);
        std::string text = jdrag_tostring(drag);
        object_free(drag);
        EXPECT_EQ(jdrag_fromstring(text), nullptr);
        object_free(item);
    }
    EXPECT_EQ(jdrag_newfromcolor({ 1, 0, 0, 1 }), jdrag_newfromcolor({ 1, 0, 0, 1 }));
    posted();      // there is no "message" here: a placeholder stands for it
}

// An object that reads files of one role.
struct Reader : kiv::Object {
    static Reader* create() { return kiv::make<Reader>(); }
    int32_t accept(t_jdrag* drag, void*)
    {
        if (!jdrag_matchdragrole(drag, gensym("textfile"), 0))
            return 0;
        jdrag_object_add(drag, this, gensym("read"));
        return 1;
    }
    void read(t_symbol* name) { s_read = name->name; }
    static inline std::string s_read;
};

TEST_F(Editing, DroppedFilesReachTheObjectInABox)
{
    kiv::Class<Reader>("filereader").raw<&Reader::accept>("acceptsdrag_unlocked").on<&Reader::read>("read");
    view->patcher = p;
    auto* d = dictionary_new();
    dictionary_appendsym(d, sym::kivclass, sym::newobj);
    dictionary_appendstring(d, sym::text, "filereader");
    auto* box = p->make_box(d);
    object_free(d);
    auto* item = kiv::make<Dragged>("some words.txt", "textfile");
    auto* drag = jdrag_new();
    jdrag_additem(drag, item);
    EXPECT_TRUE(drag->is_accepted_by(box, view));
    object_method(box, gensym("dragdrop"), drag, view, nullptr, 5.0, 5.0);
    EXPECT_EQ(Reader::s_read, "some words.txt");
    object_free(drag);
    object_free(item);
}

}
