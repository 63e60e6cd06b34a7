#include "core/text/atom_text.h"

#include <kiv/object.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/symbol.h"
#include "core/object/object_range.h"

namespace {

constexpr size_t longest_token = 32767;

enum : uint8_t {
    COMMA = KEEP_COMMAS,
    SEMICOLON = KEEP_SEMICOLONS,
    SPACE = 4,
    QUOTE = 8,
    BACKSLASH = 16,
    LEADER = 32,      // what numbers and arguments begin with
    NUL = 64
};

constexpr auto kinds = [] {
    std::array<uint8_t, 256> kinds {};
    for (char space : { ' ', '\t', '\n', '\v', '\f', '\r' })
        kinds[uint8_t(space)] = SPACE;
    for (char leader : { '-', '.', '$', '0', '1', '2', '3', '4', '5', '6', '7', '8', '9' })
        kinds[uint8_t(leader)] = LEADER;
    kinds[','] = COMMA;
    kinds[';'] = SEMICOLON;
    kinds['"'] = QUOTE;
    kinds['\\'] = BACKSLASH;
    kinds[0] = NUL;
    return kinds;
}();

bool is(char c, int kind) { return kinds[uint8_t(c)] & kind; }
bool contains(std::string_view text, int kind)
{
    return std::any_of(text.begin(), text.end(), [&](char c) { return is(c, kind); });
}

// "$1" and what begins so, but not "$12", which is an ordinary word.
bool begins_with_argument(std::string_view text)
{
    return text.size() > 1 && text[0] == '$' && is_digit(text[1]) && (text.size() == 2 || text[2] < '1' || text[2] > '9');
}

thread_local bool keeps_quotes;

// ---- numbers -----------------------------------------------------------------------------------------------------
int32_t hexadecimal(std::string_view digits)
{
    uint32_t value = 0;
    for (char c : digits)
        value = value << 4 | uint32_t(is_digit(c) ? c - '0' : (c | 0x20) - 'a' + 10);
    return int32_t(value);
}

}

bool read_number(std::string_view text, t_atom& number)
{
    if (text.empty() || !is(text[0], LEADER))
        return false;
    if (text.size() > 2 && text.starts_with("0x")) {
        auto digits = text.substr(2);
        if (digits.find_first_not_of("0123456789abcdefABCDEF") != digits.npos)
            return false;
        number = as_atom(hexadecimal(digits));
        return true;
    }
    bool is_negative = text[0] == '-';
    int points = 0;
    int64_t whole = 0;
    for (char c : text.substr(is_negative)) {
        if (c == '.')
            ++points;
        else if (!is_digit(c))
            return false;
        else if (whole <= INT32_MAX)
            whole = whole * 10 + (c - '0');
    }
    if (points > 1 || text == "-" || text == ".")
        return false;
    if (points == 0)
        number = as_atom(int32_t(std::clamp<int64_t>(is_negative ? -whole : whole, INT32_MIN, INT32_MAX)));
    else
        number = as_atom(leading_float(text).value_or(0));
    return true;
}

// ---- reading -----------------------------------------------------------------------------------------------------
bool readatom_selectcompat(bool is_selected) { return std::exchange(keeps_quotes, is_selected); }

AtomReader::AtomReader(std::string_view text, int flags, size_t position)
    : m_text(text)
    , m_position(position)
    , m_separators((COMMA | SEMICOLON) & ~(keeps_quotes ? 0 : flags))
    , m_keeps_quotes(keeps_quotes)
{
}

