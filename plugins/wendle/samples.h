// Turns stored samples into floats, at any speed and in both directions. Safe on the audio thread.
#pragma once

#include <kiv/cue.h>

#include <cmath>

// Output i is read at `fraction + i * increment` frames from `frame`. A whole increment reads single frames and ignores the
// fraction; any other also reads the frame behind each of them. The caller knows that all of these are in memory.
struct SampleRun {
    const uint8_t* frame;
    double fraction;
    double increment;
    int32_t count;

    bool interpolates() const { return increment != double(int64_t(increment)); }
    double place(int32_t i) const { return fraction + i * increment; }
};

// Fills the first `wanted` of the frames' `channels` into the outputs, from index `offset` on.
using SampleConverter = void (*)(const SampleRun& run, int32_t channels, int32_t wanted, float* const* outputs, int32_t offset);

SampleConverter converter_for(const t_sampleformat& format);      // gives zeros for a coding that it does not know

inline int32_t frame_size(const t_sampleformat& format) { return format.sample_size * format.channels; }

// std::floor as an integer, without its call into the C library.
template<class Integer> Integer whole_part(double number)
{
    auto whole = Integer(number);
    return whole - (number < double(whole));
}
