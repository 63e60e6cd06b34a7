// A document with every kind of box, whose settings were all changed, is the same by every way that restores state, and plays as it
// did. A second document is open meanwhile, from a folder that has other files of the same names.
#include <kiv/convenience.h>
#include <kiv/dictobj.h>

#include <filesystem>
#include <functional>
#include <memory>
#include <regex>

#include "app/loading/loader.h"
#include "core/object/object_range.h"
#include "docs/project_fixture.h"
#include "docs/projects/archives.h"
#include "files/formats/collective.h"
#include "files/hooks.h"
#include "files/markup/json.h"
#include "graphics/drawing/display.h"
#include "patcherview/editing/controller.h"
#include "support/boxes.h"
#include "support/changed_boxes.h"
#include "support/collective_bytes.h"
#include "support/first_classes.h"
#include "support/folders.h"
#include "support/patcher_text.h"

namespace {

// Stands in the document, and tells where that was made last.
struct Marker : kiv::Object {
    static inline t_jpatcher* patcher;
    static Marker* create()
    {
        patcher = static_cast<t_jpatcher*>(sym::hash_P->thing);
        return kiv::make<Marker>();
    }
};

// What "; play.it bang" prints: a number that a preset brings back, what a panel and a subpatcher answer, and an entry of a
// dictionary that two boxes share.
constexpr const char* player = R"({"boxes": [
    {"box": {"kivclass": "newobj", "id": "w-mark", "text": "whole.marker", "patching_rect": [900, 0, 60, 22]}},
    {"box": {"kivclass": "newobj", "id": "w-play", "text": "r play.it", "patching_rect": [900, 30, 60, 22]}},
    {"box": {"kivclass": "newobj", "id": "w-order", "text": "t b b b b", "patching_rect": [900, 60, 300, 22]}},
    {"box": {"kivclass": "message", "id": "w-recall", "text": "1", "patching_rect": [900, 100, 60, 22]}},
    {"box": {"kivclass": "preset", "id": "w-preset", "patching_rect": [900, 130, 60, 22],
        "preset_data": [{"number": 1, "data": [5, "w-number", "number", "int", 77]}]}},
    {"box": {"kivclass": "number", "id": "w-number", "patching_rect": [900, 160, 60, 22]}},
    {"box": {"kivclass": "newobj", "id": "w-heard", "text": "print", "patching_rect": [900, 190, 60, 22]}},
    {"box": {"kivclass": "bpatcher", "id": "w-panel", "name": "knob.kivpat", "args": [5], "offset": [3, 4],
        "patching_rect": [1000, 100, 60, 60]}},
    {"box": {"kivclass": "newobj", "id": "w-turned", "text": "print", "patching_rect": [1000, 190, 60, 22]}},
    {"box": {"kivclass": "newobj", "id": "w-sub", "text": "p inner", "patching_rect": [1100, 100, 60, 22], "patcher": {"boxes": [
        {"box": {"kivclass": "inlet", "id": "in-a", "comment": "asks"}}, {"box": {"kivclass": "newobj", "id": "in-b", "text": "knob 6"}},
        {"box": {"kivclass": "outlet", "id": "in-c"}}], "lines": [
        {"patchline": {"source": ["in-a", 0], "destination": ["in-b", 0]}},
        {"patchline": {"source": ["in-b", 0], "destination": ["in-c", 0]}}]}}},
    {"box": {"kivclass": "newobj", "id": "w-deep", "text": "print", "patching_rect": [1100, 190, 60, 22]}},
    {"box": {"kivclass": "message", "id": "w-ask", "text": "get level", "patching_rect": [1200, 70, 60, 22]}},
    {"box": {"kivclass": "newobj", "id": "w-dict", "text": "dict", "patching_rect": [1200, 100, 60, 22],
        "saved_object_attributes": {"name": "whole.shared"}}},
    {"box": {"kivclass": "newobj", "id": "w-twin", "text": "dict whole.shared", "patching_rect": [1300, 100, 60, 22],
        "saved_object_attributes": {"embed": 1}, "data": {"level": 8}}},
    {"box": {"kivclass": "newobj", "id": "w-entry", "text": "print", "patching_rect": [1200, 190, 60, 22]}}],
    "lines": [{"patchline": {"source": ["w-play", 0], "destination": ["w-order", 0]}},
        {"patchline": {"source": ["w-order", 0], "destination": ["w-recall", 0], "hidden": 1}},
        {"patchline": {"source": ["w-recall", 0], "destination": ["w-preset", 0]}},
        {"patchline": {"source": ["w-number", 0], "destination": ["w-heard", 0], "midpoints": [905, 185, 910, 185]}},
        {"patchline": {"source": ["w-order", 1], "destination": ["w-panel", 0], "color": [1, 0, 0, 1]}},
        {"patchline": {"source": ["w-panel", 0], "destination": ["w-turned", 0]}},
        {"patchline": {"source": ["w-order", 2], "destination": ["w-sub", 0]}},
        {"patchline": {"source": ["w-sub", 0], "destination": ["w-deep", 0]}},
        {"patchline": {"source": ["w-order", 3], "destination": ["w-ask", 0]}},
        {"patchline": {"source": ["w-ask", 0], "destination": ["w-dict", 0]}},
        {"patchline": {"source": ["w-dict", 1], "destination": ["w-entry", 0]}}]})";

