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

// The number that a whole word is: an integer, as 64.0 is one, unless it has decimals or is too large. Behind it may stand the unit in
// which it is counted, or a thousand of these, in small or capital letters.
inline std::optional<t_atom> typed_number(std::string word, std::string_view unit = {})
{
    size_t length = word.find_last_of("0123456789.,") + 1;
    auto written = word.substr(std::min(word.find_first_not_of(" \t", length), word.size()));
    auto is = [&](std::string_view name) {
        return std::ranges::equal(written, name, [](char a, char b) { return (a | 0x20) == (b | 0x20); });
    };
    if (is(unit))
        word.resize(length);
    else if ((unit == "Hz" && is("kHz")) || (unit == "ms" && is("s")))
        word.replace(length, word.npos, "e3");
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

// The numbers of a text with blanks between them, each with its unit or without. None when there is anything else in it.
inline std::vector<t_atom> typed_numbers(std::string_view text, std::string_view unit = {})
{
    constexpr std::string_view blanks = " \t\r\n", beginnings = "0123456789+-.,";
    std::vector<t_atom> numbers;
    for (size_t start = text.find_first_not_of(blanks), next = start; start != text.npos; start = next) {
        size_t end = 0;
        do {
            end = std::min(text.find_first_of(blanks, next), text.size());
            next = text.find_first_not_of(blanks, end);
        } while (next != text.npos && beginnings.find(text[next]) == text.npos);
        auto number = typed_number(std::string(text.substr(start, end - start)), unit);
        if (!number)
            return {};
        numbers.push_back(*number);
    }
    return numbers;
}

// The unit in which an attribute is counted: its own attribute "unit", or what its label has in brackets at the end. Fonts have points.
inline std::string unit_of(void* attribute)
{
    if (!attribute)
        return {};
    std::string name = reinterpret_cast<t_symbol*>(object_method(attribute, sym::getname))->name;
    auto* unit = object_attr_getsym(attribute, sym::unit);
    auto* label = object_attr_getsym(attribute, sym::label);
    if (name.ends_with("fontsize") || (unit && *unit->name))
        return name.ends_with("fontsize") ? "pt" : unit->name;
    name = label ? label->name : "";
    size_t start = name.rfind('(') + 1;
    return start && name.ends_with(')') ? name.substr(start, name.size() - 1 - start) : "";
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
