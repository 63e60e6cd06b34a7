// Numbers as people type them. Every field and box that takes a number reads it here, and keeps the one that it has when the text
// is none. The decimals follow a point or a comma.
#pragma once

#include <kiv/atom.h>
#include <kiv/attribute.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kiv {

// The number that a whole word is: an integer, as 64.0 is one, unless it has decimals or is too large.
inline std::optional<t_atom> typed_number(std::string word)
{
    std::ranges::replace(word, ',', '.');
    const char *start = word.data() + (word.size() > 1 && word[0] == '+' && word[1] != '-'), *end = word.data() + word.size();
    auto is_read = [&](std::from_chars_result result) { return result.ec == std::errc() && result.ptr == end; };
    uint32_t digits = 0;
    double real = 0;
    if (word.starts_with("0x") && is_read(std::from_chars(start + 2, end, digits, 16)))
        return t_atom { ATOM_LONG, { .l = int32_t(digits) } };
    if (!is_read(std::from_chars(start, end, real)) || !std::isfinite(float(real)))
        return std::nullopt;
    if (real == std::trunc(real) && std::abs(real) < 2147483648.0)
        return t_atom { ATOM_LONG, { .l = int32_t(real) } };
    return t_atom { ATOM_FLOAT, { .f = float(real) } };
}

// The numbers of a text with blanks between them. None when there is anything else in it.
inline std::vector<t_atom> typed_numbers(std::string_view text)
{
    constexpr std::string_view blanks = " \t\r\n";
    std::vector<t_atom> numbers;
    for (size_t start = 0, end; (start = text.find_first_not_of(blanks, start)) != text.npos; start = end) {
        end = std::min(text.find_first_of(blanks, start), text.size());
        auto number = typed_number(std::string(text.substr(start, end - start)));
        if (!number)
            return {};
        numbers.push_back(*number);
    }
    return numbers;
}

// Whether a word could be no value of the attribute. Where its type doesn't tell, its own attribute "numeric" does.
inline bool takes_only_numbers(void* attribute)
{
    static auto* numeric = gensym("numeric");
    if (!attribute || object_attr_get(attribute, numeric))
        return attribute && object_attr_getlong(attribute, numeric) != 0;
    auto* type = reinterpret_cast<t_symbol*>(object_method(attribute, sym::gettype));
    return type == sym::char_ || type == sym::long_ || type == sym::float32 || type == sym::float64;
}

}
