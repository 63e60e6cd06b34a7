#include "core/text/charset.h"

#include <iconv.h>
#include <utf8proc.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <new>
#include <optional>
#include <string>
#include <string_view>

#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include "core/atoms/known_symbols.h"
#include "core/text/characters.h"

namespace {

constexpr char32_t replacement = 0xfffd;

struct CharacterSet {
    enum Form { UTF8, UTF16_BIG_ENDIAN, UTF16_LITTLE_ENDIAN, SHIFT_JIS, BYTES };

    t_symbol* name;
    Form form;
    std::u16string_view upper = {};      // of the bytes from 0x80 on; behind its end a byte is its own character
};

constexpr std::u16string_view macroman = u"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø"
                                         u"¿¡¬√ƒ≈∆«»…\u00a0ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uf8ffÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ";
constexpr std::u16string_view ms_ansi = u"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ";
static_assert(macroman.size() == 128 && ms_ansi.size() == 32);

const CharacterSet* find_set(t_symbol* name)
{
    static const std::u16string nothing(128, replacement);
    static const CharacterSet sets[] = {
        { sym::utf_8, CharacterSet::UTF8 },
        { sym::utf_16, CharacterSet::UTF16_BIG_ENDIAN },
        { sym::utf_16be, CharacterSet::UTF16_BIG_ENDIAN },
        { sym::utf_16le, CharacterSet::UTF16_LITTLE_ENDIAN },
        { sym::iso_8859_1, CharacterSet::BYTES },
        { sym::us_ascii, CharacterSet::BYTES, nothing },
        { sym::macroman, CharacterSet::BYTES, macroman },
        { sym::ms_ansi, CharacterSet::BYTES, ms_ansi },
        { sym::shift_jis, CharacterSet::SHIFT_JIS },
    };
    auto set = std::find_if(std::begin(sets), std::end(sets), [=](auto& s) { return s.name == name; });
    return set == std::end(sets) ? nullptr : set;
}

// Brings the whole text through; what has no counterpart becomes the substitute.
std::optional<std::string> through_iconv(
    const char* to, const char* from, std::string_view text, size_t unit, std::string_view substitute)
{
    iconv_t converter = iconv_open(to, from);
    if (converter == iconv_t(-1))
        return {};
    std::string result;
    char* next = const_cast<char*>(text.data());
    for (size_t left = text.size(); left > 0;) {
        char buffer[1024];
        char* end = buffer;
        size_t unused = sizeof buffer;
        bool is_stuck = iconv(converter, &next, &left, &end, &unused) == size_t(-1) && errno != E2BIG;
        result.append(buffer, end);
        if (is_stuck) {
            result += substitute;
            size_t skipped = std::min(unit, left);
            next += skipped;
            left -= skipped;
        }
    }
    iconv_close(converter);
    return result;
}

std::string_view bytes_of(std::u16string_view text)
{
    return { reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t) };
}

std::u16string units_of(std::string_view bytes)
{
    std::u16string text(bytes.size() / sizeof(char16_t), 0);
    memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    return text;
}

std::u16string swapped(std::u16string text)
{
    for (auto& unit : text)
        unit = __builtin_bswap16(unit);
    return text;
}

std::u16string decode_utf8(std::string_view text)
{
    std::u16string result;
    result.reserve(text.size());
    while (!text.empty()) {
        utf8proc_int32_t c;
        auto size = utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(text.data()), text.size(), &c);
        if (size <= 0) {
            c = replacement;
            size = 1;
        }
        if (c > 0xffff) {
            result += char16_t(0xd7c0 + (c >> 10));
            result += char16_t(0xdc00 + (c & 0x3ff));
        } else
            result += char16_t(c);
        text.remove_prefix(size);
    }
    return result;
}

