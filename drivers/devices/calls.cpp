#include "calls.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

namespace devices {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds patience_after_failure(1000);

// The calls under way, and how long others wait for each. Never destroyed: threads that were left behind may outlive the program's
// static objects.
struct Calls {
    std::mutex mutex;
    std::condition_variable ended;
    std::multimap<std::string, Clock::time_point> deadlines;

    // When others will have waited long enough; nothing when the device is free.
    std::optional<Clock::time_point> last_deadline(const std::string& device) const
    {
        constexpr auto most_lateness = std::chrono::seconds(15);
        std::optional<Clock::time_point> last;
        for (auto [call, end] = deadlines.equal_range(device); call != end; ++call)
            if (Clock::now() < call->second + most_lateness)
                last = std::max(last, std::optional(call->second));
        return last;
    }

    bool wait_for(const std::string& device, std::unique_lock<std::mutex>& lock)
    {
        auto deadline = last_deadline(device);
        return !deadline || ended.wait_until(lock, *deadline, [&] { return !last_deadline(device); });
    }

    void begin(const std::string& device, std::function<void()> work, Clock::duration patience)
    {
        auto entry = deadlines.emplace(device, Clock::now() + patience);
        auto thread = start_thread([this, entry, work = std::move(work)]() mutable {
            std::exchange(work, nullptr)();
            std::lock_guard lock(mutex);
            deadlines.erase(entry);
            ended.notify_all();
        });
        if (!thread)
            deadlines.erase(entry);
    }
};

Calls& calls = *new Calls;

}

t_systhread start_thread(std::function<void()> work, int32_t priority)
{
    auto run = [](void* given) -> void* {
        std::unique_ptr<std::function<void()>> work(static_cast<std::function<void()>*>(given));
        (*work)();
        return nullptr;
    };
    auto given = std::make_unique<std::function<void()>>(std::move(work));
    t_systhread thread = 0;
    if (systhread_create(run, given.get(), 0, priority, 0, &thread) == 0)
        given.release();
    return thread;
}

bool call(const std::string& device, std::function<void()> work, std::chrono::milliseconds patience)
{
    std::unique_lock lock(calls.mutex);
    if (!calls.wait_for(device, lock))
        return false;
    bool has_hung = calls.deadlines.contains(device);
    calls.begin(device, std::move(work), has_hung ? std::min(patience, patience_after_failure) : patience);
    return calls.wait_for(device, lock);
}

bool close_anyway(const std::string& device, std::function<void()> work, std::chrono::milliseconds patience)
{
    std::unique_lock lock(calls.mutex);
    calls.begin(device, std::move(work), patience);
    return calls.wait_for(device, lock);
}

void begin_call(const std::string& device, std::function<void()> work)
{
    std::lock_guard lock(calls.mutex);
    if (!calls.last_deadline(device))
        calls.begin(device, std::move(work), usual_patience);
}

}
