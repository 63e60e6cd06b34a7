// Windows: their place, title, flags, order, saving and closing.
#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/binbuf.h>
#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/geometry.h>
#include <kiv/path.h>
#include <kiv/scheduler.h>
#include <kiv/window.h>

#include <memory>
#include <optional>
#include <thread>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "files/markup/json.h"
#include "patcher/model/patcher.h"
#include "support/boxes.h"
#include "support/folders.h"
#include "support/own_process.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

// A document with a window, that records its messages and answers what the test wants.
struct Document : kiv::Object {
    static void set_up()
    {
        kiv::Class<Document>("testdocument", sym::nobox)
            .raw<&Document::get_component>("getcomponent")
            .raw<&Document::forbid>("forbidclose")
            .raw<&Document::ok_to_close>("okclose")
            .raw<&Document::close>("close")
            .raw<&Document::save_to>("saveto")
            .raw<&Document::activate>("activate")
            .raw<&Document::made_again>("recreate_vis")
            .attribute<&Document::windowrect>("windowrect")
            .attribute<&Document::rect>("rect")
            .attribute<&Document::title>("title")
            .attribute<&Document::filepath>("filepath")
            .attribute<&Document::dirty>("dirty")
            .attribute<&Document::patcher>("patcher")
            .attribute<&Document::hashorizscroll>("hashorizscroll")
            .attribute<&Document::hasvertscroll>("hasvertscroll");
    }
    void closed()
    {
        if (window)
            object_free(window);
        component.reset();
    }

    void get_component(juce::Component** c) { *c = component.get(); }
    int32_t forbid() { return forbids; }
    void ok_to_close(const char* text, int16_t* answer)
    {
        question = text;
        *answer = int16_t(closing_answer);
    }
    void close()
    {
        received += "close ";
        object_free(std::exchange(window, nullptr));
    }
    int32_t save_to(const char* name, t_pathid, int32_t)
    {
        received += "save " + std::string(name) + " ";
        return save_answer;
    }
    void activate(int32_t is_on) { received += is_on ? "on " : "off "; }

    void made_again() { received += "again "; }

    t_object* window = nullptr;
    std::unique_ptr<juce::Component> component = std::make_unique<juce::Component>();
    double windowrect[4] {};
    double rect[4] { 10, 20, 300, 200 };
    t_symbol* title = gensym("Song");
    t_symbol* filepath = sym::empty;
    t_object* patcher = nullptr;
    char dirty = 0, hashorizscroll = 1, hasvertscroll = 1;
    int32_t forbids = 0, closing_answer = 3, save_answer = 0;
    std::string question, received;
};

class Windows : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        if (!kiv::class_of<Document>)
            Document::set_up();
    }
    void TearDown() override
    {
        for (auto* d : documents)
            if (is_object(d))
                object_free(d);
    }

    Document* open()
    {
        auto* d = kiv::make<Document>();
        documents.push_back(d);
        d->window = static_cast<t_object*>(object_new(sym::nobox, sym::jwind, d));
        EXPECT_NE(d->window, nullptr);
        return d;
    }
    Document* show()
    {
        auto* d = open();
        object_method(d->window, sym::vis);
        return d;
    }

    std::vector<Document*> documents;
};

juce::TopLevelWindow* native(Document* d) { return d->component->findParentComponentOfClass<juce::TopLevelWindow>(); }

void send(t_object* window, std::initializer_list<t_atom> atoms)
{
    AtomList list(int32_t(atoms.size()), atoms.begin());
    object_method(window, sym::window, sym::window, list.size(), list.data());
}

t_atom word(const char* text) { return as_atom(gensym(text)); }

}

