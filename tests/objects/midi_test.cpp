// MIDI from the ring to the boxes and out again, driven with invented times, through a driver that loops back.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>
#include <kiv/clock.h>
#include <kiv/dictionary.h>
#include <kiv/path.h>
#include <kiv/scheduler.h>

#include <chrono>
#include <cmath>
#include <filesystem>
#include <limits>
#include <thread>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/collector.h"
#include "core/containers/dictionary.h"
#include "dataview/table/cells.h"
#include "dataview/windows/midi_setup_window.h"
#include "graphics/drawing/display.h"
#include "objects/midi/midi_setup.h"
#include "objects/midi/midi_system.h"
#include "patcher/hooks.h"
#include "patcher/model/edit.h"
#include "support/events.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/desktop/sysmenu.h"
#include "system/names/relay.h"
#include "system/scheduler/scheduler.h"
#include "system/system.h"

namespace {

using Texts = std::vector<std::string>;
using Bytes = std::vector<uint8_t>;

std::string heard;

class Ear : public kiv::Object {
public:
    explicit Ear(char letter)
        : letter(letter)
    {
    }
    void number(int32_t value) { heard += letter + std::to_string(value) + ' '; }
    void list(t_symbol*, kiv::Atoms atoms)
    {
        heard += letter;
        for (auto& a : atoms)
            heard += std::to_string(atom_getlong(&a)) + (&a == &atoms.back() ? ' ' : ',');
    }
    char letter;
};

class Midi : public testing::Test {
protected:
    Midi()
    {
        start_core();
        send_to_boxes = system_hooks.send_to_boxes;
        if (!kiv::class_of<Ear>)
            kiv::Class<Ear>("test.midiear").on<&Ear::number>("int").on<&Ear::list>("list");
        static bool has_driver = load_driver();
        EXPECT_TRUE(has_driver);
        remove_ports();
        add_port("one");
        add_port("two");
        send_to_system("autosetup");
        sched_tick(now = clock_gettime() + 10000);
        posted();
        heard.clear();
    }
    ~Midi()
    {
        for (auto* box : boxes)
            object_free(box);
        remove_ports();
        system_hooks.send_to_boxes = send_to_boxes;
    }

    static bool load_driver()
    {
        t_pathid folder;
        char name[2048];
        auto path = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "test-plugins/mididrivers";
        return path_frompathname(path.c_str(), &folder, name) == 0 && sysmidi_loaddrivers(folder);
    }
    static void remove_ports()
    {
        for (int32_t is_input : { 0, 1 }) {
            for (int32_t i = 0; auto* port = midi_port_at(i, is_input); ++i)
                port->deleted = 1;
            sysmidi_deletemarked(is_input);
        }
    }
    template<class... Values> static void send_to_system(const char* message, Values... values)
    {
        auto atoms = atoms_of(values...);
        typedmess(sysmidi, gensym(message), int32_t(atoms.size()), atoms.data());
    }
    static void add_port(const char* name)
    {
        send_to_system("createinport", gensym(name), gensym("MIDI_loop"));
        send_to_system("createoutport", gensym(name), gensym("midi_loop"));
    }
    static MidiPort* input(const char* name) { return midi_port_with_name(gensym(name), true); }

    // A box from its text, whose outlets are heard as a, b, c ...
    t_object* make(const char* text)
    {
        auto* atoms = binbuf_new();
        binbuf_parsetext(atoms, text, int32_t(strlen(text)), 0);
        AtomList list;
        t_atom atom;
        for (int32_t type = 0, value = 0; binbuf_getatom(atoms, &type, &value, &atom) == 0;)
            list.append(atom);
        object_free(atoms);
        auto count = int32_t(list.end() - list.begin()) - 1;
        auto* x = static_cast<t_object*>(object_new_typed(sym::box, list.begin()->s, count, list.begin() + 1));
        if (!x)
            return nullptr;
        boxes.push_back(x);
        for (int32_t i = 0; i < outlet_count(x); ++i) {
            boxes.push_back(kiv::make<Ear>(char('a' + i)));
            outlet_add(outlet_nth(x, i), boxes.back());
        }
        return x;
    }
    static void send(t_object* x, const char* message, std::initializer_list<int32_t> values)
    {
        AtomList atoms;
        for (int32_t value : values)
            atoms.append(as_atom(value));
        typedmess(x, gensym(message), int32_t(values.size()), atoms.begin());
    }
    std::string receive(const char* port, const Bytes& bytes)
    {
        sysmidi_enqbigpacket(input(port), bytes.data(), 0, int32_t(bytes.size()), 1);
        return tick();
    }
    std::string tick(double time = 0)
    {
        heard.clear();
        sched_tick(now + time);
        return heard;
    }

