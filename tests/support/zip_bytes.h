// Zip files written byte by byte, so that they can lie. The entries are stored without compression.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct ZipEntry {
    std::string name;
    std::string bytes;
    uint32_t mode = 0;      // as in stat
    std::optional<uint32_t> declared_size;
    bool has_wrong_checksum = false;
};

inline std::string zip_bytes(const std::vector<ZipEntry>& entries)
{
    auto number = [](size_t value, int size) {
        std::string bytes;
        for (int i = 0; i < size; ++i)
            bytes += char(value >> 8 * i);
        return bytes;
    };
    auto checksum = [](const std::string& bytes) {
        uint32_t sum = ~0u;
        for (uint8_t byte : bytes) {
            sum ^= byte;
            for (int bit = 0; bit < 8; ++bit)
                sum = sum >> 1 ^ (sum & 1 ? 0xedb88320 : 0);
        }
        return ~sum;
    };
    constexpr size_t version = 20, made_on_unix = 3 << 8, names_are_utf8 = 1 << 11, first_of_january_2020 = 40 << 9 | 1 << 5 | 1;
    std::string files, directory;
    for (auto& entry : entries) {
        auto head = number(version, 2) + number(names_are_utf8, 2) + number(0, 4) + number(first_of_january_2020, 2)
            + number(checksum(entry.bytes) + entry.has_wrong_checksum, 4) + number(entry.bytes.size(), 4)
            + number(entry.declared_size.value_or(entry.bytes.size()), 4) + number(entry.name.size(), 2) + number(0, 2);
        directory += "PK\1\2" + number(made_on_unix | version, 2) + head + number(0, 6) + number(entry.mode << 16, 4)
            + number(files.size(), 4) + entry.name;
        files += "PK\3\4" + head + entry.name + entry.bytes;
    }
    return files + directory + "PK\5\6" + number(0, 4) + number(entries.size(), 2) + number(entries.size(), 2)
        + number(directory.size(), 4) + number(files.size(), 4) + number(0, 2);
}
