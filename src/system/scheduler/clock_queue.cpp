#include "system/scheduler/clock_queue.h"

#include <algorithm>
#include <utility>

#include "system/scheduler/clock.h"

// ---- a heap that knows where each clock stands ---------------------------------------------------------------------------

void ClockQueue::place(size_t i, const Entry& entry)
{
    m_heap[i] = entry;
    entry.clock->place = i;
}

void ClockQueue::move_up(size_t i, const Entry& entry)
{
    while (i > 0) {
        size_t parent = (i - 1) / branches;
        if (!(entry < m_heap[parent]))
            break;
        place(i, m_heap[parent]);
        i = parent;
    }
    place(i, entry);
}

void ClockQueue::move_down(size_t i, const Entry& entry)
{
    for (size_t child; (child = i * branches + 1) < m_heap.size();) {
        auto begin = m_heap.begin() + ptrdiff_t(child);
        auto least = std::min_element(begin, begin + ptrdiff_t(std::min(branches, m_heap.size() - child)));
        if (!(*least < entry))
            break;
        place(i, *least);
        i = size_t(least - m_heap.begin());
    }
    place(i, entry);
}

void ClockQueue::publish_first_time()
{
    m_first_time.store(m_heap.empty() ? std::numeric_limits<double>::infinity() : m_heap.front().time, std::memory_order_relaxed);
}

bool ClockQueue::claim(t_clock* c)
{
    ClockQueue* nowhere = nullptr;
    return c->queue.compare_exchange_strong(nowhere, this);
}

bool ClockQueue::insert(t_clock* c, double time)
{
    if (!claim(c))
        return false;
    c->is_polled = false;
    Entry entry { time, m_next_order++, c };
    m_heap.push_back(entry);
    move_up(m_heap.size() - 1, entry);
    publish_first_time();
    return true;
}

void ClockQueue::remove(t_clock* c)
{
    size_t i = c->place;
    if (c->is_polled) {
        m_polled[i] = nullptr;
        --m_polled_count;
        tidy_polled();
    } else {
        Entry last = m_heap.back();
        m_heap.pop_back();
        if (last.clock != c) {
            if (i > 0 && last < m_heap[(i - 1) / branches])
                move_up(i, last);
            else
                move_down(i, last);
        }
        publish_first_time();
    }
    c->queue.store(nullptr, std::memory_order_release);
}

double ClockQueue::first_time_of(const Choice& chosen) const
{
    double first = std::numeric_limits<double>::infinity();
    for (auto& entry : m_heap)
        if (entry.time < first && chosen(*entry.clock))
            first = entry.time;
    return first;
}

void ClockQueue::shift(double milliseconds, const Choice& moves)
{
    bool has_moved = false;
    for (auto& entry : m_heap)
        if (moves(*entry.clock)) {
            entry.time += milliseconds;
            entry.clock->time += milliseconds;
            has_moved = true;
        }
    if (!has_moved)
        return;
    std::sort(m_heap.begin(), m_heap.end());      // a sorted array is a heap
    renumber();
}

void ClockQueue::renumber()
{
    for (size_t i = 0; i < m_heap.size(); ++i)
        m_heap[i].clock->place = i;
    publish_first_time();
}

std::vector<t_clock*> ClockQueue::take_all(const t_scheduler* scheduler)
{
    std::vector<t_clock*> taken;
    std::sort(m_heap.begin(), m_heap.end());
    std::erase_if(m_heap, [&](const Entry& entry) {
        if (scheduler && entry.clock->scheduler != scheduler)
            return false;
        taken.push_back(entry.clock);
        entry.clock->queue.store(nullptr, std::memory_order_release);
        return true;
    });
    renumber();
    return taken;
}

std::vector<ClockQueue::Times> ClockQueue::times() const
{
    auto entries = m_heap;
    std::sort(entries.begin(), entries.end());
    std::vector<Times> times;
    for (auto& entry : entries)
        times.push_back({ entry.time, entry.clock->time, entry.clock });
    return times;
}

// ---- clocks that are called at each pass ---------------------------------------------------------------------------------

bool ClockQueue::insert_polled(t_clock* c)
{
    if (!claim(c))
        return false;
    c->is_polled = true;
    c->place = m_polled.size();
    m_polled.push_back(c);
    ++m_polled_count;
    return true;
}

void ClockQueue::tidy_polled()
{
    if (m_walkers > 0)
        return;
    std::erase(m_polled, nullptr);
    for (size_t i = 0; i < m_polled.size(); ++i)
        m_polled[i]->place = i;
}

size_t ClockQueue::begin_walk()
{
    ++m_walkers;
    return m_polled.size();
}

void ClockQueue::end_walk()
{
    --m_walkers;
    tidy_polled();
}
