#include <kiv/post.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <vector>

#include "core/atoms/string.h"
#include "core/base/number.h"
#include "core/containers/dictionary.h"
#include "core/text/characters.h"
#include "core/text/to_json.h"
#include "files/markup/json.h"

namespace {

void free_value(const t_atom& value)
{
    if (value.type == ATOM_OBJECT)
        object_free(value.o);
}

void append_character(char*& out, int32_t c)      // as UTF-8
{
    if (c < 0x80) {
        *out++ = char(c);
        return;
    }
    int further = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    *out++ = char((0xf00 >> (further + 1) & 0xff) | c >> 6 * further);
    while (further--)
        *out++ = char(0x80 | (c >> 6 * further & 0x3f));
}

// The parser works on a copy of the text, which ends with a NUL: strings are unescaped and terminated where they stand.
// Each function leaves nothing behind when it fails.
class Parser {
public:
    explicit Parser(std::string_view text)
        : m_text(text)
        , m_at(m_text.data())
    {
    }

    bool parse(t_atom& result);

    const char* error() const { return m_error; }
    size_t position() const { return m_at - m_text.data(); }

private:
    bool fail(const char* error)
    {
        m_error = error;
        return false;
    }
    void pass_space()
    {
        while (is_space(*m_at))
            ++m_at;
    }
    bool pass(char c)
    {
        pass_space();
        if (*m_at != c)
            return false;
        ++m_at;
        return true;
    }

    bool value(t_atom& value);
    bool word(std::string_view word, int32_t meaning, t_atom& value);
    bool number(t_atom& value);
    bool real_number(t_atom& value);
    bool string(t_atom& value);
    bool array(t_atom& value);
    bool elements();
    bool object(t_atom& value);
    bool members(t_dictionary& d);

    std::string_view text();
    bool escaped_character(char*& out);
    int32_t four_digits();