TEST_F(Windows, ShowTheComponentOfTheirOwner)
{
    auto* d = open();
    EXPECT_EQ(native(d), nullptr);
    object_method(d->window, sym::vis);
    ASSERT_NE(native(d), nullptr);
    EXPECT_EQ(native(d)->getName(), "Song");
    EXPECT_EQ(d->component->getWidth(), 800);
    t_rect wanted { 40.4, 50.5, 320, 240 }, rect;
    object_method(d->window, sym::setrect, &wanted);
    EXPECT_EQ(object_method(d->window, gensym("getrect"), &rect), -1);
    EXPECT_EQ(rect.x, 40);
    EXPECT_EQ(rect.y, 51);
    EXPECT_EQ(d->component->getLocalBounds(), juce::Rectangle<int>(320, 240));
    wanted = { 0, 0, 1e9, 300 };      // no picture could be as wide
    object_method(d->window, sym::setrect, &wanted);
    EXPECT_EQ(d->component->getLocalBounds(), juce::Rectangle<int>(8192, 300));
}

TEST_F(Windows, NeedAnOwner)
{
    EXPECT_EQ(object_new(sym::nobox, sym::jwind, nullptr), nullptr);
    EXPECT_EQ(object_new_typed(sym::nobox, sym::jwind, 0, nullptr), nullptr);
    auto* d = kiv::make<Document>();
    t_atom owner = as_atom(static_cast<t_object*>(d));
    auto* window = static_cast<t_object*>(object_new_typed(sym::nobox, sym::jwind, 1, &owner));
    EXPECT_EQ(object_attr_getobj(window, sym::assoc), d);
    object_free(d);      // the window only forgets it
    EXPECT_EQ(object_attr_getobj(window, sym::assoc), nullptr);
    object_free(window);
}

TEST_F(Windows, TellATitleThatHoldsAStar)
{
    auto* d = show();
    auto name = [&] { return native(d)->getName().toStdString(); };
    object_attr_setchar(d, sym::dirty, 1);
    EXPECT_EQ(name(), "Song*");
    object_attr_setsym(d, sym::title, gensym("2*3"));
    EXPECT_EQ(name(), "2*3*");
    object_attr_setchar(d->window, sym::dirty, 0);
    EXPECT_EQ(name(), "2*3");
    EXPECT_EQ(d->dirty, 0);
    std::thread([=] { object_attr_setsym(d, sym::title, gensym("Clock's")); }).join();
    EXPECT_EQ(name(), "2*3");      // only the main thread touches windows
    milf_idle();
    EXPECT_EQ(name(), "Clock's");
}

TEST_F(Windows, LieAboveEachOther)
{
    if (has_run_in_own_process())      // other tests leave windows of the system behind
        return;
    auto *a = show(), *b = show(), *c = show();
    a->received = b->received = c->received = "";
    auto order = [&] {
        std::string names;
        for (auto* w = jwind_gettopmost(); w; w = object_attr_getobj(w, sym::next))
            names += w == a->window ? 'a' : w == b->window ? 'b' : w == c->window ? 'c' : '?';
        return names;
    };
    EXPECT_EQ(order(), "cba");
    EXPECT_EQ(jwind_getactive(), c->window);
    EXPECT_EQ(object_attr_getobj(sym::kiv->thing, sym::activewindow), c->window);
    EXPECT_EQ(jwind_getbottommost(), a->window);

    object_method(a->window, sym::bringtofront);
    EXPECT_EQ(order(), "acb");
    EXPECT_EQ(a->received, "on ");
    EXPECT_EQ(c->received, "off ");
    EXPECT_EQ(object_attr_getchar(a->window, sym::active), 1);

    object_method(a->window, sym::sendtoback);
    EXPECT_EQ(order(), "cba");
    EXPECT_EQ(jwind_getactive(), c->window);
    object_method(c->window, gensym("sendbehind"), b->window);
    EXPECT_EQ(order(), "bca");

    typedmess(b->window, gensym("nextwindow"), 0, nullptr);
    EXPECT_EQ(order(), "cab");
    typedmess(b->window, gensym("previouswindow"), 0, nullptr);
    EXPECT_EQ(order(), "acb");
    object_method(c->window, sym::invis);      // nobody is led to a hidden one
    typedmess(a->window, gensym("nextwindow"), 0, nullptr);
    EXPECT_EQ(jwind_getactive(), b->window);
    typedmess(b->window, gensym("previouswindow"), 0, nullptr);
    EXPECT_EQ(jwind_getactive(), a->window);

    object_method(a->window, sym::invis);
    EXPECT_EQ(jwind_getactive(), nullptr);
    EXPECT_EQ(object_attr_getobj(sym::kiv->thing, sym::activewindow), nullptr);
    EXPECT_EQ(a->component->getParentComponent(), nullptr);
}

