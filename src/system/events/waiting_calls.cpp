#include "system/events/waiting_calls.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "core/base/critical.h"
#include "core/base/thread_state.h"
#include "system/events/main_queue.h"

using Call = std::pair<void*, void (*)(void*)>;

// Scopes end in the opposite order, so the newest calls stand last. Only the main thread changes the list: it reads it without the lock.
static CriticalRegion& region = *new CriticalRegion;
static auto& calls = *new std::vector<Call>;

CallsWait::CallsWait()
    : m_innermost(std::exchange(CallInProgress::s_innermost, nullptr))
{
    for (auto* call = m_innermost; call; call = call->m_outer)
        let_messages_pass_while_waiting(call->m_argument, call->m_function);
    Locked lock(region);
    for (auto* call = m_innermost; call; call = call->m_outer, ++m_count)
        calls.emplace_back(call->m_argument, call->m_function);
    waiting_calls = calls.size();
}

CallsWait::~CallsWait()
{
    CallInProgress::s_innermost = m_innermost;
    Locked lock(region);
    calls.resize(calls.size() - m_count);
    waiting_calls = calls.size();
}

bool is_among_waiting_calls(void* argument, void (*function)(void*))
{
    std::optional<Locked> lock;
    if (!on_main_thread())
        lock.emplace(region);
    return std::ranges::find(calls, Call(argument, function)) != calls.end();
}
