// Calls into sound libraries, which hang for as long as their server or card does. Each runs on a thread of its own, which is left
// behind when it takes too long. For another fifteen seconds nobody else calls the same device. After that the thread may never be
// back, and the device is asked beside it.
#pragma once

#include <kiv/thread.h>

#include <chrono>
#include <functional>
#include <string>

namespace devices {

constexpr auto usual_patience = std::chrono::seconds(4);      // a very busy machine may need as long for a healthy device

t_systhread start_thread(std::function<void()> work, int32_t priority = 0);

// Both answer whether the call ended in time, and it must own whatever it uses. `call` waits for earlier ones, and doesn't begin
// when these take too long; `close_anyway` does.
bool call(const std::string& device, std::function<void()> work, std::chrono::milliseconds patience = usual_patience);
bool close_anyway(const std::string& device, std::function<void()> work, std::chrono::milliseconds patience);

// Doesn't wait for the call, and makes none while another is under way.
void begin_call(const std::string& device, std::function<void()> work);

}