bool AtomReader::next(t_atom& atom)
{
    m_token = {};
    while (m_position < m_text.size() && is(m_text[m_position], SPACE))
        ++m_position;
    if (m_position >= m_text.size())
        return false;

    char first = m_text[m_position];
    if (is(first, m_separators)) {
        ++m_position;
        atom = { ATOM_SEMICOLON, { 0 } };
        if (first == ',')
            atom.type = ATOM_COMMA;
        return true;
    }

    bool was_quoted = false;
    if (!collect_plain()) {
        m_collected = m_token;
        if (m_keeps_quotes)
            collect_with_quotes();
        else
            was_quoted = collect();
        m_token = m_collected;
    }
    if (!was_quoted) {
        if (m_token.empty())
            return false;
        if (first == '$' && begins_with_argument(m_token)) {
            if (m_token.size() == 2)
                atom = { ATOM_DOLLAR, { .l = m_token[1] - '0' } };
            else
                atom = { ATOM_DOLLARSYMBOL, { .s = symbol(m_token.substr(1)) } };
            return true;
        }
        if (read_number(m_token, atom))
            return true;
    }
    atom = as_atom(symbol(m_token));
    return true;
}

// A name ends at a NUL, which only a collected token can have in it.
t_symbol* AtomReader::symbol(std::string_view name) const
{
    return gensym(m_token.data() == m_collected.data() ? std::string_view(name.data()) : name);
}

// Most words have no quotes, backslashes or NULs: these are taken as they stand in the text. False when more must follow.
bool AtomReader::collect_plain()
{
    auto rest = m_text.substr(m_position, longest_token);
    size_t length = 0;
    while (length < rest.size() && !is(rest[length], SPACE | QUOTE | BACKSLASH | NUL | m_separators))
        ++length;
    m_token = rest.substr(0, length);
    m_position += length;
    return length == rest.size() || !is(rest[length], QUOTE | BACKSLASH | NUL);
}

// Collects a token; true when a part of it stood between quotes. A quoted text too long for a symbol loses its end, an
// unquoted one goes on as the next token.
bool AtomReader::collect()
{
    bool in_quotes = false, was_quoted = false;
    for (; m_position < m_text.size(); ++m_position) {
        char c = m_text[m_position];
        bool is_full = m_collected.size() == longest_token;
        if (!in_quotes && (is_full || is(c, SPACE | m_separators)))
            break;
        if (c == '"') {
            was_quoted |= in_quotes;
            in_quotes = !in_quotes;
            continue;
        }
        if (c == '\\') {
            if (++m_position == m_text.size())
                break;
            c = m_text[m_position];
        }
        if (!is_full)
            m_collected += c;
    }
    return was_quoted;
}

void AtomReader::collect_with_quotes()
{
    constexpr auto none = std::string::npos;
    size_t quoted_part = none;      // where the open one begins in the token
    bool had_quotes = false;
    for (; m_position < m_text.size() && m_collected.size() < longest_token; ++m_position) {
        char c = m_text[m_position];
        if (is(c, m_separators)) {
            if (quoted_part == m_collected.size() && !had_quotes)
                m_collected += ' ';      // ";" between quotes
            return;
        }
        if (c == '"') {
            if (quoted_part == none) {
                quoted_part = m_collected.size();
                continue;
            }
            if (!contains(std::string_view(m_collected).substr(quoted_part), SPACE)) {
                m_collected.insert(quoted_part, 1, '"');
                m_collected += '"';
            }
            quoted_part = none;
            had_quotes = true;
            continue;
        }
        if (quoted_part == none && is(c, SPACE))
            return;
        if (c == '\\') {
            if (++m_position == m_text.size())
                return;
            c = m_text[m_position];
        }
        m_collected += c;
    }
}

std::vector<t_atom> atoms_parsetext(std::string_view text, int flags)
{
    std::vector<t_atom> atoms;
    atoms.reserve(text.size() / 4 + 1);
    AtomReader reader(text, flags);
    for (t_atom atom; reader.next(atom);)
        atoms.push_back(atom);
    return atoms;
}

int32_t readatom(char* token, char** text, int32_t* position, int32_t length, t_atom* atom) noexcept
{
    AtomReader reader({ *text, size_t(std::max(length, 0)) }, 0, size_t(std::max(*position, 0)));
    bool was_read = reader.next(*atom);
    *position = int32_t(reader.position());
    token[reader.token().copy(token, longest_token)] = 0;
    return was_read;
}

