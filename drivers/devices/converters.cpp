// The loops are kept plain enough for the compiler to vectorise them.
#include "converters.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstring>
#include <type_traits>

namespace devices {
namespace {

using enum std::endian;

uint16_t swapped(uint16_t word) { return __builtin_bswap16(word); }
uint32_t swapped(uint32_t word) { return __builtin_bswap32(word); }
uint64_t swapped(uint64_t word) { return __builtin_bswap64(word); }

template<int width> using Word = std::conditional_t<width == 2, uint16_t, std::conditional_t<width == 8, uint64_t, uint32_t>>;

// A sample of three bytes is loaded into the top of its word, and stored from the bottom.
template<int width, std::endian order> Word<width> load(const uint8_t* bytes)
{
    if constexpr (width == 3) {
        return uint32_t(bytes[order == big ? 0 : 2]) << 24 | uint32_t(bytes[1]) << 16
            | uint32_t(bytes[order == big ? 2 : 0]) << 8;
    } else {
        Word<width> word;
        std::memcpy(&word, bytes, width);
        return order == native ? word : swapped(word);
    }
}

template<int width, std::endian order> void store(uint8_t* bytes, Word<width> word)
{
    if constexpr (width == 3) {
        store<2, order>(bytes + (order == big), uint16_t(word));
        bytes[order == big ? 0 : 2] = uint8_t(word >> 16);
    } else {
        word = order == native ? word : swapped(word);
        std::memcpy(bytes, &word, width);
    }
}

double number_or_zero(double sample) { return sample == sample ? sample : 0; }

double saturated(double sample, double least, double most)
{
    sample = number_or_zero(sample);
    sample = sample > least ? sample : least;
    return sample < most ? sample : most;
}

template<int bytes, int bits> struct Integer {
    static constexpr int width = bytes;
    static constexpr double range = double(1ull << (bits - 1));

    static double decode(Word<width> word) { return std::make_signed_t<Word<width>>(word) * (width == 3 ? 0x1p-31 : 1 / range); }
    static Word<width> encode(double sample) { return Word<width>(int32_t(saturated(sample * (range - 1), -range, range - 1))); }
};

template<class Float> struct Floating {
    static constexpr int width = sizeof(Float);

    static double decode(Word<width> word) { return std::bit_cast<Float>(word); }
    static Word<width> encode(double sample) { return std::bit_cast<Word<width>>(Float(number_or_zero(sample))); }
};

template<class Coding, std::endian order> void convert_input(double* vector, void* buffer, int32_t frames)
{
    auto* bytes = static_cast<const uint8_t*>(buffer);
    for (ptrdiff_t i = 0; i < frames; ++i)
        vector[i] = Coding::decode(load<Coding::width, order>(bytes + i * Coding::width));
}

// The arithmetic has a loop of its own, so that it is vectorised also where the shuffling of bytes is not.
template<class Coding, std::endian order>
[[gnu::always_inline]] inline void encode_samples(double* vector, void* buffer, int32_t frames)
{
    constexpr ptrdiff_t block = 128;
    Word<Coding::width> words[block];
    auto* bytes = static_cast<uint8_t*>(buffer);
    for (ptrdiff_t done = 0; done < frames; done += block) {
        ptrdiff_t count = std::min(block, frames - done);
        for (ptrdiff_t i = 0; i < count; ++i) {
            words[i] = Coding::encode(vector[done + i]);
            vector[done + i] = 0;
        }
        for (ptrdiff_t i = 0; i < count; ++i)
            store<Coding::width, order>(bytes + (done + i) * Coding::width, words[i]);
    }
}

#ifdef __x86_64__
template<class Coding, std::endian order>
[[gnu::target("avx2")]] void encode_with_avx2(double* vector, void* buffer, int32_t frames)
{
    encode_samples<Coding, order>(vector, buffer, frames);
}
#endif

template<class Coding, std::endian order> void convert_output(double* vector, void* buffer, int32_t frames)
{
#ifdef __x86_64__
    if (__builtin_cpu_supports("avx2"))
        return encode_with_avx2<Coding, order>(vector, buffer, frames);
#endif
    encode_samples<Coding, order>(vector, buffer, frames);
}

template<class Coding, std::endian order> constexpr SampleFormat format(SampleType type)
{
    return { order == little ? little_endian(type) : type, Coding::width, convert_input<Coding, order>,
        convert_output<Coding, order> };
}

template<std::endian order> constexpr std::array formats = {
    format<Integer<2, 16>, order>(INT16),
    format<Integer<3, 24>, order>(INT24),
    format<Integer<4, 32>, order>(INT32),
    format<Floating<float>, order>(FLOAT32),
    format<Floating<double>, order>(FLOAT64),
    format<Integer<4, 16>, order>(INT16_IN_32),
    format<Integer<4, 18>, order>(INT18_IN_32),
    format<Integer<4, 20>, order>(INT20_IN_32),
    format<Integer<4, 24>, order>(INT24_IN_32),
};

}

const SampleFormat* find_sample_format(int32_t type)
{
    auto& table = type < little_endian(INT16) ? formats<big> : formats<little>;
    auto found = std::ranges::find(table, type, &SampleFormat::type);
    return found == table.end() ? nullptr : &*found;
}

void limit_samples(double* vector, int32_t frames)
{
    for (ptrdiff_t i = 0; i < frames; ++i)
        vector[i] = saturated(vector[i], -1, 1);
}

}
