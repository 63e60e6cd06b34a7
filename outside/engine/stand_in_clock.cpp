#include "stand_in_clock.h"

#include <kiv/thread.h>

#include <algorithm>

using namespace std::chrono_literals;

void StandInClock::start(t_takeover* scheduler, Clock::duration patience)
{
    m_scheduler = scheduler;
    m_patience = patience;
    m_is_over = false;
    end_buffer();
    m_thread = std::thread([this] { run(); });
}

void StandInClock::stop()
{
    if (!m_thread.joinable())
        return;
    {
        std::lock_guard lock(m_mutex);
        m_is_over = true;
    }
    m_changed.notify_one();
    m_thread.join();
}

void StandInClock::run()
{
    constexpr int32_t real_time = 30;      // where the user may not have it, the thread runs without
    constexpr auto period = 1ms;
    systhread_setpriority(systhread_self(), real_time);
    auto now = Clock::now(), last_tick = now, next = now;
    for (std::unique_lock lock(m_mutex); !m_changed.wait_until(lock, next, [this] { return m_is_over; });) {
        now = Clock::now();
        next = m_is_in_buffer ? now + m_patience : std::max(last_buffer() + m_patience, now + period);
        if (m_is_in_buffer || last_buffer() + m_patience > now)
            continue;
        lock.unlock();
        std::chrono::duration<double, std::milli> elapsed = now - std::max(last_buffer(), last_tick);
        std::atomic_ref(m_scheduler->time) += elapsed.count();
        last_tick = now;
        m_scheduler->tick();
        lock.lock();
    }
}
