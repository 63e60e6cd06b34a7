// Texts made from a format and cut to a size, always after a whole character.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdio>

// How much of a text that was cut at `length` can stay, so that it ends with a whole character.
inline size_t whole_characters(const char* text, size_t length)
{
    size_t start = length;
    while (start > 0 && length - start < 4) {
        auto byte = static_cast<unsigned char>(text[--start]);
        if ((byte & 0xc0) == 0x80)
            continue;
        size_t size = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 1;
        return start + size > length ? start : length;
    }
    return length;
}

template<size_t Size> struct FormattedText {
    FormattedText(const char* format, va_list values)
    {
        int length = std::vsnprintf(text, Size, format, values);
        if (length < 0)
            text[0] = 0;
        else if (size_t(length) >= Size)
            text[whole_characters(text, Size - 1)] = 0;
    }
    char text[Size];
};

// The text of a function that takes a format and its values.
#define FORMATTED(name, size, format)                                                                                            \
    va_list values;                                                                                                              \
    va_start(values, format);                                                                                                    \
    FormattedText<size> name(format, values);                                                                                    \
    va_end(values)
