// Bytes as presses, drags, keys, undo and boxes freed in between: afterwards no transaction is open, and undoing everything gives
// the first patcher again.
#include <cstdio>
#include <cstdlib>

#include "support/random_gestures.h"
#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr size_t most_bytes = 400;
    start_core();
    if (auto* fault = RandomGestures::play({ data, std::min(size, most_bytes) })) {
        std::fprintf(stderr, "%s\n", fault);
        std::abort();
    }
    object_collect();
    posted();
    return 0;
}
