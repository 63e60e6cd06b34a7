// Edits a patcher as a user does, in all ways and in any order. Its controller records that for undo.
#pragma once

#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/editing.h>

#include <random>
#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcherview/editing/controller.h"
#include "support/patcher_text.h"

class RandomEditor {
public:
    RandomEditor(t_jpatcher* p, unsigned seed)
        : m_patcher(p)
        , m_controller(controller_of(p))
        , m_random(seed)
    {
    }

    static void add_iolets(t_jpatcher* p)
    {
        for (auto* kind : { "inlet", "outlet" })
            newobject_sprintf(p, "@kivclass %s @patching_rect 250.3 10 25 25", kind);
    }

    int below(size_t limit) { return int(m_random() % limit); }
    std::string take_story() { return std::exchange(m_story, {}); }      // the messages that were sent

    void edit()
    {
        auto* rect = sym::patching_rect;
        double first = below(1000) / 7.0, second = below(1000) / 7.0;
        switch (below(20)) {
        case 0: return edit_some("moveboxes", rect, first, second);
        case 1: return edit_some("sizeboxes", rect, first / 4 - 10, second / 8 - 5);
        case 2: return edit_some("removeobjects");
        case 3: return edit_some(below(2) ? "bringtofront" : "sendtoback");
        case 4: return edit_some(below(2) ? "includebg" : "excludebg");
        case 5: return edit_some(below(2) ? "addtopresentation" : "removefrompresentation");
        case 6: return edit_some("duplicate");
        case 7: return edit_some("setattr", first < 70 ? sym::hidden : sym::background, 1, below(2));
        case 8: return edit_some("setattr", sym::fontsize, 1, 9.0 + below(12));
        case 9: return edit_some("fixwidth", rect);
        case 10: return m_patcher->first_line() ? send("removelines", {}, m_patcher->first_line()) : connect();
        case 11: return replace();
        case 12:
        case 13: return retype();
        case 14:
        case 15:
        case 16: return connect();
        default: return create();
        }
    }

    bool makes_cords = true;      // in any direction, so messages may run in a circle
    int share = 3;                // of the boxes, one in so many is edited at once

private:
    static constexpr const char* kinds[] { "toggle", "number", "inlet", "outlet", "newobj @text \"pack 0 0 0\"",
        "newobj @text \"p sub\"", "message @text \"one two three four\" @linecount 2",
        "comment @text \"some words that take three lines\" @linecount 3", "comment @text short" };
    static constexpr const char* texts[] { "p other", "pack 1", "unpack 0 0 0 0 0 0 0 0 0 0 0 0", "toggle", "print", "" };

    t_jbox* any_box() { return m_patcher->box_count() ? m_patcher->boxes()[below(m_patcher->box_count())] : nullptr; }

    template<class... Values> void send(const char* selector, const std::vector<t_jbox*>& boxes, Values... values)
    {
        std::vector<t_atom> atoms { as_atom(values)... };
        for (auto* b : boxes)
            atoms.push_back(as_atom(static_cast<t_object*>(b)));
        auto* s = gensym(selector);
        m_story += std::string(selector) + ' ';
        object_method(m_controller, s, s, int32_t(atoms.size()), atoms.data());
    }
    template<class... Values> void edit_some(const char* selector, Values... values)
    {
        auto boxes = m_patcher->boxes();
        std::erase_if(boxes, [&](auto*) { return below(size_t(share)) != 0; });
        send(selector, boxes, values...);
    }

    void create()
    {
        auto text = std::string("@kivclass ") + kinds[below(std::size(kinds))];
        text += " @patching_rect " + std::to_string(below(500));
        text += ' ' + std::to_string(below(500)) + " 60 22";
        auto* b = jpatchercontroller_createobject(m_controller, dictionary_sprintf("%s", text.c_str()), below(2));
        ASSERT_TRUE(b);
        if (is_patcher(b->object))
            add_iolets(static_cast<t_jpatcher*>(b->object));
    }
    void connect()
    {
        auto *from = any_box(), *to = any_box();
        int inlet = below(2);
        if (!makes_cords || !jbox_canconnect(to, from, 0, inlet))
            return;
        auto* cord = dictionary_sprintf("@source %s 0 @destination %s %d @midpoints 5 7", from->id->name, to->id->name, inlet);
        auto* holder = dictionary_new();
        dictionary_appenddictionary(holder, sym::patchline, cord);
        send("newlines", {}, static_cast<t_object*>(holder));
        object_free(holder);
    }
    void retype()
    {
        if (auto* b = any_box(); b && b->textfield)
            send("entertext", {}, static_cast<t_object*>(b), m_random() % 2 ? 1 : 0, gensym(texts[below(std::size(texts))]));
    }
    void replace()
    {
        auto* model = any_box();
        if (!model)
            return;
        auto* d = dictionary_of(m_patcher, { &model, 1 });
        edit_some("replace", int32_t(SELECT), static_cast<t_object*>(d));
        object_free(d);
    }

    t_jpatcher* m_patcher;
    t_jpatchercontroller* m_controller;
    std::mt19937 m_random;
    std::string m_story;
};
