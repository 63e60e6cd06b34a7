#include "files/paths/url.h"

#include <charconv>
#include <cstdint>

std::string percent_decoded(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        uint8_t byte = 0;
        const char* digits = text.data() + i + 1;
        if (text[i] == '%' && i + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            result += char(byte);
            i += 2;
        } else {
            result += text[i];
        }
    }
    return result;
}

std::string percent_encoded(std::string_view text)
{
    constexpr std::string_view plain = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._~/";
    std::string result;
    for (unsigned char c : text) {
        if (plain.find(char(c)) != plain.npos)
            result += char(c);
        else
            result.append({ '%', "0123456789ABCDEF"[c >> 4], "0123456789ABCDEF"[c & 15] });
    }
    return result;
}
