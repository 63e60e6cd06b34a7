#include "support/boxes.h"

#include <gtest/gtest.h>
#include <kiv/box.h>

#include <algorithm>
#include <charconv>
#include <utility>

#include "core/text/atom_text.h"
#include "support/support.h"

namespace {

std::string all_heard;

// Writes down what leaves an outlet.
struct Ear : kiv::Object {
    static void set_up()
    {
        kiv::Class<Ear>("test.ear")
            .on<&Ear::bang>("bang")
            .on<&Ear::take_int>("int")
            .on<&Ear::take_float>("float")
            .on<&Ear::anything>("list")
            .on<&Ear::anything>("anything");
    }
    explicit Ear(int outlet)
        : outlet(outlet)
    {
    }

    void bang() { note("bang"); }
    void take_int(int32_t value)
    {
        t_atom a { ATOM_LONG, { .l = value } };
        note(atoms_text({ &a, 1 }));
    }
    void take_float(double value)
    {
        char text[64];
        auto end = std::to_chars(text, text + sizeof text, value).ptr;
        std::string written(text, end);
        note(written.find_first_of(".en") == written.npos ? written + "." : written);
    }
    void anything(t_symbol* selector, kiv::Atoms atoms)
    {
        std::string name = selector == sym::empty ? "(empty)" : selector->name;
        auto text = atoms_text(atoms.first(std::min<size_t>(atoms.size(), 100)));
        note(text.empty() ? name : name + ' ' + text);
    }
    void note(const std::string& text)
    {
        all_heard += (all_heard.empty() ? "[" : "; [") + std::to_string(outlet) + "] " + text.substr(0, 1000);
    }

    int outlet;
};

}

static t_object* made_from(const std::string& text)
{
    static bool once = (start_core(), true);      // which forgets what was posted
    (void)once;
    auto words = atoms_parsetext(text);
    return static_cast<t_object*>(object_new_typed(sym::box, words[0].s, int32_t(words.size()) - 1, words.data() + 1));
}

Box::Box(const std::string& text)
    : Box(made_from(text))
{
}

Box::Box(t_object* made)
    : x(made)
{
    if (!kiv::class_of<Ear>)
        Ear::set_up();
    for (int i = 0; i < outlet_count(x); ++i) {
        m_ears.push_back(kiv::make<Ear>(i));
        EXPECT_EQ(0, outlet_add(outlet_nth(x, i), m_ears.back()));
    }
    all_heard.clear();
}

Box::~Box()
{
    if (x)
        object_free(x);
    for (auto* ear : m_ears)
        object_free(ear);
}

void Box::send(int inlet, t_symbol* selector, int32_t argc, t_atom* argv)
{
    struct Mouth : kiv::Object {
        Mouth()
            : out(outlet_new(this, nullptr))
        {
        }
        t_outlet* out;
    };
    if (!kiv::class_of<Mouth>)
        kiv::Class<Mouth>("test.mouth");
    auto* mouth = kiv::make<Mouth>();
    auto* out = mouth->out;
    ASSERT_EQ(0, outlet_add(out, inlet == 0 ? x : inlet_nth(x, inlet)));
    if (selector == sym::bang && argc == 0)
        outlet_bang(out);
    else if (selector == sym::int_ && argc == 1)
        outlet_int(out, argv->l);
    else if (selector == sym::float_ && argc == 1)
        outlet_float(out, argv->f);
    else if (selector == sym::list)
        outlet_list(out, selector, argc, argv);
    else
        outlet_anything(out, selector, argc, argv);
    object_free(mouth);
}

std::string Box::heard() { return std::exchange(all_heard, {}); }

std::string Box::send(const std::string& messages)
{
    all_heard.clear();
    for (size_t begin = 0, end; begin <= messages.size(); begin = end + 2) {
        end = std::min(messages.find("; ", begin), messages.size());
        auto message = messages.substr(begin, end - begin);
        int inlet = 0;
        if (message.starts_with('[')) {
            inlet = std::stoi(message.substr(1));
            message = message.substr(message.find(']') + 2);
        }
        auto atoms = atoms_parsetext(message);
        auto& first = atoms[0];
        bool is_list = first.type != ATOM_SYMBOL && atoms.size() > 1;
        auto* selector = first.type == ATOM_SYMBOL ? first.s
            : is_list                              ? sym::list
            : first.type == ATOM_LONG              ? sym::int_
                                                   : sym::float_;
        int skipped = first.type == ATOM_SYMBOL;
        send(inlet, selector, int32_t(atoms.size()) - skipped, atoms.data() + skipped);
    }
    return heard();
}

std::string Box::assistance(int kind, int index)
{
    char text[2048] = "nothing";
    object_method(x, sym::assist, nullptr, kind, index, text);
    return text;
}

void check_boxes(std::initializer_list<BoxCase> cases)
{
    start_core();
    for (auto& c : cases) {
        Box box(c.box);
        ASSERT_TRUE(box.x) << c.box;
        EXPECT_EQ(c.heard, box.send(c.messages)) << c.box << " <- " << c.messages;
        EXPECT_EQ(std::vector<std::string> {}, posted()) << c.box << " <- " << c.messages;
    }
}
