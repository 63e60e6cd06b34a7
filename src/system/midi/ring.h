// The packets that MIDI drivers hand in on their own threads, until the scheduler takes them. They come out whole and in
// their order; one that doesn't fit is dropped.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "core/base/critical.h"

struct MidiPort;

struct MidiPacket {
    MidiPort* port;
    bool has_stamp;
    double stamp;
    std::vector<uint8_t> bytes;
};

class MidiRing {
public:
    bool write(MidiPort* port, const uint8_t* bytes, size_t length, const double* stamp);
    bool read(MidiPacket& packet);
    void forget(const MidiPort* port);      // drops the port's packets, also those that come later

    bool is_empty() const { return m_read.load(std::memory_order_relaxed) == m_written.load(std::memory_order_relaxed); }

private:
    struct Header {
        MidiPort* port;
        double stamp;
        uint32_t length;
        bool has_stamp;
    };

    void put(size_t position, const void* bytes, size_t length);
    void get(size_t position, void* bytes, size_t length) const;

    static constexpr size_t m_size = 150000;
    CriticalRegion m_region;
    std::unique_ptr<uint8_t[]> m_bytes = std::make_unique<uint8_t[]>(m_size);
    std::atomic<size_t> m_read = 0;      // the read and write positions only grow
    std::atomic<size_t> m_written = 0;
};
