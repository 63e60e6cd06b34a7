// Bytes as presses, drags, keys, undo and boxes freed in between: afterwards no transaction is open, and undoing everything gives
// the first patcher again.
#include "support/fault.h"
#include "support/random_gestures.h"
#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr size_t most_bytes = 400;
    start_core();
    stop_at(RandomGestures::play({ data, std::min(size, most_bytes) }));
    object_collect();
    posted();
    return 0;
}
