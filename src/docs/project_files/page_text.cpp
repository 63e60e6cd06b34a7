#include "docs/project_files/page_text.h"

#include <utf8proc.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdint>
#include <iterator>

#include <kiv/memory.h>

#include "core/atoms/known_symbols.h"
#include "core/text/charset.h"
#include "files/markup/xml_text.h"
#include "files/paths/url.h"

namespace {

// In the order of their characters, from U+00C0 on.
constexpr std::string_view letters[] = { "Agrave", "Aacute", "Acirc", "Atilde", "Auml", "Aring", "AElig", "Ccedil", "Egrave",
    "Eacute", "Ecirc", "Euml", "Igrave", "Iacute", "Icirc", "Iuml", "ETH", "Ntilde", "Ograve", "Oacute", "Ocirc", "Otilde",
    "Ouml", "times", "Oslash", "Ugrave", "Uacute", "Ucirc", "Uuml", "Yacute", "THORN", "szlig", "agrave", "aacute", "acirc",
    "atilde", "auml", "aring", "aelig", "ccedil", "egrave", "eacute", "ecirc", "euml", "igrave", "iacute", "icirc", "iuml", "eth",
    "ntilde", "ograve", "oacute", "ocirc", "otilde", "ouml", "divide", "oslash", "ugrave", "uacute", "ucirc", "uuml", "yacute",
    "thorn", "yuml" };
static_assert(std::size(letters) == 64);

// Of the entity "&uuml;", "&#252;" or "&#xfc;", without "&" and ";"; 0 for any other.
int32_t character_of(std::string_view entity)
{
    if (auto* letter = std::ranges::find(letters, entity); letter != std::end(letters))
        return int32_t(0xc0 + (letter - letters));
    if (!entity.starts_with('#'))
        return 0;
    bool is_hexadecimal = entity.substr(1, 1) == "x" || entity.substr(1, 1) == "X";
    auto digits = entity.substr(is_hexadecimal ? 2 : 1);
    int32_t character = 0;
    auto end = std::from_chars(digits.data(), digits.data() + digits.size(), character, is_hexadecimal ? 16 : 10).ptr;
    return end == digits.data() + digits.size() && utf8proc_codepoint_valid(character) ? character : 0;
}

void append_character(std::string& text, int32_t character)
{
    utf8proc_uint8_t bytes[4];
    text.append(reinterpret_cast<char*>(bytes), size_t(utf8proc_encode_char(character, bytes)));
}

// How many bytes the first character has; 0 when it isn't UTF-8.
size_t length_of_first(std::string_view text)
{
    utf8proc_int32_t character;
    auto length =
        utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(text.data()), utf8proc_ssize_t(text.size()), &character);
    return length > 0 ? size_t(length) : 0;
}

void make_utf8(std::string& text, t_symbol* set)
{
    char* converted = nullptr;
    int32_t length = 0;
    if (charset_convert(set, text.data(), int32_t(text.size()), sym::utf_8, &converted, &length) != 0)
        return;
    text.assign(converted, size_t(length));
    sysmem_freeptr(converted);
}

}

// A byte that is no UTF-8 is taken as ISO 8859-1, as in many old pages: there it is its own character.
std::string page_text(std::string bytes)
{
    constexpr size_t longest_entity = 9;
    if (auto* set = charset_guess(int32_t(bytes.size()), bytes.data()); set == sym::utf_16le || set == sym::utf_16be)
        make_utf8(bytes, set);
    std::string result;
    for (std::string_view text = bytes; !text.empty();) {
        auto entity = text[0] == '&' ? text.substr(1, longest_entity) : std::string_view();
        auto end = entity.find(';');
        if (auto character = end == entity.npos ? 0 : character_of(entity.substr(0, end)); character != 0) {
            append_character(result, character);
            text.remove_prefix(end + 2);
        } else if (auto length = length_of_first(text); length != 0) {
            result += text.substr(0, length);
            text.remove_prefix(length);
        } else {
            append_character(result, uint8_t(text[0]));
            text.remove_prefix(1);
        }
    }
    return xml_unescaped(result);
}

std::unordered_set<std::string> addresses_in(std::string_view text)
{
    constexpr size_t longest_name = 3 * 255;      // of percent codes only
    std::unordered_set<std::string> addresses;
    for (std::string_view ends : { "\"`", "'`", "\"'`()", "\"'`, \t\r\n", "\"'`()=,<> \t\r\n" })
        for (size_t begin = 0; begin < text.size();) {
            auto end = text.find_first_of(ends, begin);
            while (end != text.npos && end > begin && text[end - 1] == '\\')
                end = text.find_first_of(ends, end + 1);
            auto address = text.substr(begin, end - begin);
            begin += address.size() + 1;
            address = address.substr(0, address.find_first_of("?#"));
            if (address.find_first_of("./") != address.npos && address.size() <= longest_name)
                addresses.emplace(address);
        }
    return addresses;
}

std::string base_address_in(std::string_view text)
{
    constexpr std::string_view tag = "<base", attribute = "href", blanks = " \t\r\n";
    constexpr size_t longest_tag = 4096;
    auto behind = [](std::string_view text, std::string_view word) {
        auto found = std::ranges::search(text, word, [](unsigned char c, char wanted) { return std::tolower(c) == wanted; });
        return std::string_view(found.end(), text.end());
    };
    while (!(text = behind(text, tag)).empty()) {
        auto attributes = text.substr(0, std::min(text.find('>'), longest_tag));
        text.remove_prefix(attributes.size());
        auto value = behind(attributes, attribute);
        value.remove_prefix(std::min(value.find_first_not_of("= \t\r\n"), value.size()));
        bool is_quoted = value.starts_with('"') || value.starts_with('\'');
        auto address = is_quoted ? value.substr(1, value.find(value[0], 1) - 1) : value.substr(0, value.find_first_of(blanks));
        if (!address.empty())
            return std::string(address);
    }
    return {};
}

std::vector<std::string> names_in(std::string address)
{
    constexpr std::string_view of_file = "file://";
    if (address.starts_with(of_file))
        address.erase(0, of_file.size());
    std::vector<std::string> names { address };
    if (address.find('\\') != address.npos) {
        names.push_back(address);      // as in src="pictures\cover.png"
        std::ranges::replace(names.back(), '\\', '/');
        std::erase(address, '\\');      // as in url(my\ cover.png)
        names.push_back(address);
    }
    for (size_t i = 0, count = names.size(); i < count; ++i)
        if (names[i].find('%') != names[i].npos)
            names.push_back(percent_decoded(names[i]));
    return names;
}