    double now;
    std::vector<t_object*> boxes;
    decltype(system_hooks.send_to_boxes) send_to_boxes;
};

TEST_F(Midi, ReachesTheBoxesThatAskForIt)
{
    struct Case {
        const char* box;
        const char* port;
        Bytes bytes;
        const char* expected;
    };
    for (auto& [box, port, bytes, expected] : { Case { "notein", "one", { 0x91, 60, 100 }, "c2 b100 a60 " },
             { "notein", "two", { 0x91, 60, 100 }, "c18 b100 a60 " }, { "notein", "one", { 0x80, 60, 64 }, "c1 b0 a60 " },
             { "notein 2", "one", { 0x91, 60, 100 }, "b100 a60 " }, { "notein 2", "two", { 0x91, 60, 100 }, "" },
             { "notein 2", "one", { 0x90, 60, 100 }, "" }, { "notein 18", "two", { 0x91, 60, 100 }, "b100 a60 " },
             { "notein b 2", "two", { 0x91, 60, 100 }, "b100 a60 " }, { "notein b 2", "one", { 0x91, 60, 100 }, "" },
             { "notein two", "two", { 0x91, 60, 100 }, "c2 b100 a60 " }, { "polyin", "one", { 0xA0, 60, 7 }, "c1 b60 a7 " },
             { "polyin 60 1", "one", { 0xA0, 60, 7 }, "a7 " }, { "ctlin", "one", { 0xB0, 7, 99 }, "c1 b7 a99 " },
             { "ctlin 7 1", "one", { 0xB0, 7, 99 }, "a99 " }, { "ctlin 7 1", "one", { 0xB0, 8, 99 }, "" },
             { "ctlin 128", "one", { 0xB0, 0, 99 }, "b1 a99 " }, { "pgmin", "one", { 0xC0, 0 }, "b1 a1 " },
             { "touchin 1", "one", { 0xD0, 5 }, "a5 " }, { "bendin", "one", { 0xE0, 0, 64 }, "b1 a64 " },
             { "midiin", "one", { 0x90, 60, 100 }, "a144 a60 a100 " }, { "midiin", "two", { 0x90, 60, 100 }, "" },
             { "midiin 1", "two", { 0x90, 60, 100 }, "a144 a60 a100 " }, { "midiin b", "two", { 0xF3, 60 }, "a243 a60 " },
             { "sysexin", "one", { 0xF0, 1, 2, 0xF7 }, "a240 a1 a2 a247 " }, { "sysexin", "one", { 0x90, 60, 100 }, "" },
             { "rtin", "one", { 0xF8 }, "a248 " }, { "midiin", "one", { 0xF8 }, "" } }) {
        auto* x = make(box);
        ASSERT_TRUE(x) << box;
        EXPECT_EQ(expected, receive(port, bytes)) << box << " from " << port;
        object_free(x);
    }
    auto* x = make("notein 2");
    typedmess(x, gensym("two"), 0, nullptr);
    EXPECT_EQ("b100 a60 ", receive("two", { 0x91, 60, 100 }));
    send(x, "enable", { 0 });
    EXPECT_EQ("", receive("two", { 0x91, 60, 100 }));

    posted();
    for (auto* text : { "notein foo bar", "noteout 1.5", "midiin one x" })
        EXPECT_FALSE(make(text));
    EXPECT_EQ((Texts { "notein: bad argument", "noteout: bad argument", "midiin: bad argument" }), posted());
}

TEST_F(Midi, GoesOutAsWholeMessages)
{
    struct Case {
        const char* box;
        std::initializer_list<std::pair<const char*, int32_t>> messages;
        const char* expected;
    };
    make("midiin a");
    make("midiin b");
    for (auto& [box, messages, expected] : { Case { "noteout 1", { { "in1", 100 }, { "int", 60 } }, "a144 a60 a100 " },
             { "noteout", { { "in2", 17 }, { "int", 60 } }, "a144 a60 a0 " },
             { "noteout", { { "in2", 0 }, { "int", 300 } }, "a144 a127 a0 " },
             { "noteout", { { "in2", 99 }, { "int", -5 } }, "a159 a0 a0 " },
             { "noteout two 3", { { "int", 60 } }, "a146 a60 a0 " }, { "polyout 61 2", { { "int", 9 } }, "a161 a61 a9 " },
             { "ctlout", { { "int", 9 } }, "a176 a1 a9 " }, { "ctlout 200", { { "int", 9 } }, "a176 a127 a9 " },
             { "pgmout", { { "int", 1 } }, "a192 a0 " }, { "pgmout", { { "int", INT32_MIN } }, "a192 a0 " },
             { "touchout 2", { { "int", 9 } }, "a209 a9 " }, { "bendout", { { "int", 64 } }, "a224 a0 a64 " },
             { "bendout", { { "enable", 0 }, { "int", 64 } }, "" } }) {
        auto* x = make(box);
        for (auto& [message, value] : messages)
            send(x, message, { value });
        EXPECT_EQ(expected, tick()) << box;
        object_free(x);
    }
    auto* x = make("noteout 1");
    typedmess(x, sym::float_, 1, atoms_of(60.9).data());
    EXPECT_EQ("a144 a60 a0 ", tick());
    send(make("midiout"), "list", { 144, 60, 100 });
    EXPECT_EQ("a144 a60 a100 ", tick());
}

TEST_F(Midi, SurvivesWhatIsNoMessage)
{
    make("notein");
    struct Case {
        Bytes bytes;
        const char* expected;
    };
    for (auto& [bytes, expected] : { Case { { 60, 100 }, "" },      // data before any status
             { { 0x90 }, "" }, { { 60 }, "" }, { { 60, 0xF8, 100 }, "" }, { { 61, 100 }, "c1 b100 a61 " },      // running status
             { { 0xF2, 1, 2 }, "" }, { { 61, 100 }, "" },      // which a system message ends
             { { 0x90, 0x91, 100 }, "" }, { {}, "" } })
        EXPECT_EQ(expected, receive("one", bytes)) << testing::PrintToString(bytes);

    make("sysexin");
    EXPECT_EQ("a240 a1 ", receive("one", { 0xF0, 1 }));
    EXPECT_EQ("a2 a3 ", receive("one", { 2, 3 }));
    EXPECT_EQ("", receive("one", { 0xF8 }));      // in the middle, and ends nothing
    EXPECT_EQ("a4 ", receive("one", { 4 }));
    EXPECT_EQ("c1 b100 a60 ", receive("one", { 0x90, 60, 100 }));      // has cut it off
    EXPECT_EQ("c1 b100 a62 ", receive("one", { 62, 100 }));
    EXPECT_EQ("a240 a247 ", receive("one", { 0xF0, 0xF7 }));
    EXPECT_EQ("", receive("one", { 5 }));
}

TEST_F(Midi, TakesOnlyPacketsAsInput)
{
    auto* port = input("one");
    auto* other = kiv::make<Ear>('x');
    int32_t number = 5;
    for (auto* text : { "notein", "pgmin", "midiin", "sysexin", "rtin" }) {
        auto* x = make(text);
        heard.clear();
        send(x, "input", { 5, 60, 100, 1 });
        send(x, "input", { 5, 60, 100 });
        send(x, "input", {});
        typedmess(x, sym::input, 4, atoms_of(static_cast<t_object*>(other), 1, 2, 3).data());
        typedmess(x, sym::input, 3, atoms_of(static_cast<t_object*>(port), reinterpret_cast<t_object*>(&number), 1000).data());
        EXPECT_EQ("", heard) << text;
    }
    object_free(other);

    // a listener at the relay can keep what it heard, and send it later with a length of its own
    auto* bytes = kiv::make<MidiBytes>(std::span<const uint8_t>(Bytes { 1, 2 }));
    auto* x = make("midiin");
    auto atoms = atoms_of(static_cast<t_object*>(port), static_cast<t_object*>(bytes), 1000);
    heard.clear();
    typedmess(x, sym::input, 3, atoms.data());
    EXPECT_EQ("a1 a2 ", heard);
    object_free(bytes);
    typedmess(x, sym::input, 3, atoms.data());
    EXPECT_EQ("a1 a2 ", heard);
}

TEST_F(Midi, KeepsTheTimeOfItsPackets)
{
    static std::vector<double> times;
    struct Watch : kiv::Object {
        void number(int32_t) { times.push_back(clock_gettime()); }
    };
    if (!kiv::class_of<Watch>)
        kiv::Class<Watch>("test.midiwatch").on<&Watch::number>("int");
    auto* x = make("touchin 1");
    auto* watch = kiv::make<Watch>();
    outlet_add(outlet_nth(x, 0), watch);
    const Bytes touch { 0xD0, 1 };
    constexpr double infinity = std::numeric_limits<double>::infinity();
    for (double stamp : { -3.0, -900.0, -1500.0, -infinity, double(NAN) })
        sysmidi_enqbigpacket(input("one"), touch.data(), now + stamp, 2, 0);
    sysmidi_enqbigpacket(input("one"), touch.data(), now - 3, 2, 1);
    times.clear();
    sched_tick(now);
    EXPECT_EQ((std::vector<double> { now - 3, now - 900, now, now, now, now }), times);
    EXPECT_EQ(now, clock_gettime());
    object_free(watch);

    for (int i = 0; i < 40; ++i)
        sysmidi_enqbigpacket(input("one"), touch.data(), now, 2, 0);
    EXPECT_EQ(30 * 3, tick().size());
    EXPECT_EQ(10 * 3, tick().size());
}

// The first beats of a song come as far apart as they should, though the song opens only now.
TEST_F(Midi, OpensSongsThatBeginWhenTheyAreThere)
{
    static constexpr int work = 60, distance = 50;
    struct Song : kiv::Object {
        void open(int32_t)
        {
            Loading document;
            first.delay(0);
            second.delay(distance);
            std::this_thread::sleep_for(std::chrono::milliseconds(work));
        }
        void beat() { heard += "beat "; }
        kiv::Clock first { this, kiv::method<&Song::beat> }, second { this, kiv::method<&Song::beat> };
    };
    if (!kiv::class_of<Song>)
        kiv::Class<Song>("test.midisong").on<&Song::open>("int");
    auto* song = kiv::make<Song>();
    boxes.push_back(song);
    outlet_add(outlet_nth(make("touchin 1"), 0), song);
    EXPECT_EQ("a1 ", receive("one", { 0xD0, 1 }));
    EXPECT_EQ("beat ", tick(work));
    EXPECT_EQ("", tick(work + distance - 1));
    EXPECT_EQ("beat ", tick(work + distance));
}

TEST_F(Midi, DropsOnlyWhatDoesNotFit)
{
    make("pgmin one 1");
    auto* port = input("one");
    for (int32_t round = 0; round < 3; ++round) {      // begins at another place in the ring each time
        std::vector<uint8_t> much(70000, 1), too_much(200000, 1);
        much[0] = too_much[0] = 0xF0;
        sysmidi_enqbigpacket(port, too_much.data(), 0, 200000, 1);
        for (int i = 0; i < 3; ++i)
            sysmidi_enqbigpacket(port, much.data(), 0, 70000, 1);
        std::string expected;
        for (uint8_t i = 0; i < 5; ++i) {
            const uint8_t program[] { 0xC0, i };
            sysmidi_enqbigpacket(port, program, 0, 2, 1);
            expected += 'a' + std::to_string(i + 1) + ' ';
        }
        auto received = tick();
        for (int more = 0; more < 100 && received.size() < expected.size(); ++more)
            received += tick();      // a slow machine can't do so much within one
        EXPECT_EQ(expected, received);
    }
    MidiRing ring;
    const uint8_t touch[] { 0xD0, 1 };
    int32_t written = 0, read = 0;
    while (ring.write(port, touch, 2, nullptr))
        ++written;
    EXPECT_GT(written, 4000);
    for (MidiPacket packet {}; ring.read(packet); ++read)
        EXPECT_EQ((Bytes { 0xD0, 1 }), packet.bytes);
    EXPECT_EQ(written, read);
}

TEST_F(Midi, EndsTheNotesOfAPortThatGoes)
{
    auto* all = make("notein");
    auto* bound = make("notein b 1");
    auto* out = make("noteout two 1");
    EXPECT_EQ("b100 a60 c17 b100 a60 ", receive("two", { 0x90, 60, 100 }));
    receive("two", { 0x90, 61, 100 });
    receive("two", { 0x80, 61, 0 });
    const uint8_t waiting[] { 0x90, 64, 100 };
    sysmidi_enqbigpacket(input("two"), waiting, 0, 3, 1);

    static std::vector<t_object*> recipients;
    recipients = { all, bound, out };
    system_hooks.send_to_boxes = [](const to_midi_box::AboutPort& message, t_sysmidi_port* port) {
        for (auto* x : recipients)
            message(x, port);
    };
    auto* port = input("two");
    heard.clear();
    send_to_system("deleteinport", gensym("two"));
    send_to_system("deleteoutport", gensym("two"));
    EXPECT_EQ("b0 a60 c17 b0 a60 ", heard);
    EXPECT_EQ("", tick());
    sysmidi_enqbigpacket(port, waiting, 0, 3, 1);      // its driver has not heard of it yet
    EXPECT_EQ("", tick());
    EXPECT_EQ("b100 a62 c1 b100 a62 ", receive("one", { 0x90, 62, 100 }));
    send(out, "int", { 63 });
    EXPECT_EQ("b0 a63 c1 b0 a63 ", tick());

    system_hooks.send_to_boxes = [](auto&, auto*) {};      // as for boxes outside of patchers
    send_to_system("deleteoutport", gensym("one"));
    object_collect();
    object_collect();
    send(out, "int", { 63 });
    add_port("one");
    EXPECT_EQ("", tick());
}

TEST_F(Midi, EndsTheNotesOfAPortThatIsSwitchedOff)
{
    make("notein");
    auto *out = make("noteout two 1"), *raw = make("midiout two");
    auto enable_output = [](int32_t is_on) { send_to_system("portenable", gensym("two"), is_on, 1); };
    send(out, "in1", { 100 });
    send(out, "int", { 60 });
    for (int32_t byte : { 0x91, 62, 90, 0x91, 63, 90, 0x81, 63, 0 })
        send(raw, "int", { byte });
    tick();
    enable_output(0);
    EXPECT_EQ("c17 b0 a60 c18 b0 a62 ", tick());
    enable_output(1);
    enable_output(0);
    EXPECT_EQ("", tick());

    receive("one", { 0x90, 70, 100 });
    const uint8_t waiting[] { 0x90, 71, 100 };
    sysmidi_enqbigpacket(input("one"), waiting, 0, 3, 1);
    heard.clear();
    send_to_system("portenable", gensym("one"), 0);
    EXPECT_EQ("c1 b0 a70 ", heard);
    EXPECT_EQ("", tick());
}

// The port "two" goes and comes again; its letter is b, and its channels are 17 to 32.
TEST_F(Midi, EndsTheNotesOfABoxThatGoes)
{
    make("midiin two");
    auto *out = make("noteout two 3"), *raw = make("midiout two"), *other = make("noteout two 3");
    for (auto* x : { out, other })
        send(x, "in1", { 100 });
    for (int32_t key : { 60, 61 })
        send(out, "int", { key });
    for (int32_t byte : { 0x90, 62, 90 })
        send(raw, "int", { byte });
    send(other, "int", { 63 });
    send(out, "in1", { 0 });
    send(out, "int", { 61 });      // ended already
    tick();
    for (auto [x, expected] : { std::pair { out, "a130 a60 a64 " }, { raw, "a128 a62 a64 " } }) {
        object_free(x);
        object_collect();
        object_collect();
        EXPECT_EQ(expected, tick());
    }
}

TEST_F(Midi, GoesWithThePortThatABoxWasGiven)
{
    make("midiin one");
    for (auto* text : { "notein two", "notein b", "midiin two", "midiin 1", "notein", "noteout two", "noteout b", "noteout 17",
             "midiout two", "noteout" })
        for (bool is_there_first : { true, false }) {
            auto replace_ports = [&](bool is_there) {
                for (auto* message : { "deleteinport", "deleteoutport" })
                    if (!is_there)
                        send_to_system(message, gensym("two"));
                if (is_there)
                    add_port("two");
                send_to_system("autosetup");
            };
            if (!is_there_first && std::string_view(text).ends_with("17"))      // there are only 16 channels then
                continue;
            if (!is_there_first)
                replace_ports(false);
            auto* x = make(text);
            if (!strchr(text, ' ')) {
                if (!is_there_first)
                    replace_ports(true);
                object_method(x, gensym("objectspecific_itemchosen"), 4);
                if (!is_there_first)
                    replace_ports(false);
            }
            if (is_there_first)
                replace_ports(false);
            receive("one", { 0xD0, 1 });
            send(x, "int", { 60 });
            tick();
            replace_ports(true);
            if (strstr(text, "in")) {
                EXPECT_NE("", receive("two", { 0x90, 60, 100 })) << text;
                EXPECT_EQ("a144 a61 a100 ", receive("one", { 0x90, 61, 100 })) << text;      // heard by the first box alone
            } else {
                send(x, "int", { 60 });
                EXPECT_EQ("", tick()) << text;
            }
            object_free(x);
        }

    make("midiin two");
    for (auto* text : { "noteout two", "midiout two" }) {
        auto* x = make(text);
        for (auto* message : { "deleteinport", "deleteoutport" })
            send_to_system(message, gensym("two"));
        auto play = [&](int32_t key) {
            if (strstr(text, "note"))
                send(x, "in1", { 100 });
            for (int32_t byte : { 144, key, 100 })
                if (byte == key || strstr(text, "midi"))
                    send(x, "int", { byte });
            return tick();
        };
        EXPECT_EQ("a144 a60 a100 a144 a60 a100 ", play(60)) << text;      // which the other box hears, too
        add_port("two");
        EXPECT_EQ("a128 a60 a64 a144 a61 a100 ", play(61)) << text;      // no note goes on at the port that is left
        object_free(x);
    }

    auto* x = make("notein two 1");
    send_to_system("deleteinport", gensym("two"));
    EXPECT_EQ("a144 a62 a100 a144 a62 a100 b100 a62 ", receive("one", { 0x90, 62, 100 }));
    add_port("two");
    EXPECT_EQ("a128 a62 a0 b0 a62 ", receive("one", { 0x80, 62, 0 }));
    send_to_system("deleteinport", gensym("two"));
    typedmess(x, gensym("one"), 0, nullptr);
    add_port("two");
    EXPECT_EQ("a144 a60 a100 ", receive("two", { 0x90, 60, 100 }));
    EXPECT_EQ("a144 a61 a100 b100 a61 ", receive("one", { 0x90, 61, 100 }));

    // A message may name a port that isn't there yet, and one that names none changes nothing.
    auto name = as_atom(gensym("three"));
    typedmess(x, gensym("port"), 1, &name);
    typedmess(x, gensym("hello"), 0, nullptr);
    EXPECT_EQ("a144 a62 a100 b100 a62 ", receive("one", { 0x90, 62, 100 }));
    add_port("three");
    EXPECT_EQ("b0 a61 b0 a62 b100 a63 ", receive("three", { 0x90, 63, 100 }));      // no note goes on at the port that is left
    EXPECT_EQ("a144 a64 a100 ", receive("one", { 0x90, 64, 100 }));
}

TEST_F(Midi, PassesThroughAPatcher)
{
    struct PortListener : kiv::Object {
        static PortListener* create() { return kiv::make<PortListener>(); }
        void deleted(t_sysmidi_port* port) { heard += port->name->name; }
    };
    struct Window : kiv::Object {
        t_object* subpatcher(int32_t index, void*) { return index == 0 ? patcher : nullptr; }
        t_object* patcher;
    };
    if (!kiv::class_of<PortListener>) {
        kiv::Class<PortListener>("test.portlistener").raw<&PortListener::deleted>("outportdeleted");
        kiv::Class<Window>("test.midiwindow", sym::nobox).raw<&Window::subpatcher>("subpatcher");
    }
    constexpr std::string_view json = R"({"boxes": [
        {"box": {"kivclass": "newobj", "id": "in", "patching_rect": [0, 0, 60, 20], "text": "notein 1"}},
        {"box": {"kivclass": "newobj", "id": "out", "patching_rect": [0, 40, 60, 20], "text": "noteout two 3"}},
        {"box": {"kivclass": "newobj", "id": "listener", "patching_rect": [0, 80, 60, 20], "text": "test.portlistener"}}], "lines": [
        {"patchline": {"source": ["in", 0], "destination": ["out", 0]}},
        {"patchline": {"source": ["in", 1], "destination": ["out", 1]}}]})";
    auto* d = dictionary_new();
    ASSERT_EQ(0, dictionary_deserializeblob(d, int32_t(json.size()), json.data()));
    t_atom argument = as_atom(static_cast<t_object*>(d));
    static Window* window;
    window = kiv::make<Window>();
    window->patcher = static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
    object_free(d);
    make("midiin b");
    EXPECT_EQ("a146 a60 a100 ", receive("one", { 0x90, 60, 100 }));

    auto each_window =
        std::exchange(patcher_hooks.each_window, [](void (*function)(t_object*, void*), void* data) { function(window, data); });
    heard.clear();
    send_to_system("deleteoutport", gensym("two"));
    patcher_hooks.each_window = each_window;
    EXPECT_EQ("two", heard);
    object_free(window->patcher);
    object_free(window);
}