std::string encode_utf8(std::u16string_view text)
{
    std::string result;
    result.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char32_t c = text[i];
        if (c >= 0xd800 && c < 0xe000) {
            bool is_pair = c < 0xdc00 && i + 1 < text.size() && text[i + 1] >= 0xdc00 && text[i + 1] < 0xe000;
            c = is_pair ? 0x10000 + ((c - 0xd800) << 10) + (text[++i] - 0xdc00) : replacement;
        }
        utf8proc_uint8_t bytes[4];
        result.append(reinterpret_cast<char*>(bytes), utf8proc_encode_char(c, bytes));
    }
    return result;
}

char16_t decode_byte(std::u16string_view upper, unsigned char byte)
{
    return byte < 0x80 || byte - 0x80u >= upper.size() ? byte : upper[byte - 0x80];
}

char encode_byte(std::u16string_view upper, char16_t c)
{
    if (c < 0x80 || (c < 0x100 && c - 0x80u >= upper.size()))
        return char(c);
    size_t place = c == replacement ? upper.npos : upper.find(c);
    return place == upper.npos ? '?' : char(0x80 + place);
}

std::optional<std::u16string> decode(const CharacterSet& set, std::string_view text)
{
    switch (set.form) {
    case CharacterSet::UTF8: return decode_utf8(text);
    case CharacterSet::UTF16_BIG_ENDIAN: return swapped(units_of(text));
    case CharacterSet::UTF16_LITTLE_ENDIAN: return units_of(text);
    case CharacterSet::SHIFT_JIS: {
        auto bytes = through_iconv("UTF-16LE", "CP932", text, 1, "\xfd\xff");
        return bytes ? std::optional(units_of(*bytes)) : std::nullopt;
    }
    case CharacterSet::BYTES: break;
    }
    std::u16string result(text.size(), 0);
    std::transform(text.begin(), text.end(), result.begin(), [&](char c) { return decode_byte(set.upper, c); });
    return result;
}

std::optional<std::string> encode(const CharacterSet& set, std::u16string text)
{
    switch (set.form) {
    case CharacterSet::UTF8: return encode_utf8(text);
    case CharacterSet::UTF16_BIG_ENDIAN: return std::string(bytes_of(swapped(std::move(text))));
    case CharacterSet::UTF16_LITTLE_ENDIAN: return std::string(bytes_of(text));
    case CharacterSet::SHIFT_JIS: return through_iconv("CP932", "UTF-16LE", bytes_of(text), sizeof(char16_t), "?");
    case CharacterSet::BYTES: break;
    }
    std::string result(text.size(), 0);
    std::transform(text.begin(), text.end(), result.begin(), [&](char16_t c) { return encode_byte(set.upper, c); });
    return result;
}

// A block for the caller, with a 0 behind the text; its size without that goes to `size`.
template<class Unit> Unit* block_of(std::basic_string_view<Unit> text, int32_t* size)
{
    auto* block = static_cast<Unit*>(sysmem_newptr((text.size() + 1) * sizeof(Unit)));
    if (block) {
        std::copy(text.begin(), text.end(), block);
        block[text.size()] = 0;
    }
    if (size)
        *size = block ? int32_t(text.size()) : 0;
    return block;
}

// ---- converting ----------------------------------------------------------------------------------------------------
enum { FAILED = -1, NO_MEMORY = -4 };

int32_t complain(int32_t result, const char* text)
{
    error("%s", text);
    return result;
}

int32_t convert(const CharacterSet& from, const CharacterSet& to, std::string_view text, char** result, int32_t* length)
try {
    auto wide = decode(from, text);
    if (!wide)
        return complain(FAILED, "charset: error converting string to wide character buffer");
    if (wide->empty())
        return complain(FAILED, "charset: error getting wide character buffer size");
    auto converted = encode(to, *std::move(wide));
    if (!converted)
        return complain(FAILED, "charset: error converting wide string to multibyte character buffer");
    *result = converted->size() < INT32_MAX ? block_of<char>(*converted, length) : nullptr;
    return *result ? 0 : complain(NO_MEMORY, "charset: memory error allocating multibyte character buffer");
} catch (const std::bad_alloc&) {
    return complain(NO_MEMORY, "charset: memory error allocating wide character buffer");
}

