// The WAVE file of 32-bit floats that a render writes. It grows under another name beside its place and is renamed when it is
// whole; one that is destroyed before leaves nothing behind, and an older file as it was.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "vectors.h"

class WaveFile {
public:
    WaveFile(const std::string& full_name, int32_t channels, int32_t rate, int32_t frames);
    ~WaveFile();
    WaveFile(const WaveFile&) = delete;
    WaveFile& operator=(const WaveFile&) = delete;

    bool wants_more() const { return m_frames_left > 0 && m_error == 0; }
    void append(Vectors& channels);      // allocates nothing; the last frame is followed by a flush to the disk
    int commit();                        // answers 0, or the errno of the first failure

private:
    int create(const std::string& full_name);
    void write_header(int32_t rate);
    void write(const void* bytes, size_t size);
    void write_samples();

    std::string m_name, m_temporary_name;
    int m_file = -1;
    int m_error = 0;
    int32_t m_channels;
    int32_t m_frames_left;
    std::vector<float> m_samples;      // interleaved, and never beyond its first capacity
};
