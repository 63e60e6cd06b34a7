// Whole sounds in memory, and their files.
#pragma once

#include <kiv/path.h>
#include <kiv/symbol.h>

#include <memory>
#include <optional>
#include <vector>

struct Sound {
    std::vector<float> samples;      // frame by frame
    int32_t channels = 1;
    double rate = 44100;
    uint32_t file_type = kiv::file_type("WAVE");
    t_symbol* file_name = sym::empty;      // of the file that it was read from

    int32_t frames() const { return int32_t(samples.size() / size_t(channels)); }
    size_t bytes() const { return samples.size() * sizeof(float); }

    // False for more than a sound can hold, or than there is memory for.
    bool reserve(int64_t frames);
    bool resize(int64_t frames);      // fills it with zeros
};

// All who use a sound have a part in it; it is replaced as a whole, and never changed.
using SharedSound = std::shared_ptr<const Sound>;

std::optional<Sound> read_sound(const char* name, t_pathid path);

// The name's ending says the type; without an ending it is WAVE. False when there is no such type, or writing has failed.
bool write_sound(const Sound& sound, const char* name, t_pathid path);
