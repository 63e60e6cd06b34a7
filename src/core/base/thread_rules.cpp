#include "core/base/thread_rules.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "core/base/nesting.h"
#include "core/base/thread_state.h"

extern "C" [[gnu::weak]] void __sanitizer_print_stack_trace();

#ifdef KIV_CHECK_THREADS
constexpr bool are_thread_rules_checked = true;
#else
constexpr bool are_thread_rules_checked = false;
#endif

namespace {

// The regions that a thread is in, each once. It can't allocate, since the memory pools have regions themselves.
struct HeldLocks {
    struct Entry {
        const t_critical_region* region;
        LockRank rank;
        int depth;
    };
    std::span<Entry> all() { return { entries, count }; }
    Entry* find(const t_critical_region& region)
    {
        auto found = std::ranges::find(all(), &region, &Entry::region);
        return found == all().end() ? nullptr : &*found;
    }

    Entry entries[64];      // further ones go unchecked
    size_t count;
};
constinit thread_local HeldLocks held {};

constexpr const char* rank_names[] = { "the main run lock", "a private run lock", "the lock of the clocks' owners",
    "a queue lock", "a dictionary", "a leaf lock" };

[[noreturn]] void report(const char* text)
{
    std::fprintf(stderr, "A rule for threads is broken: %s\n", text);
    if (__sanitizer_print_stack_trace)
        __sanitizer_print_stack_trace();
    std::abort();
}

}

void assert_main_thread()
{
    if (are_thread_rules_checked && !on_main_thread())
        report("this is for the main thread only");
}

void assert_in_event()
{
    if (are_thread_rules_checked && !on_main_thread() && this_thread.is_at_rest())
        report("a box is called without an event context");
}

void assert_may_wait_for(const t_critical_region& region)
{
    if (region.rank == LockRank::UNKNOWN || held.find(region))
        return;
    for (auto& entry : held.all())
        if (entry.rank > region.rank) {
            char text[128];
            std::snprintf(
                text, sizeof text, "waiting for %s while holding %s", rank_names[int(region.rank)], rank_names[int(entry.rank)]);
            report(text);
        }
    if (region.rank == LockRank::DICTIONARY
        && std::ranges::count(held.all(), region.rank, &HeldLocks::Entry::rank) > Nesting::depth())
        report("waiting for a dictionary while holding another that it is not nested in");
}

void note_lock_taken(const t_critical_region& region)
{
    if (auto* entry = held.find(region))
        ++entry->depth;
    else if (region.rank != LockRank::UNKNOWN && held.count < std::size(held.entries))
        held.entries[held.count++] = { &region, region.rank, 1 };
}

void note_lock_released(const t_critical_region& region)
{
    if (auto* entry = held.find(region); entry && --entry->depth == 0)
        *entry = held.entries[--held.count];
}
