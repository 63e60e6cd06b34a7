// Plays bytes as presses, drags, keys and undo on a small unlocked patcher, whose boxes may be freed in between.
#pragma once

#include <kiv/convenience.h>
#include <kiv/jpatcher.h>

#include <span>

#include "core/base/collector.h"
#include "patcherview/editing/controller.h"
#include "patcherview/gestures/cord_drag.h"
#include "support/hand.h"
#include "support/patcher_check.h"
#include "support/patcher_text.h"
#include "system/events/main_queue.h"

class RandomGestures {
public:
    // Answers what has gone wrong, or an empty text.
    static std::string play(std::span<const uint8_t> bytes)
    {
        RandomGestures session;
        auto before = contents_as_text(session.m_patcher);
        Hand hand(*session.m_view->canvas);
        for (; bytes.size() >= 4; bytes = bytes.subspan(4)) {
            session.step(hand, bytes[0], bytes[1], bytes[2], bytes[3]);
            object_collect();
            if (auto fault = check(*session.m_patcher); !fault.empty())
                return fault;
        }
        hand.release();
        sched_servicequeue();
        session.m_view->canvas->handleKey(juce::KeyPress(juce::KeyPress::escapeKey));
        session.m_view->canvas->endEditingBox();
        auto* controller = controller_of(session.m_patcher);
        if (controller->is_editing())
            return "a transaction is still open";
        while (controller->can_undo())
            controller->undo();
        session.free_stranger();
        if (contents_as_text(session.m_patcher) != before)
            return "undoing everything gave another patcher";
        return check(*session.m_patcher);
    }

private:
    RandomGestures()
        : m_patcher(t_jpatcher::create({}))
    {
        m_patcher->locked = 0;
        t_jbox* boxes[4];
        for (int i = 0; i < 4; ++i)
            boxes[i] = make_box(20 + i % 2 * 100, 20 + i / 2 * 100);
        for (int i : { 0, 1 })
            jpatcher_connectboxes(boxes[i], m_patcher, 0, boxes[2 + i], i, -1, 0);
        m_patcher->lines()[0]->midpoints = { { 40, 70 }, { 70, 70 }, { 70, 100 } };
        auto arguments = atoms_of(static_cast<t_object*>(m_patcher), sym::empty);
        m_view = static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
    }
    ~RandomGestures() { object_free(m_patcher); }

    t_jbox* make_box(int x, int y)
    {
        auto text =
            "@kivclass newobj @text \"pack 0 0 0\" @patching_rect " + std::to_string(x) + ' ' + std::to_string(y) + " 80 22";
        return static_cast<t_jbox*>(newobject_sprintf(m_patcher, "%s", text.c_str()));
    }

    // The stranger is the one box that comes and goes behind the editor's back, as a script's would.
    void free_stranger()
    {
        if (auto* b = m_patcher->box_by_id(m_stranger_id))
            object_free(b);
    }

    // Most points lie on something: a port, a body, a sizing handle or a cord's end.
    t_pt place(uint8_t x, uint8_t y) const
    {
        auto boxes = m_patcher->boxes();
        if (boxes.empty() || x % 4 == 0)
            return { double(x), double(y) };
        t_rect r = boxes[y % boxes.size()]->patching_rect;
        const t_pt offsets[] { { 9, 1 }, { r.width / 2, 1 }, { 9, r.height - 1 }, { 25, 10 }, { 25, 10 },
            { r.width - 3, r.height - 6 }, { 9, -7 }, { 10, r.height + 7 } };
        t_pt offset = offsets[x / 4 % std::size(offsets)];
        return { r.x + offset.x, r.y + offset.y };
    }

    void step(Hand& hand, uint8_t action, uint8_t detail, uint8_t x, uint8_t y)
    {
        using juce::KeyPress;
        const int key_codes[] { KeyPress::leftKey, KeyPress::downKey, KeyPress::deleteKey, KeyPress::escapeKey,
            KeyPress::tabKey };
        t_symbol* const commands[] { sym::undo, sym::redo, sym::dup, sym::selectall };
        int keys = detail < 128 ? 0 : detail & (Hand::shift | Hand::ctrl | Hand::alt);
        t_atom unread;
        switch (action % 12) {
        case 0:
        case 1: return hand.press(place(x, y), keys);
        case 2:
        case 3:
        case 4: return hand.move(place(x, y), keys);
        case 5:
        case 6: return hand.release(keys);
        case 7: m_view->canvas->handleKey(KeyPress(key_codes[x % std::size(key_codes)], keys, 0)); return;
        case 8:
            if (m_patcher->box_count() < 100)      // duplicating everything doubles the patcher each time
                object_method_typed(m_view, commands[x % std::size(commands)], 0, nullptr, &unread);
            return;
        case 9:
            if (m_patcher->box_by_id(m_stranger_id))
                return free_stranger();
            m_stranger_id = m_stranger_id == sym::empty ? make_box(70, 180)->id : m_stranger_id;
            return;
        default: sched_servicequeue();
        }
    }

    t_jpatcher* m_patcher;
    t_patcherview* m_view;
    t_symbol* m_stranger_id = sym::empty;
};
