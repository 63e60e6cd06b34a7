// Patchers that are read from a document, run, and tell what came out.
#include <gtest/gtest.h>
#include <kiv/uibox.h>

#include <string>

#include "core/atom.h"
#include "core/collector.h"
#include "core/dictionary.h"
#include "files/json.h"
#include "patcher/box.h"
#include "patcher/loadbang.h"
#include "patcher/patchline.h"
#include "support.h"

namespace {

std::string heard;
std::string take_heard() { return std::exchange(heard, { }); }

// Notes its name and what reaches it.
struct Note : kiv::Object {
    static Note* create(kiv::Atoms atoms) { return kiv::make<Note>(atoms.empty() ? sym::empty : atom_getsym(&atoms[0])); }
    explicit Note(t_symbol* name) : name(name) { }
    void write(int32_t number) { heard += name->name + std::to_string(number) + ' '; }
    t_symbol* name;
};

// Sends its number when the patcher is loaded.
struct Start : kiv::Object {
    static Start* create(kiv::Optional<int32_t> number) { return kiv::make<Start>(number.value); }
    explicit Start(int32_t number) : number(number), out(outlet_new(this, nullptr)) { }
    void loadbang() { outlet_int(out, number); }
    int32_t number;
    t_outlet* out;
};

struct Lamp : kiv::Box {
    void build(t_dictionary*) { out = outlet_new(this, "int"); }
    void set(int32_t number) { outlet_int(out, level = number); }
    t_outlet* out;
    int32_t level;
};

struct View : kiv::Object {
    void box_notify(t_symbol*, kiv::Atoms atoms) { heard += std::string(atom_getsym(&atoms[0])->name) + ' '; }
    void line_notify(t_symbol*, kiv::Atoms atoms) { heard += "line:" + std::string(atom_getsym(&atoms[0])->name) + ' '; }
};

class Patcher : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::Class<Note>("note").on<&Note::write>("int");
        kiv::Class<Start>("start").on<&Start::loadbang>("loadbang");
        kiv::BoxClass<Lamp>("lamp", JBOXCLASS_COLOR).on<&Lamp::set>("int").attribute<&Lamp::level>("level");
        kiv::Class<View>("testview", sym::nobox).on<&View::box_notify>("boxnotify").on<&View::line_notify>("linenotify");
    }
    void SetUp() override { take_heard(), posted(); }

    // Boxes stand as {"id", x, "text"}, in the order of the document; "" for the class's own name.
    static t_jpatcher* load(const std::string& json)
    {
        auto* d = dictionary_new();
        EXPECT_EQ(dictionary_deserializeblob(d, static_cast<int32_t>(json.size()), json.c_str()), 0) << json;
        t_atom argument = as_atom(static_cast<t_object*>(d));
        auto* p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
        object_free(d);
        return p;
    }
};

std::string object(const char* id, double x, double y, const std::string& text, const std::string& more = "")
{
    return R"({"box": {"kivclass": "newobj", "id": ")" + std::string(id) + R"(", "patching_rect": [)" + std::to_string(x) + ", "
        + std::to_string(y) + R"(, 60, 20], "text": ")" + text + '"' + more + "}}";
}
std::string cord(const char* from, int outlet, const char* to, int inlet)
{
    return R"({"patchline": {"source": [")" + std::string(from) + "\", " + std::to_string(outlet) + R"(], "destination": [")" + to + "\", "
        + std::to_string(inlet) + "]}}";
}
std::string document(std::initializer_list<std::string> boxes, std::initializer_list<std::string> lines, const std::string& more = "")
{
    auto join = [](auto& all) {
        std::string text;
        for (auto& each : all)
            text += (text.empty() ? "" : ", ") + each;
        return text;
    };
    return "{" + more + R"("boxes": [)" + join(boxes) + R"(], "lines": [)" + join(lines) + "]}";
}

TEST_F(Patcher, RunsFromRightToLeft)
{
    auto* p = load(document({ object("a", 10, 0, "start 5"), object("b", 10, 50, "note left"), object("c", 200, 50, "note right"),
                                object("d", 90, 90, "note low"), object("e", 90, 50, "note high") },
        { cord("a", 0, "b", 0), cord("a", 0, "c", 0), cord("a", 0, "e", 0), cord("a", 0, "d", 0) }));
    ASSERT_TRUE(p);
    EXPECT_EQ(posted(), std::vector<std::string> { });
    loadbang_sendtopatcher(p);
    EXPECT_EQ(take_heard(), "right5 low5 high5 left5 ");
    EXPECT_EQ(p->box_count(), 5);

    auto* left = p->box_by_id(gensym("b"));
    object_attr_setfloat(left, sym::patching_position, 500);
    p->loadbang();
    EXPECT_EQ(take_heard(), "left5 right5 low5 high5 ");
    object_free(left);
    p->loadbang();
    EXPECT_EQ(take_heard(), "right5 low5 high5 ");
    EXPECT_EQ(p->lines().size(), 3u);
    object_free(p);
}

}
