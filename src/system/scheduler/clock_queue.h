// Where clocks wait: in the order of their times, those of equal times in the order in which they were set, or to be called
// at each pass. A clock waits in one place at most: its field `queue` tells where, and changes from null only by a
// compare-and-swap and under the lock of the queue that it enters.
#pragma once

#include <kiv/clock.h>

#include <atomic>
#include <functional>
#include <limits>
#include <vector>

#include "core/base/critical.h"

class ClockQueue {
public:
    CriticalRegion region { LockRank::QUEUE };      // held around everything here but first_time

    double first_time() const { return m_first_time.load(std::memory_order_relaxed); }      // infinity when none waits
    t_clock* first() const { return m_heap.empty() ? nullptr : m_heap.front().clock; }

    // False when it waits elsewhere, or has come to wait there meanwhile.
    bool insert(t_clock* c, double time);
    bool insert_polled(t_clock* c);
    void remove(t_clock* c);

    using Choice = std::function<bool(const t_clock& c)>;
    double first_time_of(const Choice& chosen) const;
    void shift(double milliseconds, const Choice& moves);      // adds to their times

    // Takes out those of one scheduler, or all.
    std::vector<t_clock*> take_all(const t_scheduler* scheduler = nullptr);

    struct Times {
        double due;
        double seen;
        t_clock* clock;      // there as long as the lock is held
    };
    std::vector<Times> times() const;      // in their order

    // A walk over the polled clocks, from the last one, which was set last. During a walk clocks may come and go: they keep
    // their numbers.
    bool has_polled() const { return m_polled_count.load(std::memory_order_relaxed) > 0; }      // without the lock
    size_t begin_walk();                                                                        // how many there are
    t_clock* polled(size_t i) const { return m_polled[i]; }                                     // null when it went
    void end_walk();

private:
    struct Entry {
        double time;
        uint64_t order;
        t_clock* clock;
        bool operator<(const Entry& other) const { return time < other.time || (time == other.time && order < other.order); }
    };
    static constexpr size_t branches = 4;

    bool claim(t_clock* c);
    void place(size_t i, const Entry& entry);
    void move_up(size_t i, const Entry& entry);
    void move_down(size_t i, const Entry& entry);
    void renumber();
    void publish_first_time();
    void tidy_polled();

    std::vector<Entry> m_heap;
    std::atomic<double> m_first_time = std::numeric_limits<double>::infinity();
    uint64_t m_next_order = 0;

    std::vector<t_clock*> m_polled;
    std::atomic<int32_t> m_polled_count = 0;
    int32_t m_walkers = 0;
};
