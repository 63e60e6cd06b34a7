// The program's global transport as a mixer shows it to its client, who may also steer it.
#pragma once

#include <atomic>

#include "brellik/wire.h"

class MixerTransport {
public:
    brellik::HostSync describe(double rate);      // first goes back to the loop's start when its end is passed
    void obey(const brellik::Event& event);

private:
    struct alignas(8) Loop {
        int32_t start, end;      // equal while there is none
    };

    std::atomic<Loop> m_loop {};
};