TEST_F(Windows, CloseAsTheOwnerWishes)
{
    auto* stays = show();      // the program would quit without one
    struct {
        int32_t holders, forbids, dirty, answer, save_answer;
        const char* received;
        int32_t result;
    } cases[] = {
        { 0, 0, 0, 0, 0, "close ", 0 }, { 0, 1, 0, 0, 0, "", -1 }, { 0, 0, 1, 2, 0, "close ", 0 }, { 0, 0, 1, 3, 0, "close ", 0 },
        { 0, 0, 1, 4, 0, "", -1 }, { 0, 0, 1, 0, 0, "close ", 0 },      // nobody can be asked here, so the changes go
        { 1, 0, 1, 4, 0, "", 0 }                                        // only hidden
    };
    for (auto& c : cases) {
        auto* d = show();
        d->received = "";
        d->dirty = char(c.dirty);
        d->forbids = c.forbids;
        d->closing_answer = c.answer;
        if (c.holders)
            object_method(d->window, sym::retain);
        EXPECT_EQ(typedmess(d->window, sym::close, 0, nullptr), c.result);
        auto received = d->received;
        if (auto off = received.find("off "); off != std::string::npos)
            received.erase(off, 4);
        if (auto on = received.find("on "); on != std::string::npos)
            received.erase(on, 3);
        EXPECT_EQ(received, c.received) << c.answer;
        EXPECT_EQ(d->question, c.dirty && !c.holders ? "Save changes to Song before closing?" : "");
        EXPECT_EQ(d->dirty, c.dirty && c.answer != 2 && c.answer != 0) << c.answer;
        EXPECT_EQ(d->component->isShowing(), c.result != 0);
        object_free(d);
    }
    EXPECT_TRUE(is_object(stays));
}

TEST_F(Windows, OfDirtySubpatchersCloseFirst)
{
    constexpr char text[] =
        R"({"boxes": [{"box": {"kivclass": "newobj", "id": "p", "text": "p sub", "patcher": {"boxes": []}}}]})";
    auto* contents = dictionary_new();
    ASSERT_EQ(dictionary_deserializeblob(contents, sizeof text - 1, text), 0);
    t_atom argument = as_atom(reinterpret_cast<t_object*>(contents));
    auto* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
    int32_t index = 0;
    auto* subpatcher = object_subpatcher(jbox_get_object(jpatcher_getboxbyid(gensym("p"), patcher)), &index, nullptr);
    ASSERT_NE(subpatcher, nullptr);

    auto *outer = show(), *inner = show(), *other = show();
    outer->patcher = patcher;
    inner->patcher = subpatcher;
    inner->dirty = other->dirty = 1;
    inner->closing_answer = other->closing_answer = 4;
    EXPECT_EQ(typedmess(outer->window, sym::close, 0, nullptr), -1);
    EXPECT_TRUE(outer->window && inner->window);
    inner->closing_answer = 3;
    EXPECT_EQ(typedmess(outer->window, sym::close, 0, nullptr), 0);
    EXPECT_FALSE(outer->window || inner->window);
    EXPECT_TRUE(other->window);

    auto *one = show(), *two = show();      // of one document, which stays open with the other
    one->patcher = two->patcher = patcher;
    one->dirty = two->dirty = 1;
    EXPECT_EQ(typedmess(one->window, sym::close, 0, nullptr), 0);
    EXPECT_FALSE(one->window);
    EXPECT_TRUE(two->window);
    object_free(contents);
    object_free(patcher);
}