const Lines played { "level 8", "106", "105", "77" };

// An abstraction that answers a bang with its argument and another number.
std::string knob(const std::string& number) { return patcher_needing({}, { "inlet", "int #1", "+ " + number, "outlet" }); }

// The boxes and cords, whatever ids and numbered names they have got.
std::string normal_form(t_jpatcher* p)
{
    std::map<std::string, std::string> ids;
    for (auto* b : p->boxes())
        ids.emplace('"' + std::string(b->id->name) + '"', '#' + std::to_string(ids.size()));
    const std::regex word(R"("[^"\n]*")"), number(R"(\[\d+\]")");
    return contents_as_text(p, [&](const std::string& text) {
        std::string form;
        auto end = text.cbegin();
        for (std::sregex_iterator found(text.begin(), text.end(), word), none; found != none; ++found) {
            auto id = ids.find(found->str());
            form.append(end, (*found)[0].first);
            form += id == ids.end() ? std::regex_replace(found->str(), number, "\"") : id->second;
            end = (*found)[0].second;
        }
        return form.append(end, text.cend());
    });
}

class EveryWay : public ProjectTest {
protected:
    void SetUp() override
    {
        ProjectTest::SetUp();
        display_init();
        if (!kiv::class_of<Marker>)
            kiv::Class<Marker> registered("whole.marker");
        m_ask = std::exchange(file_hooks.ask_for_file, [](const FileQuestion&, std::string& choice) {
            choice = chosen_name;
            return true;
        });
        tree.write("Song/knob.kivpat", knob("100"));
        tree.write("other/knob.kivpat", knob("200"));
        tree.write("other/second.kivpat", patcher_needing({}, { "knob 1" }));
        write_document();
        posted();
    }
    void TearDown() override
    {
        file_hooks.ask_for_file = m_ask;
        ProjectTest::TearDown();
    }

    // Of these there is one with a name, so a copy beside it is none; or they are short for others, and need an argument.
    static bool is_alone(t_symbol* class_name)
    {
        const char* names[] { "mixer~", "sflist~", "s", "v" };
        return std::ranges::any_of(names, [=](auto* name) { return class_name == gensym(name); });
    }

    static t_jbox* replaced(t_jbox* b, const std::string& text)
    {
        auto* p = b->patcher;
        object_free(b);
        auto* made = static_cast<t_jbox*>(newobject_fromboxtext(text.c_str(), p));
        return made && !made->bogus ? made : nullptr;
    }

    void write_document()
    {
        auto* p = t_jpatcher::create({});
        for (auto* name : classes_of_the_program()) {
            if (is_for_tool_windows(name) || is_alone(name))
                continue;
            auto* b = add_box(p, name);
            ASSERT_TRUE(b) << name->name;
            if (b->bogus)      // the name in its example is taken by another class
                b = replaced(b, std::string(name->name) + " every." + name->name);
            ASSERT_TRUE(b) << name->name;
            for (auto* attribute : settable_attributes(b))
                change(b, attribute);
            if (auto* x = object_of(b); x != b)
                for (auto* attribute : settable_attributes(x))
                    change(x, attribute);
        }
        for (auto* b : p->boxes())
            if (object_classname(b) == gensym("jweb"))
                object_attr_setlong(b, gensym("autosize"), 0);      // or it is as large as the window
        auto* d = dictionary_new();
        dictionary_deserializeblob(d, int32_t(std::strlen(player)), player);
        p->load_contents(d);
        object_free(d);
        write_document(p);
        object_free(p);
        p = load("whole.kivpat", "Song");
        settle();
        write_document(p);      // now that its parameters have names
        close_all();
        settle();
    }
    void write_document(t_jpatcher* p)
    {
        auto *d = dictionary_new(), *document = dictionary_new();
        p->write(d);
        dictionary_appenddictionary(document, sym::patcher, d);
        dictionary_write(document, "whole.kivpat", tree.path("Song"));
        object_free(document);
    }

    t_jpatcher* load(const char* file, const char* folder)
    {
        m_opened.push_back(static_cast<t_jpatcher*>(fileload(file, tree.path(folder))));
        return m_opened.back();
    }
    t_jpatcher* load_with_another()
    {
        auto* p = load("whole.kivpat", "Song");
        load("second.kivpat", "other");
        return p;
    }
    void close_all()
    {
        m_host.reset();
        for (auto* p : std::exchange(m_opened, {}))
            if (is_object(p))
                object_free(p);
        for (auto* p : std::vector(shown_patchers))
            if (is_object(p))
                object_free(p);
        object_free(std::exchange(m_collective, nullptr));
    }

    // Sends a message to the patcher's controller, about all its boxes or those given.
    static void edit(t_jpatcher* p, const char* message, const std::vector<t_jbox*>& boxes)
    {
        AtomList atoms;
        for (auto* b : boxes)
            atoms.append(as_atom(static_cast<t_object*>(b)));
        object_method(controller_of(p), gensym(message), gensym(message), atoms.size(), atoms.data());
    }

    // What is pasted or duplicated stands where the original does.
    static void keep_place(t_jpatcher* p)
    {
        auto one = atoms_of(1);
        controller_of(p)->disable_offset(nullptr, one);
    }

    static inline std::string chosen_name;
    std::vector<t_jpatcher*> m_opened;
    std::unique_ptr<Box> m_host;
    t_collective* m_collective = nullptr;

private:
    decltype(file_hooks.ask_for_file) m_ask;
};

TEST_F(EveryWay, KeepsTheWholeDocument)
{
    struct Way {
        const char* name;
        std::function<void()> go;
    };
    const Way ways[] {
        { "opened", [&] { load_with_another(); } },
        { "undone",
            [&] {
                auto* p = load_with_another();
                edit(p, "removeobjects", p->boxes());
                controller_of(p)->undo();
            } },
        { "cut and pasted",
            [&] {
                auto* p = load_with_another();
                keep_place(p);
                edit(p, "cut", p->boxes());
                edit(p, "paste", {});
            } },
        { "duplicated",
            [&] {
                auto* p = load_with_another();
                auto all = p->boxes();
                keep_place(p);
                edit(p, "duplicate", all);
                edit(p, "removeobjects", all);
            } },
        { "an abstraction",
            [&] {
                tree.write("Song/around.kivpat", patcher_needing({}, { "whole" }));
                load("around.kivpat", "Song");
            } },
        { "embedded in a panel",
            [&] {
                tree.write("Song/empty.kivpat", patcher_needing({}));
                auto* p = load("empty.kivpat", "Song");
                auto* panel = static_cast<t_jbox*>(newobject_sprintf(p, "@kivclass bpatcher @name whole.kivpat @embed 0"));
                object_attr_setlong(panel, sym::embed, 1);
                edit(p, "removeobjects", p->boxes());
                controller_of(p)->undo();
            } },
        { "in a project",
            [&] {
                open(contents_of({ "*whole.kivpat", "knob.kivpat" }));
            } },
        { "from a snapshot of the project",
            [&] {
                auto* x = open(contents_of({ "*whole.kivpat", "knob.kivpat" }));
                chosen_name = in_tree("Take.kivzip");
                x->take_snapshot();
                close_all();
                project_shutdown();
                project_openzip("Take.kivzip", tree.path(""));
                settle();
            } },
        { "in a collective",
            [&] {
                tree.write("c.kvf",
                    collective_bytes({ { "whole.kivpat", "JSON", TOP_PATCHER, tree.read("Song/whole.kivpat") },
                        { "knob.kivpat", "JSON", PLAIN_FILE, tree.read("Song/knob.kivpat") } }));
                m_collective = xpcoll_open("c.kvf", tree.path(""), 0, true, 0, nullptr);
            } },
        { "a device of a host",
            [&] {
                path_setdefault(tree.path("Song"));
                m_host = std::make_unique<Box>("ostrin.host whole.kivpat");
            } },
    };
    std::string reference;
    for (auto& way : ways) {
        SCOPED_TRACE(way.name);
        Marker::patcher = nullptr;
        way.go();
        settle();
        auto* p = Marker::patcher;
        ASSERT_TRUE(is_patcher(p));
        if (p->view_count() == 0)      // a view lays out the texts
            object_new_typed(sym::nobox, sym::patcherview, 2, atoms_of(static_cast<t_object*>(p), sym::empty).data());
        auto form = normal_form(p);
        if (reference.empty())
            reference = form;
        EXPECT_EQ(form, reference);
        posted();
        typedmess(gensym("play.it")->thing, sym::bang, 0, nullptr);
        EXPECT_EQ(posted(), played);
        close_all();
        settle();
    }
}

// A copy of the program with a collective of the same name beside it. What starts last plays the document and quits.
TEST_F(EveryWay, PlaysInAStandalone)
{
    namespace fs = std::filesystem;
    fs::create_directory(in_tree("app"));
    for (auto& entry : fs::directory_iterator(in_build_folder("")))
        if (entry.is_directory())
            fs::create_symlink(entry, in_tree("app/" + entry.path().filename().string()));
    fs::copy_file(in_build_folder("KivRT"), in_tree("app/Own"));
    auto end = R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "id": "a", "text": "loadbang"}},
        {"box": {"kivclass": "message", "id": "b", "text": "; play.it bang; kiv quit"}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})";
    tree.write("app/Own.kvf",
        collective_bytes({ { "whole.kivpat", "JSON", TOP_PATCHER, tree.read("Song/whole.kivpat") },
            { "knob.kivpat", "JSON", PLAIN_FILE, tree.read("Song/knob.kivpat") }, { "end.kivpat", "JSON", TOP_PATCHER, end } }));
    auto home = in_tree("home");
    auto command = "env -u DISPLAY HOME=" + home + " XDG_CONFIG_HOME=" + home + " XDG_DATA_HOME=" + home
        + " XDG_RUNTIME_DIR=" + home + " timeout -k 60 300 " + in_tree("app/Own") + " > " + in_tree("log") + " 2>&1";
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::string heard;
    for (auto& line : played)
        heard += line + '\n';
    EXPECT_NE(tree.read("log").find(heard), std::string::npos) << tree.read("log");
}

}