TEST_F(Midi, ArrivesWholeFromManyThreads)
{
    static std::atomic<int32_t> sum;
    struct Sum : kiv::Object {
        void add(int32_t value) { sum += value; }
    };
    if (!kiv::class_of<Sum>)
        kiv::Class<Sum>("test.midisum").on<&Sum::add>("int");
    auto* x = static_cast<t_object*>(object_new_typed(sym::box, gensym("touchin"), 0, nullptr));
    auto* listener = kiv::make<Sum>();
    outlet_add(outlet_nth(x, 0), listener);
    sum = 0;
    constexpr int32_t threads = 4, packets = 3000;
    std::atomic<int32_t> running = threads;
    std::vector<std::thread> drivers;
    for (int32_t i = 0; i < threads; ++i)
        drivers.emplace_back([&, port = input(i % 2 ? "one" : "two")] {
            const uint8_t touch[] { uint8_t(0xD0), 1 };
            for (int32_t k = 0; k < packets; ++k)
                while (!sysmidi->ring.write(port, touch, 2, nullptr))
                    std::this_thread::yield();
            --running;
        });
    for (int32_t i = 0; running || !sysmidi->ring.is_empty(); ++i) {      // ports come and go meanwhile
        sched_tick(now + i);
        if (i % 64 == 0) {
            add_port("guest");
            const uint8_t touch[] { 0xD0, 100 };
            sysmidi_enqbigpacket(input("guest"), touch, 0, 2, 1);
            send_to_system("deleteinport", gensym("guest"));
            send_to_system("deleteoutport", gensym("guest"));
            object_collect();
        }
    }
    for (auto& driver : drivers)
        driver.join();
    EXPECT_EQ(threads * packets, sum);
    object_free(x);
    object_free(listener);
}

