// With overdrive on the scheduler's clocks run with the samples. While no buffers come, since a device is still being opened or its
// server hangs, this thread drives the scheduler in real time.
#pragma once

#include <kiv/scheduler.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

class StandInClock {
public:
    using Clock = std::chrono::steady_clock;

    void start(t_takeover* scheduler, Clock::duration patience);
    void stop();

    // The driver's thread calls these around each buffer, without a lock.
    void begin_buffer() { m_is_in_buffer = true; }
    void end_buffer()
    {
        m_last_buffer = Clock::now().time_since_epoch().count();
        m_is_in_buffer = false;
    }

private:
    void run();
    Clock::time_point last_buffer() const { return Clock::time_point(Clock::duration(m_last_buffer)); }

    t_takeover* m_scheduler = nullptr;
    Clock::duration m_patience {};
    std::atomic<bool> m_is_in_buffer = false;
    std::atomic<Clock::rep> m_last_buffer = 0;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_is_over = false;
    std::thread m_thread;
};
