// Objects wired by hand: what travels along a cord, in which order, and what happens when receivers come and go meanwhile.
#include <gtest/gtest.h>
#include <kiv/box.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "core/base/collector.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

namespace {

Texts heard;

// Notes every message that it gets, then does what it was told to do.
class Listener : public kiv::Object {
public:
    static Listener* create() { return kiv::make<Listener>("?"); }
    static void set_up()
    {
        kiv::Class<Listener>("test.listener")
            .on<&Listener::bang>("bang")
            .on<&Listener::number>("int")
            .on<&Listener::real>("float")
            .on<&Listener::in_one>("in1")
            .on<&Listener::anything>("anything")
            .attribute<&Listener::secret>("secret", ATTR_FLAG_USER_NOSET);
    }
    explicit Listener(const char* given)
        : name(given)
    {
        ++alive;
    }
    ~Listener() { --alive; }

    void bang() { note("bang"); }
    void number(int32_t value) { note("int " + std::to_string(value)); }
    void real(double value) { note("float " + std::to_string(value).substr(0, 4)); }
    void in_one(int32_t value) { note("in1 " + std::to_string(value)); }
    void anything(t_symbol* s, kiv::Atoms atoms) { note(std::string(s->name) + " " + std::to_string(atoms.size())); }

    static inline int alive = 0;
    int32_t secret = 0;
    std::string name;
    std::function<void()> then;

private:
    void note(const std::string& what)
    {
        heard.push_back(name + ": " + what);
        if (then)
            then();
        EXPECT_FALSE(name.empty());      // its own fields stay readable, even when `then` has freed it
    }
};

// Passes numbers on.
class Through : public kiv::Object {
public:
    static Through* create(t_symbol* type) { return kiv::make<Through>(type); }
    static void set_up() { kiv::Class<Through>("test.through").on<&Through::number>("int"); }
    explicit Through(t_symbol* type)
        : out(outlet_alloc(this, type))
    {
    }
    void number(int32_t value) { outlet_int(out, value); }
    t_outlet* out;
};

// Objects that take only integers, or only floats.
struct OnlyInt : kiv::Object {
    static OnlyInt* create() { return kiv::make<OnlyInt>(); }
    void number(int32_t value) { heard.push_back("only int " + std::to_string(value)); }
};
struct OnlyFloat : kiv::Object {
    static OnlyFloat* create() { return kiv::make<OnlyFloat>(); }
    void number(double value) { heard.push_back("only float " + std::to_string(value).substr(0, 4)); }
};

// Takes words, but no numbers and no bang.
struct OnlyWords : kiv::Object {
    static OnlyWords* create() { return kiv::make<OnlyWords>(); }
    void anything(t_symbol* s, kiv::Atoms) { heard.push_back(std::string("only words ") + s->name); }
};

void set_up_classes()
{
    kiv::Class<OnlyWords>("test.onlywords").on<&OnlyWords::anything>("anything");
    Listener::set_up();
    Through::set_up();
    kiv::Class<OnlyInt>("test.onlyint").on<&OnlyInt::number>("int");
    kiv::Class<OnlyFloat>("test.onlyfloat").on<&OnlyFloat::number>("float");
}

class Messages : public testing::Test {
public:
    Messages()
    {
        start_core();
        static bool once = (set_up_classes(), true);
        (void)once;
        sender = Through::create(nullptr);
        heard.clear();
        posted();
    }
    Texts take() { return std::exchange(heard, {}); }
    Listener* connected(const char* name)
    {
        auto* x = kiv::make<Listener>(name);
        EXPECT_EQ(0, outlet_add(sender->out, x));
        return x;
    }

