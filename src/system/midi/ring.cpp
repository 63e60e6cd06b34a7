#include "system/midi/ring.h"

#include <algorithm>
#include <cstring>

#include "core/object/object_range.h"
#include "system/midi/midi.h"

void MidiRing::put(size_t position, const void* bytes, size_t length)
{
    size_t start = position % m_size, first = std::min(length, m_size - start);
    std::memcpy(m_bytes.get() + start, bytes, first);
    std::memcpy(m_bytes.get(), static_cast<const uint8_t*>(bytes) + first, length - first);
}

void MidiRing::get(size_t position, void* bytes, size_t length) const
{
    size_t start = position % m_size, first = std::min(length, m_size - start);
    std::memcpy(bytes, m_bytes.get() + start, first);
    std::memcpy(static_cast<uint8_t*>(bytes) + first, m_bytes.get(), length - first);
}

bool MidiRing::write(MidiPort* port, const uint8_t* bytes, size_t length, const double* stamp)
{
    Header header { port, stamp ? *stamp : 0, uint32_t(length), stamp != nullptr };
    Locked lock(m_region);
    if (!is_object(port) || length > m_size || m_written - m_read + sizeof header + length > m_size)
        return false;
    put(m_written, &header, sizeof header);
    put(m_written + sizeof header, bytes, length);
    m_written.store(m_written + sizeof header + length, std::memory_order_relaxed);
    return true;
}

bool MidiRing::read(MidiPacket& packet)
{
    if (is_empty())
        return false;
    Locked lock(m_region);
    while (!is_empty()) {
        Header header;
        get(m_read, &header, sizeof header);
        if (header.port) {
            packet.port = header.port;
            packet.has_stamp = header.has_stamp;
            packet.stamp = header.stamp;
            packet.bytes.resize(header.length);
            get(m_read + sizeof header, packet.bytes.data(), header.length);
        }
        m_read.store(m_read + sizeof header + header.length, std::memory_order_relaxed);
        if (header.port)
            return true;
    }
    return false;
}

// The port has been freed before this call, so none of its packets is added afterwards.
void MidiRing::forget(const MidiPort* port)
{
    Locked lock(m_region);
    Header header;
    for (size_t position = m_read; position != m_written; position += sizeof header + header.length) {
        get(position, &header, sizeof header);
        if (header.port != port)
            continue;
        header.port = nullptr;
        put(position, &header, sizeof header);
    }
}
