// Between the engine's doubles and the sample types of devices. An output converter leaves zeros in the engine's vector. It
// scales by one less than a power of two and truncates; integers saturate, and NaN is silence.
#pragma once

#include <cstdint>

namespace devices {

// The codes of the types whose most significant byte comes first.
enum SampleType : int32_t { INT16, INT24, INT32, FLOAT32, FLOAT64, INT16_IN_32 = 8, INT18_IN_32, INT20_IN_32, INT24_IN_32 };

constexpr int32_t little_endian(SampleType type) { return type + 16; }      // the code of the other order

using Converter = void (*)(double* vector, void* buffer, int32_t frames);

struct SampleFormat {
    int32_t type;
    int32_t width;      // bytes
    Converter input, output;
};

const SampleFormat* find_sample_format(int32_t type);      // null for a type without converters

void limit_samples(double* vector, int32_t frames);      // to the range from -1 to 1

}
