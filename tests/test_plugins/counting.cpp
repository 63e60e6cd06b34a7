// A plug-in with a thread that counts from when the system's loader opens it until its main runs, and tells whether a number got lost.
#include <kiv/api.h>
#include <kiv/post.h>

#include <atomic>
#include <thread>

static std::atomic<int64_t> last_number = 1;      // in the library's data, since it doesn't begin with 0
static std::atomic<bool> is_over, has_lost;

static std::thread counting([] {
    for (int64_t number = 1; !is_over; ++number)
        if (last_number.exchange(number + 1) != number)
            has_lost = true;
});

int kiv_main(void*)
{
    while (last_number < 1000)
        std::this_thread::yield();
    is_over = true;
    counting.join();
    post(has_lost ? "lost" : "whole");
    return 0;
}
