// Watchpoints. One sits on a cord, which owns it. While messages are traced it records those that pass, on whichever thread
// sends them; all else belongs to the main thread, where attached objects hear that "lastmessage" has changed.
#pragma once

#include <kiv/box.h>
#include <kiv/queue.h>

#include <deque>
#include <mutex>
#include <vector>

#include "patcher/cords/patchline.h"

enum { WIRETAP_WATCH = 1, WIRETAP_BREAK = 2 };

struct t_wiretap : kiv::Object {
    static constexpr size_t history_capacity = 2048;

    // Objects in a message are kept as the names of their classes.
    struct Record {
        std::vector<t_atom> last_message;
        int32_t count = 0;
        bool keeps_history = true;
        std::deque<t_atom> history;      // the oldest first
    };

    static void set_up();
    t_wiretap(t_jpatchline* cord, int32_t id, int32_t mode);
    void closed();

    void set_mode(int32_t mode);
    t_symbol* sender_class() const;
    template<class Function> auto with_record(Function function)      // which must send no messages
    {
        std::lock_guard guard(m_lock);
        return function(m_record);
    }

    t_jpatchline* cord;
    int32_t id;
    int32_t flags = 0;      // the mode

private:
    void monitor(t_symbol* selector, int32_t argc, t_atom* argv);
    void remove_monitor();
    void show_message();

    std::mutex m_lock;
    Record m_record;
    kiv::QueueElement m_showing { this, [](void* x) { static_cast<t_wiretap*>(x)->show_message(); } };
};

const std::vector<t_wiretap*>& all_wiretaps();      // by their ids
int32_t wiretap_count();
void wiretap_cleardisplays();      // has all drawn again, after tracing was switched off

// The one object that lists them hears of each new one (to_watchpoint_list.h). It may be null.
void wiretap_setviewer(t_object* viewer);
