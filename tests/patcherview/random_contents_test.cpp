// Whatever a user edits in two patchers that share names, one step after the other: what boxes hold goes back with them, and forward
// again. What is stored meanwhile in a dict or a value stays.
#include <gtest/gtest.h>
#include <kiv/loader.h>
#include <kiv/scheduler.h>

#include <array>
#include <map>
#include <optional>
#include <random>
#include <thread>

#include "patcher/box/box.h"
#include "support/edited_patcher.h"
#include "support/file_tree.h"
#include "support/patcher_text.h"
#include "system/events/event_context.h"

namespace {

struct Kind {
    const char *text, *question, *messages;      // the last with a number at its end
};
constexpr Kind kinds[] {
    { "coll", "1", "store 1 " },
    { "coll random.coll", "1", "store 1 " },
    { "coll random.other", "1", "store 1 " },
    { "dict random.dict", "get tempo", "set tempo " },
    { "seq", "print", "record; 144; 60; 100; 128; 60; 0; stop; delay " },
    { "bag", "bang", "[1] 1; " },
    { "int", "bang", "" },
    { "pack 0 0", "bang", "[1] " },
    { "value random.value", "bang", "" },
    { "slider", "bang", "" },
    { "flonum", "bang", "" },
    { "random.knob", "", "" },
    { "p inner", "", "" },
    { "ccoll random.coll", "", "" },
    { "pp inner", "", "" },
    { "dict random.dict random.one.json", "get tempo", "set tempo " },
    { "dict random.dict random.two.json", "get tempo", "set tempo " },
    { "value random.value 5", "bang", "" },
    { "random.song", "", "" },
};
constexpr size_t bring_nothing = std::size(kinds) - 4;      // to names that others have

// What is stored under the names of dicts and values, and changes by itself. It is asked for, and stored with a number behind.
constexpr struct {
    const char *name, *question, *message;
} entries[] {
    { "dict", "get tempo", "replace tempo " },
    { "dict", "get bars", "replace bars " },
    { "dict", "get song::key", "replace song::key " },
    { "value", "bang", "" },
};
using Answers = std::array<std::optional<std::string>, std::size(entries)>;      // none where nobody has the name

class RandomContents : public EditedPatcherTest {
protected:
    void SetUp() override
    {
        EditedPatcherTest::SetUp();
        // It empties its coll when it starts.
        files.write("random.knob.kivpat",
            R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "coll #0-notes", "id": "notes"}},
            {"box": {"kivclass": "newobj", "text": "loadbang", "id": "start"}},
            {"box": {"kivclass": "message", "text": "clear", "id": "clear"}}],
            "lines": [{"patchline": {"source": ["start", 0], "destination": ["clear", 0]}},
            {"patchline": {"source": ["clear", 0], "destination": ["notes", 0]}}]}})");
        // It brings something to names that others have.
        files.write("random.song.kivpat",
            R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "dict random.dict random.two.json", "id": "file"}},
            {"box": {"kivclass": "newobj", "text": "dict random.dict", "id": "own", "data": {"tempo": 3}}},
            {"box": {"kivclass": "newobj", "text": "value random.value 4", "id": "value"}}]}})");
        files.write("random.one.json", R"({"tempo": 1, "song": {"key": 1}})");
        files.write("random.two.json", R"({"tempo": 2, "bars": 2})");
        path_setdefault(files.path(""));
        other = t_jpatcher::create({});
        for (auto& kind : kinds)
            if (*kind.question) {
                auto* b = static_cast<t_jbox*>(newobject_fromboxtext(kind.text, patcher));
                fresh[&kind] = ask(b, kind.question);
                object_free(b);
            }
    }
    void TearDown() override
    {
        path_setdefault(0);
        object_free(other);
        posted();
        EditedPatcherTest::TearDown();
    }

    int below(size_t limit) { return int(random() % limit); }

    static const Kind* kind_of(t_jbox* b)
    {
        auto* name = object_classname(object_of(b));
        for (auto& kind : kinds)
            if (*kind.question && std::string(kind.text).substr(0, std::string(kind.text).find(' ')) == name->name)
                return &kind;
        return nullptr;
    }

    static bool is_stored(const Kind* kind)
    {
        return std::ranges::any_of(entries, [=](auto& entry) { return std::string(kind->text).starts_with(entry.name); });
    }

    // What each box answers, also within subpatchers and abstractions, but for what is stored under a name.
    std::string held(t_jpatcher* p)
    {
        std::string text;
        for (auto* b : p->boxes()) {
            text += std::string(b->id->name) + ' ' + object_classname(object_of(b))->name;
            if (is_patcher(b->object))
                text += " {\n" + held(static_cast<t_jpatcher*>(b->object)) + "}";
            else if (auto* kind = kind_of(b); kind && !is_stored(kind))
                text += ": " + ask(b, kind->question);
            text += '\n';
        }
        return text;
    }
    std::string state() { return held(patcher) + contents_as_text(patcher) + held(other) + contents_as_text(other); }

    template<class Function> void each_entry(t_jpatcher* p, Function function)      // of each box that has it
    {
        for (auto* b : p->boxes())
            if (is_patcher(b->object))
                each_entry(static_cast<t_jpatcher*>(b->object), function);
            else
                for (size_t i = 0; i < std::size(entries); ++i)
                    if (object_classname_compare(object_of(b), gensym(entries[i].name)))
                        function(b, i);
    }
    Answers stored()
    {
        Answers answers;
        for (auto* p : { patcher, other })
            each_entry(p, [&](t_jbox* b, size_t i) { answers[i] = ask(b, entries[i].question); });
        return answers;
    }

    // As people do, and clocks with Overdrive on.
    void store()
    {
        for (auto* p : { patcher, other })
            each_entry(p, [&](t_jbox* b, size_t i) {
                if (below(8))
                    return;
                bool clears = below(4) == 0 && *entries[i].message;
                auto message = clears ? "clear" : entries[i].message + std::to_string(++number + 1000);
                auto say = [&] {
                    EventContext context(EVENTCONTEXT_SCHEDULER, b);
                    ask(b, message);
                };
                below(2) ? say() : std::thread(say).join();
                story += message + "; ";
            });
    }

    void fill(t_jpatcher* p)
    {
        for (auto* b : p->boxes()) {
            if (is_patcher(b->object)) {
                auto* inner = static_cast<t_jpatcher*>(b->object);
                if (inner->box_count() == (inner->is_abstraction ? 3 : 0)) {
                    newobject_fromboxtext(kinds[below(bring_nothing)].text, inner);      // which is no edit
                    inner->dirty = 1;
                    posted();
                }
                fill(inner);
            } else if (auto* kind = kind_of(b); kind && ask(b, kind->question) == fresh[kind]) {
                ask(b, kind->messages + std::to_string(++number % 100 + 1));
            }
        }
    }

    // What is no edit, and goes on from there.
    void play(t_jpatcher* p)
    {
        for (auto* b : p->boxes())
            if (is_patcher(b->object))
                play(static_cast<t_jpatcher*>(b->object));
            else if (auto* kind = kind_of(b); kind && below(2))
                ask(b, kind->messages + std::to_string(++number % 100 + 1));
    }

    void send(const char* selector, std::vector<t_atom> atoms)
    {
        auto* s = gensym(selector);
        story += selector;
        for (auto& a : atoms)
            if (a.type != ATOM_LONG)
                story += std::string(" ") + (a.type == ATOM_SYMBOL ? a.s : as_box(a.o)->id)->name;
        story += "; ";
        object_method(edited, s, s, int32_t(atoms.size()), atoms.data());
    }

    // What these boxes hold for themselves. Under a name others may store something before they are pasted.
    std::vector<std::string> held_alone(const std::vector<t_jbox*>& boxes)
    {
        std::vector<std::string> texts;
        for (auto* b : boxes) {
            auto* kind = kind_of(b);
            auto text = std::string(object_classname(object_of(b))->name) + ": "
                + (is_patcher(b->object)           ? held(static_cast<t_jpatcher*>(b->object))
                        : kind && !is_stored(kind) ? ask(b, kind->question)
                                                   : "");
            for (size_t at; (at = text.find("coll: ")) != text.npos;)
                text.erase(at + 4, text.find('\n', at) - at - 4);
            texts.push_back(text);
        }
        std::ranges::sort(texts);
        return texts;
    }
    void paste_what_was_cut(t_jpatcher* p)
    {
        auto others = p->boxes();
        send("paste", {});
        milf_idle();
        posted();
        auto pasted = p->boxes();
        std::erase_if(pasted, [&](auto* b) { return std::ranges::count(others, b) > 0; });
        EXPECT_EQ(held_alone(pasted), std::exchange(cut, {})) << story;
    }

    void edit(t_jpatcher* p)
    {
        edited = controller_of(p);
        if (!cut.empty())
            return paste_what_was_cut(p);
        auto boxes = p->boxes();
        auto* text = kinds[below(std::size(kinds))].text;
        auto new_box = [&] {
            auto* d = dictionary_new();
            dictionary_appendsym(d, gensym("kivclass"), sym::newobj);
            dictionary_appendsym(d, gensym("text"), gensym(text));
            story += std::string("create ") + text + "; ";
            return d;
        };
        if (boxes.empty() || below(3) == 0) {
            jpatchercontroller_createobject(edited, new_box(), 0);
            return;
        }
        std::vector<t_atom> some;
        for (auto* b : boxes)
            if (below(3) == 0)
                some.push_back(as_atom(static_cast<t_object*>(b)));
        auto* any = boxes[below(boxes.size())];
        was_mended = any->bogus;
        switch (below(8)) {
        case 0: return send("removeobjects", some);
        case 1: return send("duplicate", some);
        case 2: {
            if (!cuts)
                return;
            std::vector<t_jbox*> all;
            for (auto& atom : some)
                all.push_back(as_box(atom.o));
            cut = held_alone(all);
            return send("cut", some);
        }
        case 3: send("copy", some); [[fallthrough]];
        case 4: return send("paste", {});
        case 5: {      // as one does by dropping another on it
            auto* d = new_box();
            auto atoms = atoms_of(static_cast<t_object*>(d), static_cast<t_object*>(any));
            edited->replace(sym::replace, atoms);
            object_free(d);
            return;
        }
        default:
            if (any->textfield)
                send("entertext", { as_atom(static_cast<t_object*>(any)), as_atom(0), as_atom(gensym(text)) });
        }
    }

    // Edits, and fills what is new and empty.
    void do_step()
    {
        auto serials = [&] { return controller->serial_number() + controller_of(other)->serial_number(); };
        auto before = serials();
        auto stored_before = stored();
        story.clear();
        was_mended = false;
        edit(below(2) ? patcher : other);
        milf_idle();
        posted();
        if (serials() == before)
            return;
        steps.resize(place);
        steps.push_back({ edited, story, stored_before, stored(), seen.size() });
        seen.push_back(stored_before);
        for (size_t i = 0; i < std::size(entries); ++i)
            steps.back().live_on[i] = stored_before[i] && steps.back().after[i];
        fill(patcher);
        fill(other);
        posted();
        states.resize(++place);
        states.push_back(state());
        if (was_mended
            && steps.back().after != stored_before) {      // what is stored from here on also belongs to who was there before
            steps.clear();
            states = { states.back() };
            place = 0;
        }
    }

    // By Undo and Redo, each in the patcher that was edited.
    void go_to(size_t wanted)
    {
        while (place != wanted && !HasFailure()) {
            bool is_back = wanted < place;
            cut.clear();      // it may be there again
            auto& step = steps[is_back ? --place : place++];
            story = (is_back ? "undoing " : "redoing ") + step.story + "after ";
            store();
            auto present = stored();
            seen.push_back(present);
            EXPECT_EQ(is_back ? step.controller->undo() : step.controller->redo(), 0);
            if (below(2))      // the next may come before the queue is served
                milf_idle();
            posted();
            EXPECT_EQ(state(), states[place]) << story;
            auto now = stored();
            for (size_t i = 0; i < now.size(); ++i) {
                bool was_stored_since = step.live_on[i] && present[i] != step.after[i];
                auto was_there = [&](auto& answers) { return answers[i] == now[i]; };
                if (cuts && !present[i])      // what was cut comes back as it last was wherever it was pasted
                    EXPECT_TRUE(!now[i] || std::any_of(seen.begin() + step.seen, seen.end(), was_there)) << *now[i] << '\n'
                                                                                                         << story;
                else
                    EXPECT_EQ(now[i], !now[i] ? now[i] : was_stored_since ? present[i] : step.before[i]) << story;
            }
            step.before = present;
            step.after = now;
            step.seen = seen.size() - 1;
        }
    }

    struct Step {
        t_jpatchercontroller* controller;
        std::string story;
        Answers before, after;
        size_t seen;                                       // the number of answers before it
        std::array<bool, std::size(entries)> live_on;      // else they begin anew
    };
    std::vector<Step> steps;
    std::vector<Answers> seen;            // before each step, and each Undo and Redo
    std::vector<std::string> states;      // before the first step, and after each
    size_t place = 0;                     // of the present state

    FileTree files;
    t_jpatcher* other;
    t_jpatchercontroller* edited;
    bool was_mended, cuts;
    std::mt19937 random;
    std::map<const Kind*, std::string> fresh;
    std::string story;
    int number = 0;
    std::vector<std::string> cut;      // what it held, until it is pasted
};

TEST_F(RandomContents, GoBackAndForthWithTheirBoxes)
{
    for (unsigned seed = 0; seed < 40 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        random.seed(seed);
        cuts = seed >= 20;
        play(patcher);
        play(other);
        states = { state() };
        steps.clear();
        for (int i = 0; i < 30 && !HasFailure(); ++i) {
            if (below(4) == 0)
                go_to(size_t(below(place + 1)));
            if (below(2) == 0)
                go_to(place + size_t(below(steps.size() - place + 1)));
            do_step();
        }
        for (auto wanted : { size_t(0), steps.size(), size_t(0) })
            go_to(wanted);
        for (auto* c : { controller, controller_of(other) })
            while (c->undo() == 0)
                posted();
    }
}

}
