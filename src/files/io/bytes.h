// Reads numbers and texts from untrusted bytes. What goes beyond the end reads as 0 or empty, and is remembered, so that
// one check at the end shows whether all of it was there.
#pragma once

#include <cstdint>
#include <string_view>

class ByteReader {
public:
    explicit ByteReader(std::string_view bytes)
        : m_bytes(bytes)
    {
    }

    bool is_good() const { return m_is_good; }
    size_t left() const { return m_bytes.size() - m_position; }
    size_t position() const { return m_position; }
    void pass(size_t count) { text(count); }

    std::string_view text(size_t count)
    {
        if (count > left()) {
            m_is_good = false;
            m_position = m_bytes.size();
            return {};
        }
        m_position += count;
        return m_bytes.substr(m_position - count, count);
    }

    uint8_t byte() { return uint8_t(big(1)); }
    uint16_t big16() { return uint16_t(big(2)); }
    uint32_t big32() { return uint32_t(big(4)); }
    uint64_t big64() { return big(8); }
    uint16_t little16() { return __builtin_bswap16(big16()); }
    uint32_t little32() { return __builtin_bswap32(big32()); }
    uint64_t little64() { return __builtin_bswap64(big64()); }

private:
    uint64_t big(int count)
    {
        uint64_t value = 0;
        for (char c : text(size_t(count)))
            value = value << 8 | static_cast<unsigned char>(c);
        return value;
    }

    std::string_view m_bytes;
    size_t m_position = 0;
    bool m_is_good = true;
};
