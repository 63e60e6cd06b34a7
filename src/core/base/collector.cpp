#include "core/base/collector.h"

#include <linux/membarrier.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

#include "core/base/thread_state.h"

namespace {

struct Discarded {
    void* memory;
    void (*reclaim)(void*);
};

// Guards the list of threads and what was discarded. A leaf: nothing is called while it is held.
std::mutex& lock = *new std::mutex;
std::vector<ThreadState*>& threads = *new std::vector<ThreadState*>;
std::vector<Discarded>& discarded = *new std::vector<Discarded>;      // discarded since the round began
std::vector<Discarded>& awaiting = *new std::vector<Discarded>;       // discarded before the round began
std::atomic<size_t> waiting;                                          // the size of both lists together

// Makes every running thread pass a full memory barrier, so a thread that has read a list is also seen to be busy.
// That spares the senders a barrier of their own.
void pass_barriers()
{
    static bool has_membarrier = syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0) == 0;
    if (has_membarrier && syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0) == 0)
        return;
    // An old kernel: taking a page's write access away interrupts every processor that runs one of our threads.
    static void* page = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    mprotect(page, 4096, PROT_READ | PROT_WRITE);
    *static_cast<volatile char*>(page) = 1;
    mprotect(page, 4096, PROT_READ);
}

// A thread that is busy now will change its rests when it is done, so those must be read first.
void begin_round()
{
    pass_barriers();
    for (auto* thread : threads) {
        thread->rests_before = thread->rests.load(std::memory_order_acquire);
        thread->is_awaited = !thread->is_at_rest();
    }
}

bool somebody_is_awaited()
{
    return std::any_of(threads.begin(), threads.end(), [](ThreadState* thread) {
        return thread->is_awaited && thread->rests.load(std::memory_order_acquire) == thread->rests_before;
    });
}

}

void list_this_thread()
{
    if (this_thread.is_listed)
        return;
    struct Entry {
        Entry()
        {
            std::lock_guard guard(lock);
            threads.push_back(&this_thread);
        }
        ~Entry()
        {
            std::lock_guard guard(lock);
            std::erase(threads, &this_thread);
            this_thread.is_listed = false;
        }
    };
    thread_local Entry entry;      // goes when the thread ends
    this_thread.is_listed = true;
}

void discard(void* memory, void (*reclaim)(void*))
{
    std::lock_guard guard(lock);
    discarded.push_back({ memory, reclaim });
    waiting.fetch_add(1, std::memory_order_relaxed);
}

void object_collect()
{
    if (waiting.load(std::memory_order_relaxed) == 0)
        return;
    std::vector<Discarded> reclaimed;
    {
        std::lock_guard guard(lock);
        if (somebody_is_awaited())
            return;
        reclaimed = std::exchange(awaiting, std::exchange(discarded, {}));
        if (!awaiting.empty())
            begin_round();
        waiting.fetch_sub(reclaimed.size(), std::memory_order_relaxed);
    }
    for (auto [memory, reclaim] : reclaimed)
        reclaim(memory);
}
