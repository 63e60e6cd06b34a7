// The channels of one direction: what the device says of them, and the vectors and flags that the engine sees.
#pragma once

#include <kiv/dsp.h>

#include <vector>

#include "devices/converters.h"
#include "devices/device.h"

namespace tovrin {

using namespace devices;

class Channels {
public:
    struct Channel {
        ChannelInfo info;
        const SampleFormat* format;      // null until the device has named a type that has converters
    };

    Channels() = default;
    ~Channels() { clear(); }
    Channels(const Channels&) = delete;
    Channels& operator=(const Channels&) = delete;

    void create(size_t count)
    {
        all.resize(count);
        vectors.resize(count);
        in_use.resize(count);
    }

    // Lets each vector hold that many frames. False when memory is short, and the vectors are as before.
    bool reserve(int32_t frames)
    {
        size_t stride = (size_t(frames) + 3) / 4 * 4;      // keeps every vector at a boundary of 32 bytes
        if (stride <= m_stride || vectors.empty())
            return true;
        auto* block = static_cast<double*>(t_getbytes(bytes_for(stride)));
        if (!block)
            return false;
        free_block();
        m_block = block;
        m_stride = stride;
        for (size_t i = 0; i < vectors.size(); ++i)
            vectors[i] = block + i * stride;
        return true;
    }

    void clear()
    {
        free_block();
        create(0);
    }

    std::vector<Channel> all;
    std::vector<double*> vectors;
    std::vector<int32_t> in_use;

private:
    size_t bytes_for(size_t stride) const { return vectors.size() * stride * sizeof(double); }

    void free_block()
    {
        if (m_block)
            t_freebytes(m_block, bytes_for(m_stride));
        m_block = nullptr;
        m_stride = 0;
    }

    double* m_block = nullptr;
    size_t m_stride = 0;
};

}