    Through* sender;
};

TEST_F(Messages, ReachTheReceiverConnectedLastFirst)
{
    connected("a");
    connected("b");
    connected("c");
    outlet_int(sender->out, 5);
    EXPECT_EQ((Texts { "c: int 5", "b: int 5", "a: int 5" }), take());
}

TEST_F(Messages, GoAsTheyAre)
{
    connected("a");
    t_atom atoms[] { { ATOM_LONG, { .l = 1 } }, { ATOM_FLOAT, { .f = 2.5f } } };
    outlet_bang(sender->out);
    outlet_float(sender->out, -2.5);
    outlet_anything(sender->out, gensym("hello"), 2, atoms);
    outlet_anything(sender->out, sym::int_, 1, atoms + 1);      // converted to what the method declares
    outlet_atoms(sender->out, 1, atoms + 1);
    EXPECT_EQ((Texts { "a: bang", "a: float -2.5", "a: hello 2", "a: int 2", "a: float 2.50" }), take());
    EXPECT_EQ(Texts {}, posted());

    outlet_sendselector(sender->out, gensym("secret"));      // an attribute that only code sets
    outlet_sendselector(sender->out, gensym("hello"));
    EXPECT_EQ(Texts { "a: secret 0" }, take());
    EXPECT_EQ(Texts { "doesn't understand \"hello\"" }, posted());
}

TEST_F(Messages, SpreadAListOverTheInletsFromTheRight)
{
    auto* x = connected("a");
    inlet_append(x, x, sym::int_, sym::in1);
    t_atom atoms[] { { ATOM_LONG, { .l = 1 } }, { ATOM_FLOAT, { .f = 2.9f } }, { ATOM_LONG, { .l = 3 } } };
    outlet_list(sender->out, sym::list, 3, atoms);
    outlet_list(sender->out, sym::list, 0, atoms);
    EXPECT_EQ((Texts { "a: in1 2", "a: int 1" }), take());
}

TEST_F(Messages, AreConvertedByTypedOutletsAndInletsAlone)
{
    outlet_add(sender->out, OnlyFloat::create());
    outlet_int(sender->out, 3);
    EXPECT_EQ(Texts { "doesn't understand \"int\"" }, posted());

    auto* ints = Through::create(sym::int_);
    auto* floats = Through::create(sym::float_);
    outlet_add(ints->out, OnlyFloat::create());
    outlet_add(floats->out, OnlyInt::create());
    outlet_int(ints->out, 3);
    outlet_float(floats->out, -2.7);
    auto* x = kiv::make<Listener>("a");
    auto* inlet = inlet_new(x, "float");
    EXPECT_EQ(0, outlet_add(ints->out, inlet));
    outlet_int(ints->out, 4);
    EXPECT_EQ((Texts { "only float 3.00", "only int -2", "a: float 4.00", "only float 4.00" }), take());
}

TEST_F(Messages, AreRefusedWhereTypesDoNotMatch)
{
    auto* lists = Through::create(sym::list);
    auto* x = kiv::make<Listener>("a");
    auto* bangs = inlet_new(x, "bang");
    EXPECT_EQ(0, outlet_canadd(lists->out, bangs));
    EXPECT_EQ(Texts {}, posted());
    EXPECT_EQ(1, outlet_add(lists->out, bangs));
    EXPECT_EQ((Texts { "can't connect (test.through) to (test.listener)", "(doesn't match \"list\")" }), posted());

    struct Picky : kiv::Object {
        int32_t check(t_symbol* type) { return type != sym::list; }
    };
    kiv::Class<Picky>("test.picky").raw<&Picky::check>("checkin");
    auto* picky = kiv::make<Picky>();
    EXPECT_EQ(0, outlet_add(lists->out, picky));
    EXPECT_EQ(0, outlet_canadd(Through::create(sym::bang)->out, picky));

    EXPECT_EQ(0, outlet_add(sender->out, x));
    EXPECT_EQ(0, outlet_canadd(sender->out, x));
    EXPECT_EQ(0, outlet_add(sender->out, x));
    EXPECT_EQ(Texts { "outlet_add: already in table" }, posted());
    outlet_bang(sender->out);
    EXPECT_EQ(2u, take().size());
}

// Fields that nobody has written hold null, and may be sent as they are.
TEST_F(Messages, AreNeverLostWithoutAWord)
{
    auto* receiver = kiv::make<OnlyWords>();
    for (auto* type : { (t_symbol*)nullptr, sym::int_, sym::float_, sym::bang }) {
        SCOPED_TRACE(type ? type->name : "any");
        auto* o = outlet_alloc(sender, type);
        ASSERT_EQ(0, outlet_add(o, receiver));
        outlet_int(o, 5);
        outlet_float(o, 0.5);
        outlet_bang(o);
        outlet_anything(o, gensym("hello"), 0, nullptr);
        EXPECT_EQ(Texts { "only words hello" }, take());
        EXPECT_EQ(
            (Texts { "doesn't understand \"int\"", "doesn't understand \"float\"", "doesn't understand \"bang\"" }), posted());
    }
    object_free(receiver);
}

TEST_F(Messages, AreBlamedOnABoxAndNotOnItsOutlet)
{
    t_atom five { ATOM_LONG, { .l = 5 } };
    typedmess(sender->out, sym::bang, 1, &five);      // as a message box sends "bang 5"
    EXPECT_EQ(Texts { "test.through: extra arguments for message \"bang\"" }, posted());
}

TEST_F(Messages, HaveTheEmptySymbolInPlaceOfNull)
{
    struct Typed : kiv::Object {
        void number(int32_t) { heard.push_back("number"); }
        void symbol(t_symbol* s) { heard.push_back("symbol '" + std::string(s->name) + "'"); }
        void object(t_object*) { heard.push_back("object"); }
    };
    kiv::Class<Typed>("test.choosy", sym::nobox)
        .on<&Typed::number>("number")
        .on<&Typed::symbol>("symbol")
        .on<&Typed::object>("object");
    auto* x = kiv::make<Typed>();
    t_atom message[2] = { {}, { ATOM_SYMBOL, { .s = nullptr } } };
    for (auto* selector : { "number", "symbol", "object" }) {
        atom_setsym(message, gensym(selector));
        object_method_typed(x, nullptr, 2, message, nullptr);
    }
    EXPECT_EQ(Texts { "symbol ''" }, take());
    EXPECT_EQ(
        (Texts { "bad arguments for message \"number\"", ": no such object", "bad arguments for message \"object\"" }), posted());

    object_method_typed(x, nullptr, 1, message + 1, nullptr);
    EXPECT_EQ(Texts { "doesn't understand \"\"" }, posted());
    object_free(x);
    connected("a");
    outlet_atoms(sender->out, 1, message + 1);
    EXPECT_EQ(Texts { "a:  0" }, take());
}

TEST_F(Messages, EndAtInletsThatExpectAnother)
{
    auto* x = kiv::make<Listener>("a");
    outlet_add(sender->out, inlet_new(x, "bang"));
    outlet_int(sender->out, 1);
    outlet_anything(sender->out, gensym("hello"), 0, nullptr);
    EXPECT_EQ((Texts { "inlet: int: wrong message or type bang", "inlet: wrong message or type" }), posted());
    EXPECT_EQ(nullptr, intin(x, 10));
    EXPECT_EQ((Texts { "- external object error:", "inlet 10 out of range" }), posted());
}

// Extra data in a field of the class needs no place among the inlets.
TEST_F(Messages, EnterALeftmostInletThatIsCounted)
{
    struct Owner : kiv::Object {
        void* extra_data;
    };
    class_obexoffset_set(kiv::Class<Owner>("test.owner").get(), sizeof(t_object));
    auto* x = kiv::make<Owner>();
    EXPECT_EQ(1, inlet_count(x));
    EXPECT_EQ(x, inlet_nth(x, 0));
    EXPECT_EQ(nullptr, inlet_nth(x, 1));
    object_free(x);
}

TEST_F(Messages, TellTheProxyTheyCameThrough)
{
    // The second inlet's message comes back into the first and the leftmost one before it is over.
    auto* x = kiv::make<Listener>("a");
    int32_t slot = -1;
    auto *second = proxy_new(x, 2, &slot), *first = proxy_new(x, 1, &slot);
    auto* back = Through::create(nullptr);
    outlet_add(back->out, x);
    outlet_add(back->out, proxy_getinletptr(first));
    Texts seen;
    x->then = [&] {
        auto inlet = std::to_string(proxy_getinlet(x)) + "/" + std::to_string(slot);
        seen.push_back(inlet);
        if (inlet != "2/2")
            return;
        outlet_int(back->out, 1);
        seen.push_back(std::to_string(proxy_getinlet(x)) + "/" + std::to_string(slot));
    };
    outlet_add(sender->out, proxy_getinletptr(second));
    outlet_int(sender->out, 1);
    EXPECT_EQ((Texts { "2/2", "1/1", "0/2", "2/2" }), seen);
    EXPECT_EQ(0, slot);
    EXPECT_EQ(0, proxy_getinlet(x));

    take();
    proxy_delete(second);
    outlet_int(sender->out, 1);
    EXPECT_EQ(Texts {}, take());

    inlet_delete(proxy_getinletptr(first));
    proxy_delete(first);      // its inlet has gone before it
    EXPECT_EQ(Texts {}, posted());
}

// A receiver may free itself, its neighbours, the sender or the cord while it is served. No freed object is called, and
// no object loses its memory while its method runs.
TEST_F(Messages, SurviveWhateverGoesMeanwhile)
{
    struct Case {
        const char* what;
        std::function<void(Messages&, Listener* first, Listener* second)> act;
        Texts expected;
    };
    const Case cases[] {
        { "itself", [](auto&, auto* first, auto*) { object_free(first); }, { "first: bang", "second: bang" } },
        { "its neighbour", [](auto&, auto*, auto* second) { object_free(second); }, { "first: bang" } },
        { "the sender", [](auto& test, auto*, auto*) { object_free(test.sender); }, { "first: bang" } },
        { "the next cord", [](auto& test, auto*, auto* second) { outlet_rm(test.sender->out, second); }, { "first: bang" } },
        { "its own cord", [](auto& test, auto* first, auto*) { outlet_rm(test.sender->out, first); },
            { "first: bang", "second: bang" } },
        { "a new cord", [](auto& test, auto*, auto*) { test.connected("third"); }, { "first: bang", "second: bang" } },
    };
    for (auto& each : cases) {
        SCOPED_TRACE(each.what);
        sender = Through::create(nullptr);
        auto* second = connected("second");
        auto* first = connected("first");
        first->then = [&] { each.act(*this, first, second); };
        auto* out = sender->out;
        outlet_bang(out);
        EXPECT_EQ(each.expected, take());
        if (std::string(each.what) == "the sender") {
            outlet_bang(out);      // a freed outlet is silent as long as a send may hold it
            EXPECT_EQ(Texts {}, take());
        }
        object_collect();
        object_collect();
    }
    EXPECT_EQ(Texts {}, posted());
}

// Where hundreds of cords go one by one, they are only marked as removed until the next rest.
TEST_F(Messages, PassOverHundredsThatHaveGone)
{
    std::vector<Listener*> listeners;
    for (int i = 0; i < 300; ++i)
        listeners.push_back(connected(std::to_string(i).c_str()));
    Texts left;
    for (int i = 299; i >= 0; --i)
        if (i % 3 != 1)
            left.push_back(listeners[size_t(i)]->name + ": bang");
    listeners.back()->then = [&] {
        for (size_t i = 1; i < 300; i += 3)
            if (auto* x = std::exchange(listeners[i], nullptr))
                object_free(x);
    };
    for (auto* when : { "while they go", "afterwards", "after a rest" }) {
        SCOPED_TRACE(when);
        outlet_bang(sender->out);
        EXPECT_EQ(left, take());
        if (when == std::string("afterwards")) {
            left.insert(left.begin(), "new: bang");
            listeners.push_back(connected("new"));
            EXPECT_FALSE(outlet_canadd(sender->out, listeners[0]));
            object_collect();
            object_collect();
        }
    }
    for (auto* x : listeners)
        if (x)
            outlet_rm(sender->out, x);
    outlet_bang(sender->out);
    EXPECT_EQ(Texts {}, take());
    EXPECT_EQ(Texts {}, posted());
}

// Cords come and go in any order between two rests; a second one to the same receiver takes its own turn.
TEST_F(Messages, ServeTheLastCordFirstWhicheverHaveGone)
{
    std::mt19937 random(1);
    auto any_below = [&](size_t end) { return random() % end; };
    Listener* listeners[200];
    std::vector<Listener*> cords;
    for (auto*& x : listeners)
        cords.push_back(x = connected(std::to_string(&x - listeners).c_str()));
    for (int step = 0; step < 1000; ++step) {
        if (size_t choice = any_below(20); choice > 5 && !cords.empty()) {
            auto* x = cords[any_below(cords.size())];
            outlet_rm(sender->out, x);
            cords.erase(std::find(cords.rbegin(), cords.rend(), x).base() - 1);
        } else if (choice > 0) {
            auto* x = listeners[any_below(200)];
            outlet_add(sender->out, x);
            cords.push_back(x);
        } else
            object_collect();
        Texts served;
        for (auto* x : cords)
            served.insert(served.begin(), x->name + ": bang");
        outlet_bang(sender->out);
        ASSERT_EQ(served, take()) << step;
        if (cords.size() < 70)
            for (auto* x : listeners) {
                outlet_add(sender->out, x);
                cords.push_back(x);
            }
    }
    posted();      // that some were "already in table"
}

TEST_F(Messages, KeepAFreedBoxUntilEveryThreadIsAtRest)
{
    int before = Listener::alive;
    auto* x = connected("a");
    x->then = [&] {
        object_free(x);
        EXPECT_FALSE(is_object(x));
        object_collect();
        object_collect();
        object_collect();
        EXPECT_EQ(before + 1, Listener::alive);
    };
    outlet_bang(sender->out);
    object_collect();
    object_collect();
    EXPECT_EQ(before, Listener::alive);
}

TEST_F(Messages, StopInALoopOfCordsAndGoOnAfterwards)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer can't follow calls as deep as the stack";
#endif
    auto* other = Through::create(nullptr);
    outlet_add(sender->out, other);
    outlet_add(other->out, sender);
    outlet_int(sender->out, 1);
    outlet_rm(other->out, sender);
    connected("a");
    EXPECT_EQ(1, outlet_int(sender->out, 1));
    EXPECT_EQ(Texts { "a: int 1" }, take());
}

