// What a thread knows about its own sends. Plain loads and stores by the thread itself; the collector alone reads the three
// counts of another thread.
#pragma once

#include <kiv/eventcontext.h>
#include <kiv/object.h>

#include <atomic>

struct ThreadState {
    std::atomic<uint32_t> depth;         // sends in progress
    std::atomic<uint32_t> contexts;      // open event contexts
    std::atomic<uint32_t> rests;         // how often both have come back to 0
    bool is_listed;
    bool is_awaited;      // this and the next are the collector's
    uint32_t rests_before;

    // A send whose stack pointer lies above this limit takes the fast path. The limit is UINTPTR_MAX while the thread
    // needs the slow path: for its first send, after an overflow, and while a proxy is delivering.
    uintptr_t easy_limit = UINTPTR_MAX;
    uintptr_t stack_limit;      // how far down the stack a send may run; 0 until the first one has looked
    t_object* overflow_object;
    bool is_overflowing;                    // silent until the outermost send has returned
    uint32_t heard_depth = UINT32_MAX;      // errors from within deeper sends than this don't count
    int32_t errors;                         // how many it has posted

    t_object* proxy;                // the proxy through which the present message came
    struct Delivery* delivery;      // of the innermost proxy that is delivering

    t_class* pending_subclass;      // the subclass for which a superclass's constructor is running
    struct RunningMethod* running_method;

    void look_after_sends() { easy_limit = stack_limit == 0 || is_overflowing || proxy ? UINTPTR_MAX : stack_limit; }

    bool is_at_rest() const { return !depth.load(std::memory_order_acquire) && !contexts.load(std::memory_order_acquire); }
};

// Read by their place, without looking it up: this folder is linked into executables alone.
[[gnu::tls_model("local-exec")]] extern constinit thread_local ThreadState this_thread;
[[gnu::tls_model("local-exec")]] extern constinit thread_local t_eventcontext*
    current_eventcontext;      // the innermost one (system/events/event_context.h)

// The thread on which the system was started: windows, patchers being edited and classes are its own.
void remember_main_thread();
bool on_main_thread();

void list_this_thread();      // call before the thread's first send or context; later calls do nothing

// While a count is raised, nothing that the thread can reach is reclaimed: this_thread.depth during a send,
// this_thread.contexts during an event context. The thread is listed by then.
inline void become_busy(std::atomic<uint32_t>& count)
{
    count.store(count.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    std::atomic_signal_fence(std::memory_order_seq_cst);      // no instruction: the compiler may not read a list first
}

inline void end_being_busy(std::atomic<uint32_t>& count)
{
    count.store(count.load(std::memory_order_relaxed) - 1, std::memory_order_release);
    if (this_thread.is_at_rest())
        this_thread.rests.store(this_thread.rests.load(std::memory_order_relaxed) + 1, std::memory_order_release);
}

// Raises a count as long as it lives.
class Busy {
public:
    explicit Busy(std::atomic<uint32_t>& count)
        : m_count(count)
    {
        become_busy(m_count);
    }
    ~Busy() { end_being_busy(m_count); }
    Busy(const Busy&) = delete;
    Busy& operator=(const Busy&) = delete;

private:
    std::atomic<uint32_t>& m_count;
};
