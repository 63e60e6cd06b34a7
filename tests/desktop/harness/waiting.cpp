#include "desktop/harness/waiting.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <thread>

namespace desktop {

using namespace std::chrono_literals;

// KIV_PATIENCE shortens the wait, in seconds, for whoever works on a test that fails.
static std::chrono::seconds patience()
{
    const char* given = std::getenv("KIV_PATIENCE");
    return given ? std::chrono::seconds(std::atoi(given)) : 180s;
}

bool eventually(const std::function<bool()>& condition)
{
    auto end = std::chrono::steady_clock::now() + patience();
    for (auto pause = 1ms; !condition(); pause = std::min(pause * 2, 50ms)) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(pause);
    }
    return true;
}

void wait_for(const std::string& what, const std::function<bool()>& condition)
{
    if (eventually(condition))
        return;
    auto text = "Waited in vain for " + what;
    ADD_FAILURE() << text;
    // GoogleTest ends a test with this exception and takes it as reported already.
    throw testing::AssertionException({ testing::TestPartResult::kFatalFailure, __FILE__, __LINE__, text.c_str() });
}

}