TEST_F(Messages, ReachMonitorsFirst)
{
    struct Monitor : kiv::Object {
        void monitor(t_symbol* s, int32_t argc, t_atom*)
        {
            heard.push_back(std::string("monitor ") + s->name + std::to_string(argc));
        }
    };
    kiv::Class<Monitor>("test.monitor", sym::nobox).raw<&Monitor::monitor>("monitor");
    auto* x = connected("a");
    outlet_addmonitor(sender->out, kiv::make<Monitor>(), x, sym::monitor, 1);
    outlet_int(sender->out, 1);
    EXPECT_EQ((Texts { "monitor int1", "a: int 1" }), take());
    outlet_removemonitor(sender->out, x, sym::monitor, 1);
    outlet_int(sender->out, 1);
    EXPECT_EQ(Texts { "a: int 1" }, take());
    EXPECT_EQ(0u, attention);
}

TEST_F(Messages, LendOutlets)
{
    auto* grabber = Through::create(nullptr);
    auto* lent = outlet_append(grabber, nullptr, nullptr);
    auto* x = Through::create(nullptr);
    outlet_add(x->out, kiv::make<Listener>("its own"));
    outlet_add(lent, kiv::make<Listener>("the grabber's"));
    outlet_add(sender->out, x);
    t_atom one { ATOM_LONG, { .l = 1 } };
    outlet_grabsend(sender->out, lent, sym::int_, 1, &one);
    outlet_int(sender->out, 2);
    EXPECT_EQ((Texts { "the grabber's: int 1", "its own: int 2" }), take());
}