struct Sets {
    const CharacterSet *from, *to;
};

std::optional<Sets> find_sets(t_symbol* from, t_symbol* to)
{
    Sets sets = { find_set(from), find_set(to) };
    if (sets.from && sets.to)
        return sets;
    error("charset: could not create new converter (bad or no character set supplied)");
    return {};
}

class Converter : public kiv::Object {
public:
    static Converter* create(t_symbol* from, t_symbol* to)
    {
        auto sets = find_sets(from, to);
        return sets ? kiv::make<Converter>(*sets) : nullptr;
    }
    explicit Converter(Sets sets)
        : m_sets(sets)
    {
    }

    int32_t convert(const char* text, int32_t length, char** result, int32_t* result_length)
    {
        if (!text || length <= 0 || !result || !result_length)
            return FAILED;
        return ::convert(*m_sets.from, *m_sets.to, { text, size_t(length) }, result, result_length);
    }

private:
    Sets m_sets;
};

bool is_ascii(std::string_view text)
{
    return std::none_of(text.begin(), text.end(), [](char c) { return c & 0x80; });
}

}

void charset_init() { kiv::Class<Converter>("charset_converter", sym::nobox).raw<&Converter::convert>("convert"); }

int32_t charset_convert(
    t_symbol* from, const char* text, int32_t length, t_symbol* to, char** result, int32_t* result_length) noexcept
{
    if (!from || !text || !to || !result)
        return FAILED;
    *result = nullptr;
    int32_t converted_length = 0;
    auto sets = find_sets(from, to);
    int32_t answer = FAILED;
    if (sets && length > 0)
        answer = convert(*sets->from, *sets->to, { text, size_t(length) }, result, &converted_length);
    if (answer == 0 && (*result)[converted_length - 1] != 0)
        ++converted_length;      // the 0 that stands behind the text
    if (result_length)
        *result_length = converted_length;
    return answer;
}

uint16_t* charset_utf8tounicode(const char* text, int32_t* units) noexcept
{
    auto* result = text ? block_of<char16_t>(decode_utf8(text), units) : nullptr;
    if (!result && units)
        *units = 0;
    return reinterpret_cast<uint16_t*>(result);
}

char* charset_unicodetoutf8(const uint16_t* text, int32_t units, int32_t* size) noexcept
{
    int32_t own_size;
    int32_t& length = size ? *size : own_size;
    length = 0;
    if (!text || units < 0)
        return nullptr;
    auto* begin = reinterpret_cast<const char16_t*>(text);
    std::u16string_view given = units > 0 ? std::u16string_view(begin, units) : begin;
    char* result = block_of<char>(encode_utf8(given.substr(0, given.find(u'\0'))), &length);
    if (!result)
        return nullptr;
    char* composed;
    if (charset_utf8normalize(result, length, &length, &composed)) {
        sysmem_freeptr(result);
        return composed;
    }
    ++length;
    return result;
}

char* charset_macromantoutf8(int32_t length, const char* text, int32_t* result_length) noexcept
{
    char* result = nullptr;
    int32_t own_length;
    int32_t& converted_length = result_length ? *result_length : own_length;
    converted_length = 0;
    if (text && length != 0) {
        size_t size = length < 0 ? strlen(text) + 1 : size_t(length);
        convert(*find_set(sym::macroman), *find_set(sym::utf_8), { text, size }, &result, &converted_length);
    }
    return result;
}

t_symbol* charset_sym_macromantoutf8(t_symbol* s) noexcept
{
    if (is_ascii(s->name))
        return s;
    char* text = charset_macromantoutf8(-1, s->name, nullptr);
    if (!text)
        return s;
    s = gensym(text);
    sysmem_freeptr(text);
    return s;
}

