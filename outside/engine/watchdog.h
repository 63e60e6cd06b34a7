// Notices a device that has stopped calling, as one does that was unplugged or whose server has ended.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

class Watchdog {
public:
    // The alarm is called once, on the watchdog's thread, after two seconds in which `is_alive` has only answered false.
    Watchdog(std::function<bool()> is_alive, std::function<void()> alarm)
        : m_thread([this, is_alive, alarm] { watch(is_alive, alarm); })
    {
    }
    ~Watchdog()
    {
        {
            std::lock_guard lock(m_mutex);
            m_is_over = true;
        }
        m_wake.notify_one();
        m_thread.join();
    }

private:
    // Rounds are counted, not seconds: a program that was suspended has lost no device.
    void watch(const std::function<bool()>& is_alive, const std::function<void()>& alarm)
    {
        constexpr auto round = std::chrono::milliseconds(250);
        constexpr int most_silent_rounds = 8;
        std::unique_lock lock(m_mutex);
        for (int silent_rounds = 0; silent_rounds < most_silent_rounds; silent_rounds = is_alive() ? 0 : silent_rounds + 1)
            if (m_wake.wait_for(lock, round, [this] { return m_is_over; }))
                return;
        alarm();
    }

    std::mutex m_mutex;
    std::condition_variable m_wake;
    bool m_is_over = false;
    std::thread m_thread;
};
