// Calls into sound libraries that hang.
#include <gtest/gtest.h>

#include <future>

#include "devices/calls.h"

using namespace std::chrono_literals;
using namespace devices;

TEST(DeviceCalls, AThreadThatNeverComesBackDoesNotKeepTheDeviceForEver)
{
    std::promise<void> server;
    auto answer = server.get_future().share();
    auto hang = [answer] { answer.wait(); };
    EXPECT_FALSE(call("a card", hang, 10ms));
    EXPECT_FALSE(call(
        "a card", [] {}, 10ms));
    EXPECT_TRUE(call("another card", [] {}));
    auto end = std::chrono::steady_clock::now() + 60s;
    while (!call("a card", [] {}) && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(100ms);
    EXPECT_LT(std::chrono::steady_clock::now(), end);
    server.set_value();
}
