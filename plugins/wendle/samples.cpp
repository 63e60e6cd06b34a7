#include "samples.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace {

using kiv::file_type;

// Slightly more than 2^-31, so that full scale comes out just above 1. Recordings that were made with it rely on it.
constexpr double long_sample_scale = 4.656683928435187e-10;

template<class Word, bool is_big_endian> Word load(const uint8_t* bytes)
{
    Word word;
    std::memcpy(&word, bytes, sizeof word);
    if constexpr (!is_big_endian)
        return word;
    else if constexpr (sizeof word == 2)
        return __builtin_bswap16(word);
    else if constexpr (sizeof word == 4)
        return __builtin_bswap32(word);
    else
        return __builtin_bswap64(word);
}

// The two codings of ITU-T G.711, as 16-bit values.
constexpr int32_t expand_mu_law(uint8_t byte)
{
    int32_t code = byte ^ 0xFF;
    int32_t value = ((((code & 15) << 3) + 132) << ((code >> 4) & 7)) - 132;
    return code & 0x80 ? -value : value;
}

constexpr int32_t expand_a_law(uint8_t byte)
{
    int32_t code = byte ^ 0x55;
    int32_t segment = (code >> 4) & 7, step = ((code & 15) << 4) + 8;
    int32_t value = segment == 0 ? step : (step + 256) << (segment - 1);
    return code & 0x80 ? value : -value;
}

// ---- codings: the size of a sample, and its value ----------------------------------------------------------------------

struct Signed8 {
    static constexpr ptrdiff_t size = 1;
    static float read(const uint8_t* p) { return float(int8_t(*p)) / 128; }
};
struct Unsigned8 {
    static constexpr ptrdiff_t size = 1;
    static float read(const uint8_t* p) { return float(*p) / 128 - 1; }
};
template<int32_t (*expand)(uint8_t)> struct Companded {
    static constexpr ptrdiff_t size = 1;
    static constexpr auto values = [] {
        std::array<float, 256> table {};
        for (size_t i = 0; i < table.size(); ++i)
            table[i] = float(expand(uint8_t(i))) / 32768;
        return table;
    }();
    static float read(const uint8_t* p) { return values[*p]; }
};
template<bool is_big_endian> struct Signed16 {
    static constexpr ptrdiff_t size = 2;
    static float read(const uint8_t* p) { return float(int16_t(load<uint16_t, is_big_endian>(p))) / 32768; }
};
template<bool is_big_endian> struct Signed24 {
    static constexpr ptrdiff_t size = 3;
    static float read(const uint8_t* p)
    {
        uint32_t high = p[is_big_endian ? 0 : 2], middle = p[1], low = p[is_big_endian ? 2 : 0];
        return float(int32_t(high << 24 | middle << 16 | low << 8) * long_sample_scale);
    }
};
template<bool is_big_endian> struct Signed32 {
    static constexpr ptrdiff_t size = 4;
    static float read(const uint8_t* p) { return float(int32_t(load<uint32_t, is_big_endian>(p)) * long_sample_scale); }
};
template<bool is_big_endian> struct Float32 {
    static constexpr ptrdiff_t size = 4;
    static float read(const uint8_t* p) { return std::bit_cast<float>(load<uint32_t, is_big_endian>(p)); }
};
template<bool is_big_endian> struct Float64 {
    static constexpr ptrdiff_t size = 8;
    static float read(const uint8_t* p) { return float(std::bit_cast<double>(load<uint64_t, is_big_endian>(p))); }
};

// ---- loops -------------------------------------------------------------------------------------------------------------

// Mono and stereo at speed 1 have loops of their own, which the compiler turns into vector instructions.
template<class Coding> void copy_mono(const uint8_t* __restrict in, float* __restrict out, ptrdiff_t count)
{
    for (ptrdiff_t i = 0; i < count; ++i)
        out[i] = Coding::read(in + i * Coding::size);
}

template<class Coding>
void copy_stereo(const uint8_t* __restrict in, float* __restrict left, float* __restrict right, ptrdiff_t count)
{
    for (ptrdiff_t i = 0; i < count; ++i) {
        left[i] = Coding::read(in + 2 * i * Coding::size);
        right[i] = Coding::read(in + (2 * i + 1) * Coding::size);
    }
}

template<class Coding> void pick(const SampleRun& run, int32_t channels, int32_t wanted, float* const* outputs, int32_t offset)
{
    auto step = ptrdiff_t(run.increment) * channels * Coding::size;
    for (int32_t channel = 0; channel < wanted; ++channel) {
        auto* in = run.frame + channel * Coding::size;
        float* out = outputs[channel] + offset;
        for (ptrdiff_t i = 0; i < run.count; ++i)
            out[i] = Coding::read(in + i * step);
    }
}

// Where a block of outputs lies between the frames: worked out once for all channels.
struct Places {
    static constexpr int32_t most = 64;

