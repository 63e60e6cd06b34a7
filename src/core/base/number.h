// Numbers where C++ leaves a result undefined or asks the locale: every double becomes some int32_t, every division has a
// result, and text reads the same everywhere.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

// Truncates toward zero. A value that no int32_t can hold, NaN too, gives the lowest int32_t.
constexpr int32_t to_int(double value)
{
    return value > -2147483649.0 && value < 2147483648.0 ? static_cast<int32_t>(value) : INT32_MIN;
}

// A divisor of 0 counts as 1; the lowest number divided by -1 is itself.
constexpr int32_t quotient_of(int32_t a, int32_t b)
{
    if (b == 0)
        return a;
    return b == -1 ? static_cast<int32_t>(0u - static_cast<uint32_t>(a)) : a / b;
}

constexpr int32_t remainder_of(int32_t a, int32_t b) { return b == 0 || b == -1 ? 0 : a % b; }

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }

// The decimal number that a text begins with, after white space and a sign. An integer beyond the range becomes the last
// one in it, a float too large infinity.
std::optional<int32_t> leading_int(std::string_view text);
std::optional<float> leading_float(std::string_view text);