TEST_F(Midi, ComesFromThePortThatAHostChooses)
{
    struct Host : kiv::Object {
        t_sysmidi_port* port(bool is_input) { return midi_port_with_name(gensym(name), is_input); }
        t_sysmidi_port* input() { return port(true); }
        t_sysmidi_port* output() { return port(false); }
        int32_t is_host = 1;
        const char* name = "none";
    };
    if (!kiv::class_of<Host>)
        kiv::Class<Host>("test.midihost")
            .attribute<&Host::is_host>("plugcontext")
            .raw<&Host::input>("midiinport")
            .raw<&Host::output>("midioutport");
    auto* host = kiv::make<Host>();
    auto* patcher = kiv::make<Ear>('p');
    object_obex_storeflags(patcher, sym::pluginterface, host, OBJPTR_KEEP);
    sym::hash_P->thing = patcher;
    auto *in = make("midiin a"), *out = make("noteout one 1");
    sym::hash_P->thing = nullptr;
    typedmess(in, gensym("one"), 0, nullptr);
    send(out, "int", { 60 });
    EXPECT_EQ("", receive("one", { 0xF3, 1 }));
    host->name = "two";
    send(out, "int", { 60 });
    EXPECT_EQ("a144 a60 a0 ", tick());
    EXPECT_EQ("", receive("one", { 0xF3, 1 }));
    object_free(host);
    object_free(patcher);
}