    std::string m_text;
    char* m_at;
    const char* m_error = nullptr;
    std::vector<t_atom> m_elements;      // of the arrays that are still open
};

bool Parser::parse(t_atom& result)
{
    constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
    if (m_text.starts_with(byte_order_mark))
        m_at += byte_order_mark.size();
    pass_space();
    bool is_empty = *m_at == 0;
    if (!is_empty && !value(result))
        return false;
    pass_space();
    if (!is_empty && position() == m_text.size())
        return true;
    post("jsonreader_parse: done but e->s_argc != 1");
    if (!is_empty)
        free_value(result);
    atom_setlong(&result, 0);
    return fail(is_empty ? "no value" : "more than one value");
}

bool Parser::value(t_atom& value)
{
    pass_space();
    switch (*m_at) {
    case '{': return object(value);
    case '[': return array(value);
    case '"': return string(value);
    case 't': return word("true", 1, value);
    case 'f': return word("false", 0, value);
    case 'n': return word("null", 0, value);
    default: return number(value);
    }
}

bool Parser::word(std::string_view word, int32_t meaning, t_atom& value)
{
    if (std::strncmp(m_at, word.data(), word.size()) != 0)
        return fail("unknown word");
    m_at += word.size();
    atom_setlong(&value, meaning);
    return true;
}

// Reads a number, also in the forms "2.", ".5" and "-.5", which message text has.
bool Parser::number(t_atom& value)
{
    const char* digits = m_at + (*m_at == '-');
    if (!is_digit(digits[*digits == '.']))
        return fail("a value is missing");
    const char* end = digits;
    int64_t number = 0;
    for (; is_digit(*end) && number <= INT32_MAX; ++end)
        number = number * 10 + (*end - '0');
    if (digits != m_at)
        number = -number;
    if (is_digit(*end) || *end == '.' || *end == 'e' || *end == 'E' || number != static_cast<int32_t>(number))
        return real_number(value);
    m_at += end - m_at;
    atom_setlong(&value, static_cast<int32_t>(number));
    return true;
}

bool Parser::real_number(t_atom& value)
{
    float number = 0;
    auto [end, error] = std::from_chars(m_at, m_text.data() + m_text.size(), number);
    if (error != std::errc())      // too large or too small
        number = leading_float({ m_at, static_cast<size_t>(end - m_at) }).value_or(0);
    m_at += end - m_at;
    atom_setfloat(&value, number);
    return true;
}

bool Parser::string(t_atom& value)
{
    auto found = text();
    if (!found.data())
        return false;
    auto* made = kiv::make<t_string>();
    made->copy(found.data(), found.size());
    atom_setobj(&value, made);
    return true;
}

bool Parser::array(t_atom& value)
{
    size_t first = m_elements.size();
    bool is_complete = elements();
    auto count = static_cast<int32_t>(m_elements.size() - first);
    if (is_complete) {
        auto* array = atomarray_new(count, m_elements.data() + first);
        atomarray_flags(array, ATOMARRAY_FLAG_OWNER);
        atom_setobj(&value, array);
    } else {
        std::for_each(m_elements.begin() + first, m_elements.end(), free_value);
    }
    m_elements.resize(first);
    return is_complete;
}

bool Parser::elements()
{
    Nesting nesting;
    if (nesting.is_too_deep())
        return fail("nested too deep");
    ++m_at;
    if (pass(']'))
        return true;
    do {
        t_atom element;
        if (!value(element))
            return false;
        m_elements.push_back(element);
    } while (pass(','));
    return pass(']') || fail("a comma or a bracket is missing");
}

bool Parser::object(t_atom& value)
{
    auto* d = dictionary_new();
    if (!members(*d)) {
        object_free(d);
        return false;
    }
    atom_setobj(&value, d);
    return true;
}

bool Parser::members(t_dictionary& d)
{
    Nesting nesting;
    if (nesting.is_too_deep())
        return fail("nested too deep");
    ++m_at;
    if (pass('}'))
        return true;
    do {
        pass_space();
        if (*m_at != '"')
            return fail("a key is missing");
        const char* name = text().data();
        if (!name)
            return false;
        t_symbol* key = gensym(name);
        if (!pass(':'))
            return fail("a colon is missing");
        t_atom member;
        if (!value(member))
            return false;
        if (d.find(key))
            dictionary_appendatom(&d, key, &member);      // the last one holds
        else if (auto* entry = d.add(key))
            entry->value = member;
    } while (pass(','));
    return pass('}') || fail("a comma or a brace is missing");
}

// The string that begins here, in its place and with a NUL behind it; null when it has no end.
std::string_view Parser::text()
{
    auto pass_plain = [this] {
        char* begin = m_at;
        while (*m_at != '"' && *m_at != '\\' && *m_at)
            ++m_at;
        return static_cast<size_t>(m_at - begin);
    };
    char* begin = ++m_at;
    char* end = begin + pass_plain();
    while (*m_at == '\\') {
        if (!escaped_character(end))
            return {};
        const char* plain = m_at;
        size_t length = pass_plain();
        std::memmove(end, plain, length);
        end += length;
    }
    if (*m_at != '"') {
        fail("a string does not end");
        return {};
    }
    ++m_at;
    *end = 0;
    return { begin, end };
}

int32_t Parser::four_digits()
{
    int32_t number = 0;
    auto result = std::from_chars(m_at, m_at + strnlen(m_at, 4), number, 16);
    if (result.ptr != m_at + 4 || number < 0)
        return -1;
    m_at += 4;
    return number;
}

// Reads a \u escape. Half a surrogate pair is no character, and a text can't hold a NUL: both become U+FFFD.
bool Parser::escaped_character(char*& out)
{
    constexpr int32_t unknown = 0xfffd;
    constexpr std::string_view names = "\"\\/bfnrt", characters = "\"\\/\b\f\n\r\t";
    char name = m_at[1];
    if (size_t found = names.find(name); found != names.npos) {
        m_at += 2;
        *out++ = characters[found];
        return true;
    }
    m_at += 2;
    int32_t c = name == 'u' ? four_digits() : -1;
    if (c < 0) {
        m_at -= 2;
        return fail("unknown escape");
    }
    if (c >= 0xd800 && c < 0xdc00 && m_at[0] == '\\' && m_at[1] == 'u') {
        char* second = m_at;
        m_at += 2;
        int32_t low = four_digits();
        if (low >= 0xdc00 && low < 0xe000)
            c = 0x10000 + ((c - 0xd800) << 10) + (low - 0xdc00);
        else
            m_at = second;
    }
    if (c == 0 || (c >= 0xd800 && c < 0xe000))
        c = unknown;
    append_character(out, c);
    return true;
}

std::string describe(const char* error, std::string_view text, size_t position)
{
    constexpr size_t most_shown = 40;
    auto before = text.substr(0, position);
    auto line_start = before.rfind('\n') + 1;      // 0 on the first line
    auto line = std::count(before.begin(), before.end(), '\n') + 1;
    auto near = text.substr(position, most_shown);
    near = near.substr(0, near.find_first_of("\r\n"));
    return std::string(error) + ": line=" + std::to_string(line) + ", char=" + std::to_string(position - line_start + 1)
        + ", text='..." + std::string(near) + "'";
}

}

t_jsonreader* jsonreader_new() { return t_jsonreader::create(); }

int32_t jsonreader_parse(t_jsonreader* reader, const char* text, int32_t length, t_atom* result)
{
    if (!reader || !text || length < 0 || !result)
        return -1;
    std::string_view given(text, length);
    Parser parser(given);
    if (parser.parse(*result))
        return 0;
    reader->error = describe(parser.error(), given, parser.position());
    return -1;
}

int32_t jsonreader_parsestring(t_jsonreader* reader, const char* text, t_atom* result)
{
    return text ? jsonreader_parse(reader, text, static_cast<int32_t>(std::strlen(text)), result) : -1;
}

void jsonreader_errorstring(t_jsonreader* reader, const char*, char* buffer)
{
    std::snprintf(buffer, 2048, "%s", reader->error.c_str());
}

const char* json_matchbrace(const char* text)
{
    int depth = 0;
    bool is_quoted = false;
    for (; *text; ++text) {
        if (*text == '"')
            is_quoted = !is_quoted;
        else if (is_quoted && *text == '\\' && text[1])
            ++text;
        else if (!is_quoted && *text == '{')
            ++depth;
        else if (!is_quoted && *text == '}' && --depth <= 0)
            return text + 1;
    }
    return nullptr;
}

void jsonreader_initclass()
{
    if (kiv::class_of<t_jsonreader>)      // the object system has asked before the step of this name
        return;
    kiv::Class<t_jsonreader>("jsonreader", sym::nobox)
        .on<&jsonreader_parsestring>(to_jsonreader::parse)
        .on<&jsonreader_parse>(to_jsonreader::parse_len)
        .on<&jsonreader_errorstring>(to_jsonreader::errorstring);
}
