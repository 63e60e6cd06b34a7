#include "files/formats/compressed_text.h"

#include <zlib.h>

#include <algorithm>
#include <charconv>
#include <cstring>

namespace {

constexpr std::string_view begin_marker = "-----BEGIN KIV TEXT-----", end_marker = "-----END KIV TEXT-----";
constexpr std::string_view alphabet = ".ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+";
constexpr size_t line_length = 60, most_before_marker = 1024;
constexpr size_t most_bytes = size_t(1) << 30;      // the largest text that is unpacked

std::string packed(std::string_view bytes)
{
    uLongf size = compressBound(bytes.size());
    std::string result(size, 0);
    auto* given = reinterpret_cast<const Bytef*>(bytes.data());
    compress(reinterpret_cast<Bytef*>(result.data()), &size, given, bytes.size());
    result.resize(size);
    return result;
}

std::optional<std::string> unpacked(std::string_view bytes)
{
    z_stream stream {};
    if (inflateInit(&stream) != Z_OK)
        return {};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream.avail_in = uInt(bytes.size());
    std::string result;
    int state = Z_OK;
    while (state == Z_OK && result.size() < most_bytes) {
        char buffer[65536];
        stream.next_out = reinterpret_cast<Bytef*>(buffer);
        stream.avail_out = sizeof buffer;
        state = inflate(&stream, Z_NO_FLUSH);
        result.append(buffer, sizeof buffer - stream.avail_out);
    }
    inflateEnd(&stream);
    return state == Z_STREAM_END ? std::optional(std::move(result)) : std::nullopt;
}

// Encodes bytes as characters of six bits each, the lowest first, behind the number of bytes.
std::string in_characters(std::string_view bytes)
{
    std::string text = std::to_string(bytes.size()) + '.';
    uint32_t bits = 0;
    int count = 0;
    for (unsigned char c : bytes) {
        bits |= uint32_t(c) << count;
        for (count += 8; count >= 6; count -= 6, bits >>= 6)
            text += alphabet[bits & 63];
    }
    if (count > 0)
        text += alphabet[bits];
    return text;
}

std::optional<std::string> from_characters(std::string_view text)
{
    size_t size = 0, dot = text.find('.');
    auto [end, error] = std::from_chars(text.data(), text.data() + std::min(dot, text.size()), size);
    if (dot == text.npos || error != std::errc() || end != text.data() + dot || size > text.size())
        return {};
    std::string bytes;
    uint32_t bits = 0;
    int count = 0;
    for (char c : text.substr(dot + 1)) {
        bits |= uint32_t(alphabet.find(c)) << count;
        if ((count += 6) < 8)
            continue;
        bytes += char(bits);
        bits >>= 8;
        count -= 8;
    }
    if (bytes.size() < size)
        return {};
    bytes.resize(size);
    return bytes;
}

int32_t put(std::string_view bytes, t_handle h)
{
    if (sysmem_resizehandle(h, bytes.size() + 1) != 0)
        return -1;
    std::memcpy(h->data, bytes.data(), bytes.size());
    h->data[bytes.size()] = 0;
    return 0;
}

}

std::string compressed_text(std::string_view bytes)
{
    std::string text = "<pre><code>\r\n";
    text.append(begin_marker).append("\r\n");
    auto characters = in_characters(packed(bytes));
    for (size_t at = 0; at < characters.size(); at += line_length)
        text.append(characters, at, line_length).append("\r\n");
    return text.append(end_marker).append("\r\n</code></pre>\r\n");
}

std::optional<std::string> decompressed(std::string_view text)
{
    size_t begin = text.find(begin_marker);
    if (begin == text.npos)
        return {};
    text.remove_prefix(begin + begin_marker.size());
    std::string characters(text.substr(0, text.find(end_marker)));
    std::erase_if(characters, [](char c) { return alphabet.find(c) == alphabet.npos; });
    auto bytes = from_characters(characters);
    return bytes ? unpacked(*bytes) : std::nullopt;
}

int32_t compression_compressjson(const char* bytes, int32_t length, t_handle text) noexcept
{
    return put(compressed_text({ bytes, size_t(std::max(length, 0)) }), text);
}

int32_t compression_decompressjson(const char* text, int32_t length, t_handle bytes) noexcept
{
    auto result = decompressed({ text, size_t(std::max(length, 0)) });
    return result ? put(*result, bytes) : -1;
}

int32_t compression_iscompressedjson(const char* text, int32_t length) noexcept
{
    std::string_view beginning(text, std::min(size_t(std::max(length, 0)), most_before_marker));
    return beginning.find(begin_marker) != beginning.npos;
}