// ---- writing message text ----------------------------------------------------------------------------------------
namespace {

template<class T, class... How> void append_number(std::string& text, T value, How... how)
{
    char digits[64];
    text.append(digits, std::to_chars(digits, std::end(digits), value, how...).ptr);
}

// Not every float has a text that the reader takes for a number.
bool append_special_float(std::string& text, float value)
{
    if (std::isfinite(value))
        return false;
    text += std::isnan(value) ? "nan" : value < 0 ? "-inf" : "inf";
    return true;
}

// A number of millionths, rounded where single precision left traces in the decimals: 100.099998 was 100.1. A value that
// only looks as if it had such traces keeps its decimals.
int64_t without_traces(int64_t millionths, double value)
{
    int64_t decimals = millionths % 1'000'000;
    int d0 = int(decimals / 100'000), d1 = decimals / 10'000 % 10, d2 = decimals / 1000 % 10, d3 = decimals / 100 % 10;

    int64_t rounded = millionths - decimals;
    if (d1 == 9 && d2 == 9)
        rounded += (d0 + 1) * 100'000;
    else if (d2 == 9 && d3 >= 8)
        rounded += (d0 * 10 + d1 + 1) * 10'000;
    else if (d2 == 0 && (d3 == 0 || d1 == 0))
        rounded += (d0 * 10 + d1) * 10'000;
    else
        return millionths;

    double short_value = double(rounded) / 1e6;
    bool is_same = float(short_value) == float(value) || std::abs(short_value - value) <= 1.5e-5;
    return is_same ? rounded : millionths;
}

void append_float(std::string& text, float value)
{
    if (append_special_float(text, value))
        return;
    if (std::signbit(value))
        text += '-';
    double size = std::abs(value);
    if (size >= 1 << 24) {      // no decimals
        append_number(text, size, std::chars_format::fixed, 0);
        text += '.';
        return;
    }
    int64_t millionths = std::llrint(size * 1e6);      // the product is exact
    if (size >= 2 && millionths % 100 != 0)
        millionths = without_traces(millionths, size);
    append_number(text, millionths / 1'000'000);
    text += '.';
    int decimals = int(millionths % 1'000'000);
    for (int place = 100'000; decimals > 0; decimals %= place, place /= 10)
        text += char('0' + decimals / place);
}

void append_escaped(std::string& text, std::string_view name, int special)
{
    for (char c : name) {
        if (is(c, special))
            text += '\\';
        text += c;
    }
}

int special_characters(int flags) { return QUOTE | BACKSLASH | ((COMMA | SEMICOLON) & ~flags); }

void append_escaped_symbol(std::string& text, std::string_view name, int flags)
{
    if (name.size() > 1 && name[0] == '$' && is_digit(name[1]))
        text += '\\';
    append_escaped(text, name, special_characters(flags));
}

void append_quoted(std::string& text, std::string_view name)
{
    text += '"';
    append_escaped(text, name, QUOTE | BACKSLASH);
    text += '"';
}

void append_symbol(std::string& text, const t_symbol* s, int flags)
{
    if (auto plain = plain_text_of(s); !plain.empty()) {      // most names
        text += plain;
        return;
    }
    std::string_view name = name_of(s);
    t_atom number;
    if (name.empty() || contains(name, SPACE) || read_number(name, number))
        append_quoted(text, name);
    else
        append_escaped_symbol(text, name, flags);
}

void append_dollar_symbol(std::string& text, std::string_view name, int flags)
{
    text += '$';
    append_escaped(text, name, special_characters(flags) | SPACE);
}

void append_word(std::string& text, const t_atom& atom, int flags)
{
    switch (atom.type) {
    case ATOM_LONG: return append_number(text, atom.l);
    case ATOM_FLOAT: return append_float(text, atom.f);
    case ATOM_SYMBOL: return append_symbol(text, atom.s, flags);
    case ATOM_OBJECT: text.append("(").append(object_classname(atom.o)->name).append(")"); return;
    case ATOM_DOLLAR: text += '$'; return append_number(text, atom.l);
    case ATOM_DOLLARSYMBOL: return append_dollar_symbol(text, name_of(atom.s), flags);
    default: text += "???";
    }
}

}

std::string message_text(std::span<const t_atom> atoms, int flags)
{
    std::string text;
    text.reserve(atoms.size() * 8);
    bool at_line_start = true;
    for (const auto& atom : atoms) {
        if (atom.type == ATOM_SEMICOLON) {
            text += ";\r\n";
            at_line_start = true;
            continue;
        }
        if (atom.type == ATOM_COMMA) {
            text += ',';
        } else {
            if (!at_line_start)
                text += ' ';
            append_word(text, atom, flags);
        }
        at_line_start = false;
    }
    return text;
}

// As the interface hands it out: without a NUL. 1, and no text, when the handle can't grow.
int32_t message_text_into(t_handle handle, int32_t* size, std::span<const t_atom> atoms, int flags)
{
    auto text = message_text(atoms, flags);
    *size = 0;
    if (text.empty())
        return 0;
    if (text.size() > INT32_MAX || sysmem_resizehandle(handle, text.size()) != 0) {
        sysmem_resizehandle(handle, 1);
        return 1;
    }
    *size = int32_t(text.copy(handle->data, text.size()));
    return 0;
}

std::string escaped_symbol(const t_symbol* s, int flags)
{
    std::string text;
    append_escaped_symbol(text, name_of(s), flags);
    return text;
}

std::string escaped_dollar_symbol(const t_symbol* s, int flags)
{
    std::string text;
    append_dollar_symbol(text, name_of(s), flags);
    return text;
}

// ---- symbols that stand for something else -----------------------------------------------------------------------
namespace {

t_symbol* without_backslashes(t_symbol* s)
{
    if (!std::strchr(s->name, '\\'))
        return s;
    std::string text;
    for (const char* c = s->name; *c; ++c) {
        if (*c == '\\' && !*++c)
            break;
        text += *c;
    }
    return gensym(text.c_str());
}

t_atom unescaped(t_symbol* s)
{
    const char* name = s->name;
    if (*name == ';')
        return { ATOM_SEMICOLON, { 0 } };
    if (*name == ',')
        return { ATOM_COMMA, { 0 } };
    if (begins_with_argument(name) && name[1] != '0') {
        if (!name[2])
            return { ATOM_DOLLAR, { .l = name[1] - '0' } };
        return { ATOM_DOLLARSYMBOL, { .s = without_backslashes(gensym(name + 1)) } };
    }
    return as_atom(without_backslashes(s));
}

}

void unescape_symbols(std::span<t_atom> atoms)
{
    for (auto& atom : atoms)
        if (atom.type == ATOM_SYMBOL && atom.s)
            atom = unescaped(atom.s);
}

// ---- other texts of atoms ----------------------------------------------------------------------------------------
namespace {

void append_decimals(std::string& text, float value, int flags)
{
    if (append_special_float(text, value))
        return;
    if (flags & ATOM_TEXT_AS_TYPED) {
        constexpr size_t usual = 6;
        std::string shortest;
        append_number(shortest, value, std::chars_format::fixed);
        size_t point = std::min(shortest.find('.'), shortest.size());
        if (shortest.size() <= point + 1 + usual) {
            text.append(shortest).append(point == shortest.size() ? "." : "");
            return;
        }
    }
    int decimals = flags & ATOM_TEXT_TWELVE_DECIMALS ? 12 : flags & ATOM_TEXT_TWO_DECIMALS ? 2 : 6;
    append_number(text, double(value), std::chars_format::fixed, decimals);
    if (!(flags & ATOM_TEXT_ALL_ZEROS))
        text.resize(text.find_last_not_of('0') + 1);
}

void append_name(std::string& text, std::string_view dollar, std::string_view name, int flags)
{
    bool is_plain = flags & ATOM_TEXT_PLAIN;
    if (flags & ATOM_TEXT_QUOTED || (!is_plain && name.find(' ') != name.npos)) {
        text.append("\"").append(dollar);
        append_escaped(text, name, QUOTE | BACKSLASH);
        text += '"';
        return;
    }
    text += dollar;
    if (is_plain) {
        text += name;
        return;
    }
    for (char c : name) {
        if (c == '$' || is(c, COMMA | SEMICOLON | QUOTE | BACKSLASH))
            text += '\\';
        text += c;
    }
}

void append_object(std::string& text, t_object* x)
{
    if (!is_object(x)) {
        text += "<nogood_object>";
        return;
    }
    int32_t size = 0;
    char* value = nullptr;
    object_method(x, sym::getvaluetext, &size, &value);
    text += size && value ? value : object_classname(x)->name;
    sysmem_freeptr(value);
}

void append_shown(std::string& text, const t_atom& atom, int flags)
{
    switch (atom.type) {
    case ATOM_LONG: return append_number(text, atom.l);
    case ATOM_FLOAT: return append_decimals(text, atom.f, flags);
    case ATOM_SYMBOL: return append_name(text, "", name_of(atom.s), flags);
    case ATOM_OBJECT: return append_object(text, atom.o);
    case ATOM_SEMICOLON: text += ';'; return;
    case ATOM_COMMA: text += ','; return;
    case ATOM_DOLLAR: text += '$'; return append_number(text, atom.l);
    case ATOM_DOLLARSYMBOL: return append_name(text, "$", name_of(atom.s), flags);
    default: text += "<unknown>";
    }
}

}

std::string atoms_text(std::span<const t_atom> atoms, int flags)
{
    std::string text;
    for (size_t i = 0; i < atoms.size(); ++i) {
        if (i > 0 && atoms[i].type != ATOM_COMMA)
            text += flags & ATOM_TEXT_COMMAS ? ", " : " ";
        append_shown(text, atoms[i], flags);
    }
    return text;
}

int32_t atom_gettext(int32_t argc, const t_atom* argv, int32_t* size, char** text, int32_t flags) noexcept
{
    if (argc < 0 || !argv || !size || !text)
        return -1;
    auto result = atoms_text({ argv, size_t(argc) }, flags);
    if (!*text || *size <= 0) {
        auto* block = static_cast<char*>(sysmem_newptr(result.size() + 1));
        if (!block)
            return -1;
        *text = block;
        *size = int32_t(result.size() + 1);
    }
    (*text)[result.copy(*text, size_t(*size - 1))] = 0;
    return 0;
}

void atom_formattext(std::string& text, const t_atom& atom)
{
    switch (atom.type) {
    case ATOM_LONG: append_number(text, atom.l); break;
    case ATOM_FLOAT: append_decimals(text, atom.f, ATOM_TEXT_ALL_ZEROS); break;
    case ATOM_SYMBOL: text += name_of(atom.s); break;
    case ATOM_OBJECT: text += object_classname(atom.o)->name; break;
    case ATOM_DOLLAR:
        text += '$';
        append_number(text, atom.l);
        break;
    case ATOM_DOLLARSYMBOL: text.append("$").append(name_of(atom.s)); break;
    default: return;
    }
    text += ' ';
}

void atoms_totext(char* text, int32_t argc, const t_atom* argv) noexcept
{
    std::string result;
    for (int32_t i = 0; i < argc; ++i)
        atom_formattext(result, argv[i]);
    if (result.ends_with(' '))
        result.pop_back();
    std::strcpy(text, result.c_str());
}

const char* atom_string(const t_atom* atom) noexcept
{
    thread_local std::string text;
    text.clear();
    switch (atom_gettype(atom)) {
    case ATOM_NONE: return "(end)";
    case ATOM_SEMICOLON: return ";";
    case ATOM_COMMA: return ",";
    case ATOM_SYMBOL: return atom->s ? atom->s->name : "";
    case ATOM_OBJECT: return atom->o ? object_classname(atom->o)->name : "NULL";
    case ATOM_LONG: append_number(text, atom->l); break;
    case ATOM_FLOAT: append_decimals(text, atom->f, ATOM_TEXT_TWO_DECIMALS | ATOM_TEXT_ALL_ZEROS); break;
    case ATOM_DOLLAR:
        text = '$';
        append_number(text, atom->l);
        break;
    case ATOM_DOLLARSYMBOL: text.append("$").append(name_of(atom->s)); break;
    default: return "?";
    }
    return text.c_str();
}
