// Locks inside the program. Locked(region) holds a region as long as it lives; null and -1 select the global one, and a
// region may be entered again by the thread that is in it. A CriticalRegion is a lock that is somebody's member. Only
// the run lock may be held while foreign code runs, and it comes before all others.
#pragma once

#include <pthread.h>

#include <kiv/thread.h>

// The order in which locks are taken: a thread never waits for one while it holds one of a later rank (see thread_rules.h).
// The rank of the locks that plug-ins make is unknown.
enum class LockRank { MAIN_RUN, PRIVATE_RUN, CLOCK_OWNERS, QUEUE, DICTIONARY, LEAF, UNKNOWN };

struct t_critical_region {
    pthread_mutex_t mutex;
    LockRank rank;
};

struct CriticalRegion : t_critical_region {
    CriticalRegion()
        : CriticalRegion(LockRank::LEAF)
    {
    }
    explicit CriticalRegion(LockRank rank);
    ~CriticalRegion();
    CriticalRegion(const CriticalRegion&) = delete;
    CriticalRegion& operator=(const CriticalRegion&) = delete;
};

// What a lock's slot stands for.
t_critical_region& region_of(t_critical slot);

class [[nodiscard]] Locked {
public:
    explicit Locked(t_critical region)
        : m_region(region)
    {
        critical_enter(m_region);
    }
    explicit Locked(CriticalRegion& region)
        : Locked(&region)
    {
    }
    ~Locked() { critical_exit(m_region); }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

private:
    t_critical m_region;
};

// A scope in which this thread is out of the global region, however often it has entered it.
class [[nodiscard]] GlobalRegionLeft {
public:
    GlobalRegionLeft();
    ~GlobalRegionLeft();
    GlobalRegionLeft(const GlobalRegionLeft&) = delete;
    GlobalRegionLeft& operator=(const GlobalRegionLeft&) = delete;

private:
    int32_t m_depth = 0;
};
