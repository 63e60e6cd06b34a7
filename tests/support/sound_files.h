// The bytes of sound files, written by hand so that no test reads what its own writer wrote.
#pragma once

#include <cstdint>
#include <string>

namespace sound_files {

inline std::string little(uint64_t number, int size)
{
    std::string bytes;
    for (int i = 0; i < size; ++i)
        bytes += char(number >> 8 * i);
    return bytes;
}

inline std::string big(uint64_t number, int size)
{
    auto bytes = little(number, size);
    return { bytes.rbegin(), bytes.rend() };
}

inline std::string wave(const std::string& data, int channels = 1, int bits = 16, int coding = 1, int rate = 44100)
{
    int frame_size = channels * bits / 8;
    return "RIFF" + little(36 + data.size(), 4) + "WAVEfmt " + little(16, 4) + little(coding, 2) + little(channels, 2)
        + little(rate, 4) + little(rate * frame_size, 4) + little(frame_size, 2) + little(bits, 2) + "data"
        + little(data.size(), 4) + data;
}

inline std::string aiff_chunk(const char* type, const std::string& bytes) { return type + big(bytes.size(), 4) + bytes; }

// One channel at 44100 Hz.
inline std::string aiff(const std::string& data, int bits, const std::string& more_chunks = "")
{
    auto common = big(1, 2) + big(data.size() * 8 / bits, 4) + big(bits, 2) + big(0x400EAC44, 4) + big(0, 6);
    return aiff_chunk("FORM", "AIFF" + aiff_chunk("COMM", common) + more_chunks + aiff_chunk("SSND", big(0, 8) + data));
}

// An instrument on key 60, detuned by -3, whose sustain loop runs from marker 7 to marker 9.
inline std::string aiff_loop(int begin, int end)
{
    auto markers = big(2, 2) + big(7, 2) + big(begin, 4) + std::string("\2in\0", 4) + big(9, 2) + big(end, 4) + "\3out";
    return aiff_chunk("MARK", markers)
        + aiff_chunk("INST", "\x3C\xFD\x01\x7F\x02\x7E" + big(0xFFFA, 2) + big(1, 2) + big(7, 2) + big(9, 2) + big(0, 6));
}

// The 16-bit value that counting() gives a frame: never 0, and different in each channel.
inline int count_at(int64_t frame, int channel = 0) { return int(frame % 10007 + 1 + 1000 * channel); }

inline std::string counting(int frames, int channels = 1, std::string (*order)(uint64_t, int) = little)
{
    std::string data;
    for (int frame = 0; frame < frames; ++frame)
        for (int channel = 0; channel < channels; ++channel)
            data += order(count_at(frame, channel), 2);
    return data;
}

}
