#include "core/base/number.h"

#include <locale.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <limits>
#include <string>

namespace {

// The digits of a number, which may begin with a point. from_chars alone takes "inf", but neither blanks nor "+".
struct Unsigned {
    explicit Unsigned(std::string_view text)
    {
        text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
        if (text.starts_with('-') || text.starts_with('+')) {
            is_negative = text[0] == '-';
            text.remove_prefix(1);
        }
        digits = text;
    }

    bool begins_with_digit(size_t at = 0) const { return at < digits.size() && is_digit(digits[at]); }
    bool begins_with_fraction() const { return digits.starts_with('.') && begins_with_digit(1); }

    std::string_view digits;
    bool is_negative = false;
};

template<class T> std::from_chars_result read(std::string_view text, T& value)
{
    return std::from_chars(text.data(), text.data() + text.size(), value);
}

// Infinity or 0 for a number out of range: from_chars reports the too large and the too small alike.
float out_of_range(const std::string& digits)
{
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return strtof_l(digits.c_str(), nullptr, plain);
}

}

std::optional<int32_t> leading_int(std::string_view text)
{
    Unsigned number(text);
    if (!number.begins_with_digit())
        return std::nullopt;
    int64_t value = 0;
    if (read(number.digits, value).ec != std::errc())
        value = std::numeric_limits<uint32_t>::max();
    if (number.is_negative)
        value = -value;
    return static_cast<int32_t>(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

std::optional<float> leading_float(std::string_view text)
{
    Unsigned number(text);
    if (!number.begins_with_digit() && !number.begins_with_fraction())
        return std::nullopt;
    float value = 0;
    if (auto [end, error] = read(number.digits, value); error != std::errc())
        value = out_of_range({ number.digits.data(), end });
    return number.is_negative ? -value : value;
}