// ---- ports and drivers -----------------------------------------------------------------------------------------------------

TEST_F(Midi, RefusesWhatItCannotDoToPorts)
{
    add_port("kept");
    struct Case {
        const char* message;
        std::vector<t_atom> atoms;
        const char* text;
    };
    for (auto& [message, atoms, text] :
        { Case { "createinport", {}, "missing arguments" }, { "createinport", { as_atom(1) }, "bad arguments" },
            { "createinport", { as_atom(gensym("one")) }, "port one already exists" },
            { "createoutport", { as_atom(gensym("new")), as_atom(gensym("nobody")) }, "no driver nobody" },
            { "deleteinport", {}, "missing arguments" }, { "deleteinport", { as_atom(gensym("none")) }, "no port none" },
            { "deleteinport", { as_atom(gensym("kept")) }, "port kept cannot be deleted" } }) {
        auto given = atoms;
        typedmess(sysmidi, gensym(message), int32_t(given.size()), given.data());
        EXPECT_EQ(Texts { std::string("sysmidi: ") + message + ": " + text }, posted());
    }
    EXPECT_TRUE(input("kept"));
}

TEST_F(Midi, IsChangedOnTheMainThreadInTheOrderOfTheMessages)
{
    struct Receiver : kiv::Object {
        void take(t_symbol*, kiv::Atoms atoms) { heard = atom_getsym(&atoms[0])->name + std::to_string(atom_getlong(&atoms[4])); }
    };
    if (!kiv::class_of<Receiver>)
        kiv::Class<Receiver>("test.portinfo", sym::nobox).on<&Receiver::take>("infolist");
    auto* receiver = kiv::make<Receiver>();
    gensym("test.receiver")->thing = receiver;
    std::thread([] {
        send_to_system("createinport", gensym("guest"), gensym("midi_loop"));
        send_to_system("portoffset", sym::innum, gensym("guest"), 48);
        send_to_system("inportinfo", gensym("guest"), gensym("test.receiver"));
    }).join();
    EXPECT_FALSE(input("guest"));
    for (int message = 0; message < 3; ++message)
        milf_idle();
    EXPECT_EQ("guest48", heard);
    object_free(receiver);
    gensym("test.receiver")->thing = nullptr;
}

