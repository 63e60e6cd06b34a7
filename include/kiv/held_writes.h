// What a box writes to the file that a message names is what it held when it got the message. The main thread writes it. A message on any
// other thread leaves a copy, so nothing that plays waits for a disk, and what the box is sent meanwhile, or its end, changes nothing:
//
//     kiv::HeldWrites<Notes, Copy> m_writes { this, &Notes::write_notes };      // int32_t write_notes(t_symbol* file, const Copy& notes)
//     ...
//     m_writes.write(file, notes());
//
// The box's closed() calls finish().
#pragma once

#include <kiv/queue.h>
#include <kiv/thread.h>

#include <list>
#include <mutex>
#include <utility>

KIV_BEGIN

// Calls the function on behalf of x, which may be ending: the names of files mean those that x would find, and clocks go on meanwhile.
void finish_work(void* x, void (*function)(void* argument), void* argument) noexcept;

KIV_END

namespace kiv {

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
        if (systhread_ismainthread()) {
            finish();      // or an older copy would replace this one
            return (m_object->*m_write)(file, contents);
        }
        std::list<Waiting> last;
        last.push_back({ this, file, std::move(contents) });
        {
            std::lock_guard guard(m_lock);
            m_waiting.splice(m_waiting.end(), last);
        }
        t_atom self;      // which only finish_waiting reads
        atom_setobj(&self, this);
        defer_low(m_object, finish_waiting, nullptr, 1, &self);
        return 0;
    }

    // Writes what still waits.
    void finish()
    {
        for (auto next = take_next(); !next.empty(); next = take_next())
            finish_work(m_object, Waiting::write, &next.front());
    }

private:
    struct Waiting {
        HeldWrites* writes;
        t_symbol* file;
        Contents contents;

        static void write(void* self)
        {
            auto& [writes, file, contents] = *static_cast<Waiting*>(self);
            (writes->m_object->*writes->m_write)(file, contents);
        }
    };
    std::list<Waiting> take_next()
    {
        std::list<Waiting> next;
        std::lock_guard guard(m_lock);
        if (!m_waiting.empty())
            next.splice(next.end(), m_waiting, m_waiting.begin());
        return next;
    }
    static void finish_waiting(void*, t_symbol*, int32_t, t_atom* self) { reinterpret_cast<HeldWrites*>(self->o)->finish(); }

    T* m_object;
    Write m_write;
    std::mutex m_lock;
    std::list<Waiting> m_waiting;
};

}
