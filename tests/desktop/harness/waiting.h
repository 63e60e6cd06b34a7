// Waiting for a condition, for as long as a very busy machine may need.
#pragma once

#include <functional>
#include <string>

namespace desktop {

// Whether the condition came true in time: EXPECT_TRUE(eventually([&] { return ...; })).
[[nodiscard]] bool eventually(const std::function<bool()>& condition);
// Ends the test when the condition doesn't come true. `what` completes "Waited in vain for ...".
void wait_for(const std::string& what, const std::function<bool()>& condition);

}