TEST_F(Windows, SaveWhereTheDocumentIs)
{
    auto* d = open();
    d->filepath = gensym(in_build_folder("song.kivpat").c_str());
    EXPECT_EQ(object_method(d->window, sym::save), 0);
    EXPECT_EQ(d->received, "save song.kivpat ");
    d->save_answer = -1;      // then the user is asked for another place, but here nobody can be
    EXPECT_EQ(object_method(d->window, sym::save), -1);
}

TEST_F(Windows, FollowScripts)
{
    auto* d = show();
    auto get = [&](const char* name) { return object_attr_getchar(d->window, gensym(name)); };
    send(d->window, { word("flags"), word("nogrow"), word("noclose"), word("float") });
    send(d->window, { word("size"), as_atom(10), as_atom(20), as_atom(310), as_atom(220) });
    EXPECT_EQ(get("hasgrow"), 1);
    send(d->window, { word("exec") });
    EXPECT_EQ(get("hasgrow"), 0);
    EXPECT_EQ(get("hasclose"), 0);
    EXPECT_EQ(get("floating"), 1);
    EXPECT_EQ(d->hashorizscroll, 0);
    EXPECT_EQ(std::vector(d->rect, d->rect + 4), (std::vector<double> { 10, 20, 300, 200 }));
    EXPECT_TRUE(d->component->isShowing());

    for (int i = 0; i < 20; ++i)
        send(d->window, { word("title") });
    send(d->window, { word("notitle") });      // one too many
    send(d->window, { word("exec") });
    EXPECT_EQ(get("hastitlebar"), 1);

    send(d->window, { word("nonsense") });
    EXPECT_EQ(posted(), std::vector<std::string> {});
    send(d->window, { as_atom(1) });
    EXPECT_EQ(posted(), std::vector<std::string> { "patcher: window: bad arguments" });
}

TEST_F(Windows, AreSavedAsScripts)
{
    auto* d = open();
    send(d->window, { word("flags"), word("nozoom"), word("float"), word("nomenu") });
    send(d->window, { word("exec") });
    auto saved = [&](t_object* window) {
        t_handle handle = sysmem_newhandle(0);
        int32_t size = 0;
        auto* written = binbuf_new();
        object_method(window, gensym("savewindow"), written, gensym("#P"));
        binbuf_totext(written, handle, &size);
        std::string result(handle->data, size_t(size));
        std::erase(result, '\r');
        sysmem_freehandle(handle);
        object_free(written);
        return result;
    };
    send(d->window, { word("constrain"), as_atom(10), as_atom(20), as_atom(5) });
    EXPECT_EQ(saved(d->window),
        "#P window flags grow close nozoom float nomenu minimize;\n#P window constrain 50 50 50 32768;\n"
        "#P window size 10 20 310 220;\n#P window title;\n#P window exec;\n");
    send(d->window, { word("constraincontent"), as_atom(300), as_atom(200) });
    EXPECT_NE(saved(d->window).find("constraincontent 300 200 32768 32768;"), std::string::npos);
}

TEST_F(Windows, AreMadeAgainOnceForManyWords)
{
    auto* d = show();
    d->received = "";
    send(d->window, { word("flags"), word("notitle"), word("noclose"), word("nozoom"), word("hud") });
    send(d->window, { word("exec") });
    EXPECT_EQ(d->received.find("again"), d->received.rfind("again"));
    EXPECT_NE(d->received.find("again"), std::string::npos);
    EXPECT_EQ(object_attr_getchar(d->window, gensym("hastitlebar")), 0);
    EXPECT_EQ(object_attr_getchar(d->window, gensym("reallyhasmenu")), 0);      // it goes with the title bar
    EXPECT_EQ(object_attr_getchar(d->window, gensym("hasgrow")), 0);
    t_rect rect;
    object_method(d->window, gensym("getrect"), &rect);
    EXPECT_EQ(rect.height, d->component->getHeight());
}

