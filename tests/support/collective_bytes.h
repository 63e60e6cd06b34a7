// The bytes of a collective: a program and the files that it needs, in one file.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct CollectivePartBytes {
    std::string name, type;
    int part;      // a CollectivePart
    std::string bytes;
};

inline std::string collective_bytes(const std::vector<CollectivePartBytes>& parts)
{
    auto big = [](uint64_t number, int width) {
        std::string bytes;
        while (width-- > 0)
            bytes += char(number >> 8 * width);
        return bytes;
    };
    std::string chunks, directory;
    for (auto& p : parts) {
        directory += big(12 + chunks.size(), 4) + big(uint64_t(p.part), 2) + big(p.name.size(), 2) + p.name;
        chunks += p.type + big(p.bytes.size(), 4) + p.bytes;
    }
    return "kv@c" + big(4, 4) + big(12 + chunks.size(), 4) + chunks + "dire" + big(directory.size(), 4) + directory;
}