// A cord that comes or goes while its outlet is lent is the outlet's own.
TEST_F(Messages, LendOutletsWhoseCordsChangeMeanwhile)
{
    auto* lent = Through::create(nullptr);
    auto* answering = kiv::make<Listener>("the grabber's");
    outlet_add(lent->out, answering);
    auto* x = Through::create(nullptr);
    auto *old_one = kiv::make<Listener>("old"), *new_one = kiv::make<Listener>("new");
    outlet_add(x->out, old_one);
    outlet_add(sender->out, x);
    answering->then = [&] {
        object_free(old_one);
        outlet_add(x->out, new_one);
    };
    t_atom one { ATOM_LONG, { .l = 1 } };
    outlet_grabsend(sender->out, lent->out, sym::int_, 1, &one);
    object_collect();
    object_collect();
    answering->then = nullptr;
    outlet_int(sender->out, 2);
    outlet_int(lent->out, 3);
    EXPECT_EQ((Texts { "the grabber's: int 1", "new: int 2", "the grabber's: int 3" }), take());
    EXPECT_EQ(Texts {}, posted());
}

// Lists are served from the right, and what an inlet's method frees is not served any more.
TEST_F(Messages, EndWithWhomTheyFree)
{
    auto* x = connected("a");
    inlet_append(x, x, sym::int_, sym::in1);
    x->then = [&] { object_free(x); };
    t_atom atoms[] { { ATOM_LONG, { .l = 1 } }, { ATOM_LONG, { .l = 2 } } };
    outlet_list(sender->out, sym::list, 2, atoms);
    EXPECT_EQ(Texts { "a: in1 2" }, take());

    // An outlet can be a receiver too, and its cords go with it.
    auto* listener = Through::create(nullptr);
    outlet_add(sender->out, listener->out);
    outlet_add(listener->out, kiv::make<Listener>("behind"));
    outlet_int(sender->out, 3);
    object_free(listener);
    object_collect();
    object_collect();
    outlet_int(sender->out, 4);
    EXPECT_EQ(Texts { "behind: int 3" }, take());
}

// Other threads send while cords and receivers come and go.
TEST_F(Messages, FlowWhileThePatchIsEdited)
{
    struct Counter : kiv::Object {
        void count(int32_t) { total.fetch_add(1, std::memory_order_relaxed); }
        std::atomic<int> total;
    };
    kiv::Class<Counter>("test.counter").on<&Counter::count>("int");
    auto* kept = kiv::make<Counter>();
    outlet_add(sender->out, kept);
    std::atomic<bool> is_over = false;
    std::atomic<int> sends = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] {
            while (!is_over) {
                outlet_int(sender->out, 1);
                ++sends;
            }
        });
    for (int i = 0; i < 3000; ++i) {
        auto* passing = kiv::make<Counter>();
        outlet_add(sender->out, passing);
        if (i % 2)
            outlet_rm(sender->out, passing);
        object_free(passing);
        object_collect();
    }
    is_over = true;
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(sends, kept->total);
}

}