TEST_F(Midi, OffersItsPortsInMenus)
{
    auto items = [](PortMenu menu, const MidiPort* current) {
        int32_t count;
        t_symbol** symbols;
        sysmidi_portmenuitems(menu, current, true, &count, &symbols);
        std::string text;
        for (int32_t i = 0; i < count; ++i)
            text += symbols[i]->name + std::string("|");
        sysmem_freeptr(symbols);
        return text;
    };
    EXPECT_EQ("-|!All Devices by Channel|-|one|two|", items(PortMenu::ALL, nullptr));
    EXPECT_EQ("-|All Devices by Channel|-|one|!two|", items(PortMenu::ALL, input("two")));
    EXPECT_EQ("-|one|!two|", items(PortMenu::ONLY_PORTS, input("two")));

    auto* x = make("notein 1");
    object_method(x, gensym("objectspecific_itemchosen"), 4);
    EXPECT_EQ("b100 a60 ", receive("two", { 0x90, 60, 100 }));
    static std::string shown;
    auto show = std::exchange(sysmenu_hooks.show, [](const t_sysmenu& menu, int32_t, int32_t, int32_t) {
        for (auto& item : menu.items)
            shown += (item.is_checked ? "*" : "") + item.text + '|';
        return menu.items[2].id;
    });
    object_method(x, gensym("dblclick"));
    sysmenu_hooks.show = show;
    EXPECT_EQ("All Devices by Channel||one|*two|", shown);
    EXPECT_EQ("b100 a60 ", receive("one", { 0x90, 60, 100 }));
    EXPECT_EQ("", receive("two", { 0x90, 60, 100 }));

    send_to_system("portoffset", sym::innum, gensym("two"), 32);
    send_to_system("abbrev", sym::innum, 1, 5);
    posted();
    sysmidi_listports();
    auto lines = posted();
    ASSERT_EQ(6u, lines.size());
    EXPECT_NE(std::string::npos, lines[2].find("2 -- two (midi_loop) e 0 ")) << lines[2];
    EXPECT_TRUE(lines[2].ends_with(" 32"));
}