int32_t charset_utf8normalize(const char* text, int32_t length, int32_t* size, char** result) noexcept
{
    if (!text || !result || length <= 0 || is_ascii({ text, size_t(length) }))
        return 0;
    auto* composed = reinterpret_cast<char*>(utf8proc_NFC(reinterpret_cast<const utf8proc_uint8_t*>(text)));
    if (!composed)
        return 0;
    int32_t composed_length;
    char* block = block_of<char>(composed, &composed_length);
    free(composed);
    if (!block)
        return 0;
    *result = block;
    if (size)
        *size = composed_length + 1;
    return 1;
}

// ---- walking through text ------------------------------------------------------------------------------------------
namespace {

// How many bytes a character has that begins with this one; 0 when none does.
int character_size(unsigned char first)
{
    return first < 0x80 ? 1 : first < 0xc2 ? 0 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : first < 0xf5 ? 4 : 0;
}

// Not beyond the end of the text.
const char* next_character(const char* text)
{
    for (int size = std::max(character_size(*text), 1); size > 0 && *text; --size)
        ++text;
    return text;
}

}

// A 0 ends the text, so one within the given length makes it invalid unless it is the last byte.
int32_t charset_isvalidutf8(const char* text, int32_t length, int32_t* is_ascii) noexcept
{
    int32_t own_flag;
    int32_t& is_plain = is_ascii ? *is_ascii : own_flag;
    is_plain = 1;
    if (!text)
        return 0;
    size_t end = length < 0 ? strlen(text) : size_t(length);
    for (size_t i = 0; i < end;) {
        if (text[i] == 0)
            return i + 1 == end;
        if (text[i] & 0x80)
            is_plain = 0;
        size_t size = character_size(text[i]);
        if (size == 0 || size > end - i || !std::all_of(text + i + 1, text + i + size, continues_character))
            return 0;
        i += size;
    }
    return 1;
}

int32_t charset_utf8_count(const char* text, int32_t* bytes) noexcept
{
    int32_t count = 0;
    const char* end = text;
    for (; *end; end = next_character(end))
        ++count;
    if (bytes)
        *bytes = int32_t(end - text);
    return count;
}

char* charset_utf8_offset(const char* text, int32_t characters, int32_t* bytes) noexcept
{
    const char* place = text;
    for (; characters > 0 && *place; --characters)
        place = next_character(place);
    for (; characters < 0; ++characters)
        do
            --place;
        while (continues_character(*place));
    if (bytes)
        *bytes = int32_t(place - text);
    return const_cast<char*>(place);
}

// UTF-16 shows by the zeros in it, as long as its text is in a western language. The end of the text is not looked at.
t_symbol* charset_guess(int32_t length, const char* text)
{
    if (charset_isvalidutf8(text, length, nullptr))
        return sym::utf_8;
    if (!text || length < 2)
        return sym::macroman;
    if (memcmp(text, "\xff\xfe", 2) == 0)
        return sym::utf_16le;
    if (memcmp(text, "\xfe\xff", 2) == 0)
        return sym::utf_16be;
    int32_t ignored = length / 10;
    if (length > 40 && ignored <= 10)
        ignored = 10;
    for (int32_t i = 0; i + 1 < length && length - i > ignored; i += 2)
        if (!text[i] || !text[i + 1])
            return text[i] ? sym::utf_16le : text[i + 1] ? sym::utf_16be : sym::macroman;
    return sym::macroman;
}

void* byteorder_swap64(void* bytes) noexcept
{
    std::reverse(static_cast<char*>(bytes), static_cast<char*>(bytes) + 8);
    return bytes;
}

void* byteorder_swap32(void* bytes) noexcept
{
    std::reverse(static_cast<char*>(bytes), static_cast<char*>(bytes) + 4);
    return bytes;
}