    Places(const SampleRun& run, int32_t first)
        : count(std::min(most, run.count - first))
    {
        for (int32_t i = 0; i < count; ++i) {
            double place = run.place(first + i);
            auto frame = int32_t(place);
            auto rest = float(place - frame);
            int32_t is_before = rest < 0;
            frames[i] = frame - is_before;
            weights[i] = rest + float(is_before);
        }
    }

    int32_t count;
    int32_t frames[most];
    float weights[most];      // of the frame behind
};

// Only the wide codings hold infinities, which a weight of 0 would turn into NaN.
template<class Coding> float blend(const uint8_t* first, const uint8_t* second, float weight)
{
    float a = Coding::read(first), b = Coding::read(second);
    return Coding::size >= 4 && weight == 0 ? a : (1 - weight) * a + weight * b;
}

template<class Coding> void interpolate_channel(const Places& places, const uint8_t* in, ptrdiff_t stride, float* __restrict out)
{
    for (int32_t i = 0; i < places.count; ++i)
        out[i] = blend<Coding>(in + places.frames[i] * stride, in + (places.frames[i] + 1) * stride, places.weights[i]);
}

// The pairs of frames are first laid side by side, so that the arithmetic can use vector instructions.
template<class Coding>
void interpolate_stereo(const Places& places, const uint8_t* in, float* __restrict left, float* __restrict right)
{
    constexpr ptrdiff_t size = Coding::size, stride = 2 * size;
    uint8_t pairs[Places::most * 2 * stride];
    for (ptrdiff_t i = 0; i < places.count; ++i)
        std::memcpy(pairs + i * 2 * stride, in + places.frames[i] * stride, 2 * stride);
    for (ptrdiff_t i = 0; i < places.count; ++i) {
        auto* pair = pairs + i * 2 * stride;
        left[i] = blend<Coding>(pair, pair + stride, places.weights[i]);
        right[i] = blend<Coding>(pair + size, pair + stride + size, places.weights[i]);
    }
}

template<class Coding>
void interpolate(const SampleRun& run, int32_t channels, int32_t wanted, float* const* outputs, int32_t offset)
{
    for (int32_t done = 0; done < run.count; done += Places::most) {
        Places places(run, done);
        if (channels == 2 && wanted == 2) {
            interpolate_stereo<Coding>(places, run.frame, outputs[0] + offset + done, outputs[1] + offset + done);
            continue;
        }
        for (int32_t channel = 0; channel < wanted; ++channel)
            interpolate_channel<Coding>(
                places, run.frame + channel * Coding::size, channels * Coding::size, outputs[channel] + offset + done);
    }
}

template<class Coding> void convert(const SampleRun& run, int32_t channels, int32_t wanted, float* const* outputs, int32_t offset)
{
    if (run.increment == 1 && channels == 1)
        copy_mono<Coding>(run.frame, outputs[0] + offset, run.count);
    else if (run.increment == 1 && channels == 2 && wanted == 2)
        copy_stereo<Coding>(run.frame, outputs[0] + offset, outputs[1] + offset, run.count);
    else if (run.interpolates())
        interpolate<Coding>(run, channels, wanted, outputs, offset);
    else
        pick<Coding>(run, channels, wanted, outputs, offset);
}

void write_zeros(const SampleRun& run, int32_t, int32_t wanted, float* const* outputs, int32_t offset)
{
    for (int32_t channel = 0; channel < wanted; ++channel)
        std::fill_n(outputs[channel] + offset, run.count, 0.0f);
}

constexpr struct {
    uint32_t compression;
    int32_t sample_size;
    SampleConverter little_endian, big_endian;
} converters[] = {
    { file_type("NONE"), 1, convert<Signed8>, convert<Signed8> },
    { file_type("UNSN"), 1, convert<Unsigned8>, convert<Unsigned8> },
    { file_type("NONE"), 2, convert<Signed16<false>>, convert<Signed16<true>> },
    { file_type("NONE"), 3, convert<Signed24<false>>, convert<Signed24<true>> },
    { file_type("NONE"), 4, convert<Signed32<false>>, convert<Signed32<true>> },
    { file_type("FL32"), 4, convert<Float32<false>>, convert<Float32<true>> },
    { file_type("FL64"), 8, convert<Float64<false>>, convert<Float64<true>> },
    { file_type("ULAW"), 1, convert<Companded<expand_mu_law>>, convert<Companded<expand_mu_law>> },
    { file_type("ALAW"), 1, convert<Companded<expand_a_law>>, convert<Companded<expand_a_law>> },
};

}

SampleConverter converter_for(const t_sampleformat& format)
{
    for (auto& row : converters)
        if (row.compression == format.compression && row.sample_size == format.sample_size)
            return format.is_big_endian ? row.big_endian : row.little_endian;
    return write_zeros;
}