TEST_F(Midi, ShowsAndSetsItsPortsInRows)
{
    midisetup_initclass();
    auto rows = make_midi_port_rows(nullptr);
    ASSERT_EQ(4u, rows.size());
    // clang-format off
    struct { const char* column; int32_t chosen; const char* text; int32_t value; size_t items; } cases[] = {
        { "abbrev", 26, "z", 26, 27 },
        { "abbrev", 0, "-", 0, 27 },
        { "offset", 3, "48", 3, 20 },
        { "enable", 0, "", 0, 0 },
    };
    // clang-format on
    for (auto& c : cases) {
        auto* column = gensym(c.column);
        rows[1]->set(column, c.chosen);
        EXPECT_EQ(c.text, rows[1]->text(column));
        EXPECT_EQ(c.value, atom_getlong(&rows[1]->value(column).at(0)));
        EXPECT_EQ(c.items, rows[1]->menu(column).size());
    }
    EXPECT_EQ(48, input("two")->offset);
    EXPECT_FALSE(input("two")->enabled);
    EXPECT_EQ("output two", rows[3]->text(sym::kind) + ' ' + rows[3]->text(sym::name));
    EXPECT_STREQ("b", atom_getsym(&rows[0]->menu(sym::abbrev)[2])->name);

    remove_ports();
    rows[0]->set(sym::offset, 1);
    EXPECT_EQ("", rows[0]->text(sym::name));
    for (auto* row : rows)
        object_free(row);
}

TEST_F(Midi, KeepsItsPortsFromOneRunToTheNext)
{
    FileTree tree;
    setenv("XDG_CONFIG_HOME", tree.name.c_str(), 1);
    send_to_system("abbrev", sym::innum, 1, 5);
    send_to_system("offset", sym::outnum, 1, 48);
    send_to_system("portenable", gensym("one"), 0);
    system_hooks.stop_midi();
    remove_ports();
    auto* driver = static_cast<t_object*>(linklist_getindex(sysmidi->drivers, linklist_getsize(sysmidi->drivers) - 1));
    linklist_chuckobject(sysmidi->drivers, driver);
    object_method(sysmidi, gensym("adddriver"), gensym("midi_loop"), driver);
    ASSERT_TRUE(input("one") && input("two"));
    EXPECT_EQ(5, input("two")->abbreviation);
    EXPECT_EQ(48, midi_port_with_name(gensym("two"), false)->offset);
    EXPECT_FALSE(input("one")->enabled);
    EXPECT_TRUE(midi_port_with_name(gensym("one"), false)->enabled);
}

// What the driver of a device does: a port that the user has not set up gets the first free channels.
std::string plug_in(const char* name, int16_t free_offset)
{
    auto* driver = linklist_getindex(sysmidi->drivers, linklist_getsize(sysmidi->drivers) - 1);
    auto* port = sysmidi_createport(sysmidi_uniqueid(), 0, gensym(name), driver, 1, MIDI_PORT_ENABLED | MIDI_PORT_SAVED);
    if (!port->chosen) {
        port->offset = free_offset;
        port->abbreviation = int16_t(free_offset / 16 + 1);
    }
    return { char('a' + port->abbreviation - 1), ' ', char('0' + port->offset / 16), port->enabled ? ' ' : '-' };
}

void pull_out(const char* name)
{
    sysmidi_nametoport(gensym(name), 1)->deleted = 1;
    sysmidi_deletemarked(1);
}

