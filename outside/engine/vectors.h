// A number of signal vectors of one length, in one block of memory. Each begins on a boundary of 32 bytes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

class Vectors {
public:
    Vectors() = default;
    Vectors(int32_t count, int32_t length)
        : m_count(count)
        , m_length(length)
        , m_groups(size_t(count) * groups_in_vector())
    {
    }

    int32_t count() const { return m_count; }
    int32_t length() const { return m_length; }
    float* operator[](int32_t index) { return reinterpret_cast<float*>(&m_groups[size_t(index) * groups_in_vector()]); }
    void clear() { std::fill(m_groups.begin(), m_groups.end(), Group {}); }

private:
    struct alignas(32) Group {
        float samples[8];
    };
    size_t groups_in_vector() const { return (size_t(m_length) + 7) / 8; }

    int32_t m_count = 0;
    int32_t m_length = 0;
    std::vector<Group> m_groups;
};
