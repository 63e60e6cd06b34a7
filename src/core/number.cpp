#include "core/number.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace {

// Where the digits stand, which may also begin with a point: from_chars alone takes "inf", but neither blanks nor "+".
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

    bool begins_with_digit(size_t at = 0) const { return at < digits.size() && digits[at] >= '0' && digits[at] <= '9'; }
    bool begins_with_fraction() const { return digits.starts_with('.') && begins_with_digit(1); }

    std::string_view digits;
    bool is_negative = false;
};

template<class T> std::errc read(std::string_view text, T& value)
{
    return std::from_chars(text.data(), text.data() + text.size(), value).ec;
}

}

std::optional<int32_t> leading_int(std::string_view text)
{
    Unsigned number(text);
    if (!number.begins_with_digit())
        return std::nullopt;
    int64_t value = 0;
    if (read(number.digits, value) != std::errc())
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
    if (read(number.digits, value) != std::errc()) {
        double wider = 0;      // tells the too small from the too large
        if (read(number.digits, wider) != std::errc() && number.digits.find("e-") == std::string_view::npos)
            wider = std::numeric_limits<double>::infinity();
        value = static_cast<float>(wider);
    }
    return number.is_negative ? -value : value;
}