TEST_F(Midi, KeepsWhatWasSetForAnAbsentDevice)
{
    FileTree tree;
    setenv("XDG_CONFIG_HOME", tree.name.c_str(), 1);
    remove_ports();
    EXPECT_EQ("a 0 ", plug_in("Piano", 0));
    send_to_system("portabbrev", sym::innum, gensym("Piano"), 11);
    send_to_system("portoffset", sym::innum, gensym("Piano"), 64);
    send_to_system("portenable", gensym("Piano"), 0);
    pull_out("Piano");
    EXPECT_EQ("k 4-", plug_in("Piano", 0));
    pull_out("Piano");

    EXPECT_EQ("a 0 ", plug_in("Pad", 0));
    pull_out("Pad");
    EXPECT_EQ("a 0 ", plug_in("Organ", 0));      // has never been there together with the pad
    system_hooks.stop_midi();
    auto* driver = static_cast<t_object*>(linklist_getindex(sysmidi->drivers, linklist_getsize(sysmidi->drivers) - 1));
    for (int run = 0; run < 2; ++run) {
        pull_out("Organ");
        linklist_chuckobject(sysmidi->drivers, driver);
        object_method(sysmidi, gensym("adddriver"), gensym("midi_loop"), driver);
        EXPECT_EQ("a 0 ", plug_in("Organ", 0));
        EXPECT_EQ("k 4-", plug_in("Piano", 16));
        EXPECT_EQ("b 1 ", plug_in("Pad", 16));
        pull_out("Piano");
        pull_out("Pad");
    }
}

// ---- bytes within a patcher -------------------------------------------------------------------------------------------------

TEST_F(Midi, IsTakenApartAndPutTogether)
{
    auto* parse = make("midiparse");
    auto parsed = [&](std::initializer_list<int32_t> bytes) {
        heard.clear();
        for (int32_t byte : bytes)
            send(parse, "int", { byte });
        return heard;
    };
    EXPECT_EQ("", parsed({ 60, 100 }));
    EXPECT_EQ("g1 a60,100 g1 a62,0 ", parsed({ 144, 60, 100, 62, 0 }));
    EXPECT_EQ("g2 a60,0 ", parsed({ 129, 60, 64 }));
    EXPECT_EQ("g1 b60,5 g1 c7,99 g1 d3 g1 e4 ", parsed({ 160, 60, 5, 176, 7, 99, 192, 3, 208, 4 }));
    EXPECT_EQ("g1 f64 g1 f0 ", parsed({ 224, 0, 64, 127, 0 }));
    EXPECT_EQ("g2 a61,5 ", parsed({ 144, 60, 145, 61, 5 }));      // a cut-off message shifts nothing
    EXPECT_EQ("", parsed({ 144, 60, 248, 100 }));
    parsed({ 144, 60 });
    typedmess(parse, sym::bang, 0, nullptr);
    EXPECT_EQ("", parsed({ 100 }));

    auto* format = make("midiformat 2");
    struct Case {
        int32_t inlet;
        std::initializer_list<int32_t> values;
        const char* expected;
    };
    for (auto& [inlet, values, expected] :
        { Case { 0, { 60, 100 }, "a145 a60 a100 " }, { 0, { 60 }, "" }, { 1, { 60, 5 }, "a161 a60 a5 " },
            { 2, { 7, 99 }, "a177 a7 a99 " }, { 3, { 3 }, "a193 a3 " }, { 4, { 4 }, "a209 a4 " }, { 6, { 1 }, "" },
            { 5, { 64 }, "a224 a0 a64 " }, { 5, { 127 }, "a224 a126 a127 " }, { 5, { 66 }, "a224 a4 a66 " } }) {
        heard.clear();
        send(static_cast<t_object*>(inlet_nth(format, inlet + 1)), values.size() > 1 ? "list" : "int", values);
        EXPECT_EQ(expected, heard) << inlet;
    }
}

// That of the ports; other tests may have left windows with tables.
DataViewComponent* find_table(juce::Component& c)
{
    if (auto* table = dynamic_cast<DataViewComponent*>(&c); table && table->dataview()->column(sym::abbrev))
        return table;
    for (auto* child : c.getChildren())
        if (auto* table = find_table(*child))
            return table;
    return nullptr;
}

TEST_F(Midi, IsSetUpInAWindow)
{
    display_init();
    midisetup_open();
    DataViewComponent* table = nullptr;
    auto& desktop = juce::Desktop::getInstance();
    ASSERT_TRUE(comes_about([&] {
        milf_idle();
        for (int i = 0; !table && i < desktop.getNumComponents(); ++i)
            table = find_table(*desktop.getComponent(i));
        return table != nullptr;
    }));
    milf_idle();
    auto* dv = table->dataview();
    ASSERT_EQ(4, jdataview_getnumrows(dv));
    input("one")->offset = 48;
    auto ids = jdataview_getrowids(dv);
    EXPECT_EQ("input: one: a: 48\r\n", jdataview_rowstotext(dv, { ids.data(), 1 }));

    auto* on = table->cellComponent({ 0, dv->column(sym::enable)->id, dv->sections[0].get(), 0 });
    ASSERT_TRUE(on);
    static_cast<juce::ToggleButton*>(on->getChildComponent(0))->setToggleState(false, juce::sendNotificationSync);
    EXPECT_FALSE(input("one")->enabled);

    send_to_system("deleteinport", gensym("one"));
    ids = jdataview_getrowids(dv);
    ASSERT_EQ(3u, ids.size());
    EXPECT_EQ("input: two: b: 16\r\n", jdataview_rowstotext(dv, { ids.data(), 1 }));
    object_method(table->view(), gensym("close"));
    milf_idle();
}

}
