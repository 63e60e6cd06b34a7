// Lets the main thread wait until the audio thread has left a stretch of code, which the audio thread enters without a lock.
// Whatever the main thread stored in atomics before the wait is seen by every later pass.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <thread>

class Gate {
public:
    class Pass {
    public:
        explicit Pass(Gate& gate)
            : m_gate(gate)
        {
            ++m_gate.m_crossings;
        }
        ~Pass() { ++m_gate.m_crossings; }
        Pass(const Pass&) = delete;
        Pass& operator=(const Pass&) = delete;

    private:
        Gate& m_gate;
    };

    void wait_for_pass() const
    {
        uint64_t seen = m_crossings;
        while (seen % 2 == 1 && m_crossings == seen)
            std::this_thread::sleep_for(std::chrono::microseconds(20));
    }

private:
    std::atomic<uint64_t> m_crossings = 0;      // odd during a pass
};
