// tovrin's sample formats, byte for byte.
#include "devices/converters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

using namespace devices;
using Bytes = std::vector<uint8_t>;

namespace {

// The bytes are those of the big-endian type; the little-endian one has them in reverse.
struct Row {
    SampleType type;
    double sample;
    Bytes bytes;
};

constexpr int32_t frames = 301;      // more than one block, and no multiple of a processor's vector

template<class Check> void for_both_orders(std::initializer_list<Row> rows, Check check)
{
    for (auto row : rows)
        for (int32_t type : { int32_t(row.type), little_endian(row.type) }) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << row.sample);
            auto* format = find_sample_format(type);
            ASSERT_TRUE(format);
            ASSERT_EQ(format->width, std::ssize(row.bytes));
            Bytes buffer;
            for (int32_t i = 0; i < frames; ++i)
                buffer.insert(buffer.end(), row.bytes.begin(), row.bytes.end());
            check(*format, row.sample, buffer);
            std::ranges::reverse(row.bytes);
        }
}

TEST(TovrinConverters, OutputsTruncateSaturateAndLeaveSilence)
{
    for_both_orders({ { INT16, 0.5, { 0x3F, 0xFF } }, { INT16, -0.5, { 0xC0, 0x01 } }, { INT16, -1, { 0x80, 0x01 } },
                        { INT16, 1.5, { 0x7F, 0xFF } }, { INT16, -1e30, { 0x80, 0 } }, { INT16, NAN, { 0, 0 } },
                        { INT24, 1, { 0x7F, 0xFF, 0xFF } }, { INT24, 0x123456.8p0 / 8388607, { 0x12, 0x34, 0x56 } },
                        { INT24, -2, { 0x80, 0, 0 } }, { INT32, 0.25, { 0x1F, 0xFF, 0xFF, 0xFF } },
                        { INT32, INFINITY, { 0x7F, 0xFF, 0xFF, 0xFF } }, { INT32, NAN, { 0, 0, 0, 0 } },
                        { INT16_IN_32, -1, { 0xFF, 0xFF, 0x80, 0x01 } }, { INT18_IN_32, 1, { 0, 1, 0xFF, 0xFF } },
                        { INT20_IN_32, 3, { 0, 7, 0xFF, 0xFF } }, { INT24_IN_32, 1, { 0, 0x7F, 0xFF, 0xFF } },
                        { FLOAT32, 1, { 0x3F, 0x80, 0, 0 } }, { FLOAT32, NAN, { 0, 0, 0, 0 } },
                        { FLOAT64, -3, { 0xC0, 8, 0, 0, 0, 0, 0, 0 } } },
        [](const SampleFormat& format, double sample, Bytes expected) {
            std::vector<double> vector(frames + 1, sample), silence(frames);
            Bytes buffer(expected.size() + 1, 0x55);
            format.output(vector.data(), buffer.data(), frames);
            expected.push_back(0x55);
            EXPECT_EQ(buffer, expected);
            EXPECT_NE(vector.back(), 0);
            vector.pop_back();
            EXPECT_EQ(vector, silence);
        });
}

TEST(TovrinConverters, InputsScaleByPowersOfTwo)
{
    for_both_orders({ { INT16, -1, { 0x80, 0 } }, { INT24, 8388607 * 0x1p-23, { 0x7F, 0xFF, 0xFF } },
                        { INT24, -0x7FFDFDp-23, { 0x80, 2, 3 } }, { INT32, -1, { 0x80, 0, 0, 0 } },
                        { INT16_IN_32, -0.5, { 0xFF, 0xFF, 0xC0, 0 } }, { INT18_IN_32, 0.5, { 0, 1, 0, 0 } },
                        { INT20_IN_32, 0.125, { 0, 1, 0, 0 } }, { INT24_IN_32, 0.5, { 0, 0x40, 0, 0 } },
                        { FLOAT32, -2, { 0xC0, 0, 0, 0 } }, { FLOAT64, 1, { 0x3F, 0xF0, 0, 0, 0, 0, 0, 0 } } },
        [](const SampleFormat& format, double sample, Bytes buffer) {
            std::vector<double> vector(frames + 1), expected(frames, sample);
            expected.push_back(0);
            format.input(vector.data(), buffer.data(), frames);
            EXPECT_EQ(vector, expected);
        });
}

}
