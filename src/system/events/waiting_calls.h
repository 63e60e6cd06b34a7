// The calls of clocks and queue elements. While one of them waits for the user everything else goes on, but what is being called isn't
// called again before it has returned: a clock whose call asks something would open one question after another.
#pragma once

#include <atomic>
#include <cstddef>
#include <utility>

class CallInProgress {
public:
    CallInProgress(void* argument, void (*function)(void* argument))
        : m_argument(argument)
        , m_function(function)
        , m_outer(std::exchange(s_innermost, this))
    {
    }
    ~CallInProgress() { s_innermost = m_outer; }
    CallInProgress(const CallInProgress&) = delete;
    CallInProgress& operator=(const CallInProgress&) = delete;

protected:
    void* m_argument;
    void (*m_function)(void* argument);

private:
    friend class CallsWait;
    const CallInProgress* m_outer;
    static inline constinit thread_local const CallInProgress* s_innermost = nullptr;
};

// A scope in which all calls that are in progress on this thread wait.
class CallsWait {
public:
    CallsWait();
    ~CallsWait();
    CallsWait(const CallsWait&) = delete;
    CallsWait& operator=(const CallsWait&) = delete;

private:
    const CallInProgress* m_innermost;
    size_t m_count = 0;
};

inline std::atomic<size_t> waiting_calls = 0;
bool is_among_waiting_calls(void* argument, void (*function)(void* argument));

// From any thread.
inline bool call_waits(void* argument, void (*function)(void* argument))
{
    return waiting_calls.load(std::memory_order_relaxed) > 0 && is_among_waiting_calls(argument, function);
}
