// What a box writes to the file that a message names is what it held when it got the message. The main thread writes it. A message on any
// other thread leaves a copy, so nothing that plays waits for a disk, and what the box is sent meanwhile, or its end, changes nothing:
//
//     HeldWrites<Notes, Copy> m_writes { this, &Notes::write_notes };      // int32_t write_notes(t_symbol* file, const Copy& notes)
//     ...
//     m_writes.write(file, notes());
//
// The box's closed() calls finish().
#pragma once

#include <list>
#include <mutex>

#include "core/base/thread_state.h"
#include "core/messages/working_for.h"
#include "core/object/object.h"
#include "system/events/later.h"

template<class T, class Contents> class HeldWrites {
public:
    using Write = int32_t (T::*)(t_symbol* file, const Contents& contents);
    HeldWrites(T* x, Write write)
        : m_object(x)
        , m_write(write)
    {
    }

    // On the main thread at once, and answers the method's result; from any other soon, and answers 0.
    int32_t write(t_symbol* file, Contents contents)
    {
        if (on_main_thread()) {
            finish();      // or an older copy would replace this one
            return (m_object->*m_write)(file, contents);
        }
        std::list<Waiting> last;
        last.push_back({ working_for_later(m_object), file, std::move(contents) });
        {
            std::lock_guard guard(m_lock);
            m_waiting.splice(m_waiting.end(), last);
        }
        later<&HeldWrites::finish_waiting>(m_object, this);
        return 0;
    }

    // Writes what still waits.
    void finish()
    {
        for (auto next = take_next(); !next.empty(); next = take_next()) {
            EndingLocksLeft clocks_go_on;
            WorkingFor work(next.front().asker);
            (m_object->*m_write)(next.front().file, next.front().contents);
        }
    }

private:
    struct Waiting {
        t_object* asker;      // whom it is for
        t_symbol* file;
        Contents contents;
    };
    std::list<Waiting> take_next()
    {
        std::list<Waiting> next;
        std::lock_guard guard(m_lock);
        if (!m_waiting.empty())
            next.splice(next.end(), m_waiting, m_waiting.begin());
        return next;
    }
    static void finish_waiting(T*, HeldWrites* writes) { writes->finish(); }

    T* m_object;
    Write m_write;
    std::mutex m_lock;
    std::list<Waiting> m_waiting;
};
