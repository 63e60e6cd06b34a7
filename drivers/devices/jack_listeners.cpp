#include "jack_listeners.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <future>
#include <memory>
#include <string>
#include <thread>

namespace devices {
namespace {

struct Start {
    void* (*function)(void*);
    void* argument;
    std::promise<pid_t> id;
};

thread_local pid_t newest = 0;

// The system call in which the thread waits. Nothing when it has ended.
std::string call_of(pid_t thread)
{
    std::string call;
    std::ifstream("/proc/self/task/" + std::to_string(thread) + "/syscall") >> call;
    return call;
}

}

int create_jack_thread(pthread_t* thread, const pthread_attr_t* attributes, void* (*function)(void*), void* argument)
{
    auto run = [](void* given) -> void* {
        std::unique_ptr<Start> start(static_cast<Start*>(given));
        auto* function = start->function;
        auto* argument = start->argument;
        start->id.set_value(gettid());
        start = nullptr;      // the thread may be cancelled from here on
        return function(argument);
    };
    auto start = std::make_unique<Start>(function, argument);
    auto id = start->id.get_future();
    int result = pthread_create(thread, attributes, run, start.get());
    if (result == 0) {
        start.release();
        newest = id.get();
    }
    return result;
}

pid_t newest_jack_thread() { return newest; }

// Other libraries of that name may have listeners that never read, and need no wait.
void wait_for_listener(pid_t listener)
{
    using namespace std::chrono_literals;
    const auto reading = std::to_string(SYS_read);
    for (int attempt = 0; attempt < 100; ++attempt) {
        auto call = call_of(listener);
        if (call.empty() || call == reading)
            return;
        std::this_thread::sleep_for(1ms);
    }
}

}