TEST_F(Windows, FillTheScreenOneAtATime)
{
    auto *a = show(), *b = show();
    auto fills = [](Document* d) { return object_attr_getchar(d->window, gensym("fullscreen")); };
    object_attr_setchar(a->window, gensym("fullscreen"), 1);
    object_attr_setchar(b->window, gensym("fullscreen"), 1);
    EXPECT_EQ(fills(a), 0);
    object_free(a);
    EXPECT_EQ(juce::Desktop::getInstance().getKioskModeComponent(), native(b));
    object_attr_setchar(b->window, gensym("fullscreen"), 0);
    EXPECT_EQ(juce::Desktop::getInstance().getKioskModeComponent(), nullptr);
}

TEST_F(Windows, ComeBackToTheDisplay)
{
    auto* d = show();
    auto place = [&](double x, double y) {
        t_rect rect { x, y, 300, 200 };
        object_method(d->window, sym::setrect, &rect);
        object_method(d->window, gensym("moveifoffdisplay"));
        return native(d)->getPosition();
    };
    EXPECT_EQ(place(1270, 100).x, 1270);      // a part of the title bar is there
    EXPECT_EQ(place(1400, 100).x, 980);
    EXPECT_EQ(place(-400, 100).x, 0);
    EXPECT_GE(place(100, -300).y, 0);
    EXPECT_LT(place(100, 900).y, 800);
    t_rect tall { 100, 900, 300, 2000 };
    object_method(d->window, sym::setrect, &tall);
    object_method(d->window, gensym("moveifoffdisplay"));
    EXPECT_GE(native(d)->getY(), 0);
}

TEST_F(Windows, OpenInSteps)
{
    auto place = [](Document* d) {
        t_rect rect;
        object_method(d->window, gensym("getrect"), &rect);
        return rect.x;
    };
    auto* first = open();
    auto* second = open();
    double step = place(second) - place(first);
    EXPECT_EQ(step, 25);
    t_rect elsewhere { 500, 500, 300, 200 };
    object_method(first->window, sym::setrect, &elsewhere);
    EXPECT_EQ(place(open()), place(second) - step);      // where the first one was
    EXPECT_EQ(place(open()), place(second) + step);
}

TEST_F(Windows, OfPatchersStayWhereTheyAreSaidToBe)
{
    auto* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    patcher->vis();
    auto* view = patcher->first_view();
    ASSERT_NE(view, nullptr);
    auto place = [&] {
        std::vector<double> rect(4);
        object_attr_getdouble_array(view, sym::windowrect, 4, rect.data());
        return rect;
    };
    auto before = place();
    object_attr_setdouble_array(view, sym::windowrect, 4, before.data());
    EXPECT_EQ(place(), before);
    object_free(patcher);
}

TEST_F(Windows, OfPatchersFollowAndAnswerWhatIsInside)
{
    auto* patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
    patcher->vis();
    {
        Binding inside(sym::hash_P, patcher);
        Box box("thispatcher");
        box.send("end; window flags nogrow nozoom; window size 20 30 320 230; window exec; window getflags; window getsize");
        for (int i = 0; i < 10; ++i)      // other tests may have left calls
            sched_servicequeue();
        EXPECT_EQ(box.heard(), "[0] window flags nogrow close nozoom nofloat minimize; [0] window size 20 30 320 230");
    }
    object_free(patcher);
}

// A subpatcher's box ends under the run lock, and the display may take long to answer.
TEST_F(Windows, GoWhileTheClocksOfTheBoxAroundThemGoOn)
{
    struct Holder : kiv::Object {
        void closed() { object_free(document); }
        Document* document;
    };
    struct Shown : juce::Component {
        void parentHierarchyChanged() override
        {
            if (clocks_go_on)
                return;
            std::thread([&] {
                clocks_go_on = critical_tryenter(nullptr) == 0;
                if (*clocks_go_on)
                    critical_exit(nullptr);
            }).join();
        }
        std::optional<bool> clocks_go_on;      // when it loses its window
    };
    kiv::Class<Holder>("test.window.holder");
    auto* holder = kiv::make<Holder>();
    holder->document = open();
    Shown shown;
    holder->document->component->addChildComponent(shown);
    object_method(holder->document->window, sym::vis);
    shown.clocks_go_on.reset();
    object_free(holder);
    EXPECT_EQ(shown.clocks_go_on, true);
}
