// Dictionaries as text. The short form is turned into JSON for the JSON reader, a class of a higher layer that is reached by
// its name. Words keep the mark of their quotes, so that what stands between them is never read as anything but text.
#include <kiv/atomtext.h>
#include <kiv/dictobj.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "core/text/characters.h"
#include "core/text/to_json.h"

// ---- the short form ----------------------------------------------------------------------------------------------
namespace {

struct Token {
    std::string text;
    bool is_quoted = false;

    bool is(char sign) const { return !is_quoted && text.size() == 1 && text[0] == sign; }
};
using Tokens = std::span<const Token>;

bool is_sign(char c) { return c == ':' || c == '{' || c == '}'; }

// Splits text into words at white space; each brace and colon is a token of its own.
void split(std::vector<Token>& tokens, std::string_view text, bool knows_quotes)
{
    std::string word;
    auto end_word = [&] {
        if (!word.empty())
            tokens.push_back({ std::exchange(word, {}) });
    };
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        if (knows_quotes && c == '"') {
            end_word();
            size_t end = std::min(text.find('"', i + 1), text.size());
            tokens.push_back({ std::string(text.substr(i + 1, end - i - 1)), true });
            i = end;
        } else if (is_space(c)) {
            end_word();
        } else if (is_sign(c)) {
            end_word();
            tokens.push_back({ std::string(1, c) });
        } else {
            word += c;
        }
    }
    end_word();
}

// A float with all of its digits, where message text has six decimals.
std::string exact_text(float number)
{
    char digits[64];
    std::string text(digits, std::to_chars(digits, std::end(digits), number, std::chars_format::fixed).ptr);
    return text.find('.') == text.npos ? text + '.' : text;
}

std::vector<Token> tokens_of(std::span<const t_atom> atoms)
{
    std::vector<Token> tokens;
    for (const auto& atom : atoms) {
        bool is_word = atom.type == ATOM_SYMBOL || atomisstring(&atom);
        std::string text = is_word                             ? plain_text(atom)
            : atom.type == ATOM_FLOAT && std::isfinite(atom.f) ? exact_text(atom.f)
                                                               : atoms_text({ &atom, 1 }, ATOM_TEXT_PLAIN);
        if (is_word && (text.empty() || std::any_of(text.begin(), text.end(), is_space)))
            tokens.push_back({ text, true });
        else
            split(tokens, text, false);
    }
    return tokens;
}

// Digits with at most one point among them, after a minus; in a list also what has an exponent.
bool is_number(const Token& token, bool is_in_list)
{
    std::string_view digits = token.text;
    if (token.is_quoted || digits.empty())
        return false;
    digits.remove_prefix(digits[0] == '-');
    if (digits.find_first_not_of(is_in_list ? "0123456789.eE+-" : "0123456789.") != digits.npos)
        return false;
    double value;
    auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    return result.ec != std::errc::invalid_argument && result.ptr == digits.data() + digits.size() && digits[0] != '-';
}

void append_quoted(std::string& json, std::string_view text)
{
    json += '"';
    for (char c : text) {
        if (c == '"' || c == '\\')
            json += '\\';
        json += c;
    }
    json += '"';
}

void append_word(std::string& json, const Token& token, bool is_in_list)
{
    if (is_number(token, is_in_list))
        json += token.text;
    else
        append_quoted(json, token.text);
}

// Whether a value stands between one pair of braces. Behind the last value more braces may close than were opened: those
// of the dictionaries around it, or of the whole text.
bool is_dictionary(Tokens value)
{
    if (value.size() < 2 || !value.front().is('{') || !value.back().is('}'))
        return false;
    int depth = 1;
    for (const auto& token : value.subspan(1)) {
        if (depth <= 0 && token.is('{'))
            return false;
        depth += token.is('{') - token.is('}');
    }
    return true;
}

void append_dictionary(std::string& json, Tokens tokens);

void append_value(std::string& json, Tokens value)
{
    if (is_dictionary(value)) {
        value = value.subspan(1);
        bool is_empty = std::all_of(value.begin(), value.end(), [](auto& token) { return token.is('}'); });
        append_dictionary(json, is_empty ? Tokens() : value);
        return;
    }
    while (!value.empty() && value.back().is('}'))
        value = value.first(value.size() - 1);
    if (value.size() == 1)
        return append_word(json, value[0], false);
    if (value.empty())
        return append_quoted(json, "*");
    json += "[ ";
    for (const auto& token : value) {
        json += '\t';
        append_word(json, token, true);
        json += ", ";
    }
    json.resize(json.size() - 2);
    json += " ]";
}

// A key stands before each colon that is in no inner braces; its value reaches up to the next key. Text without any key
// becomes none that the reader takes.
void append_dictionary(std::string& json, Tokens tokens)
{
    Nesting nesting;
    std::vector<size_t> colons;
    int depth = 0;
    for (size_t i = 1; i < tokens.size(); ++i) {
        depth += tokens[i].is('{') - tokens[i].is('}');
        if (tokens[i].is(':') && depth == 0)
            colons.push_back(i);
    }
    if (nesting.is_too_deep() || (colons.empty() && !tokens.empty())) {
        json += "\n}\n";
        return;
    }
    json += "{\n";
    for (size_t i = 0; i < colons.size(); ++i) {
        size_t begin = colons[i] + 1;
        size_t end = i + 1 < colons.size() ? colons[i + 1] - 1 : tokens.size();
        json += '\t';
        append_quoted(json, tokens[colons[i] - 1].text);
        json += " : ";
        auto value = tokens.subspan(begin, end - std::min(begin, end));
        append_value(json, value);
        json += is_dictionary(value) ? ", " : ",\n";
    }
    if (!colons.empty())
        json.replace(json.size() - 2, 2, "\n");      // no comma behind the last
    json += "}\n";
}

}

static std::string json_of(Tokens tokens)
{
    std::string json;
    if (tokens.empty())
        json = "\n}\n";
    else
        append_dictionary(json, tokens);
    return json;
}

int32_t dictobj_jsonfromstring(int32_t* length, char** json, const char* text) noexcept
{
    std::vector<Token> tokens;
    split(tokens, text ? text : "", true);
    std::string made = json_of(tokens);
    *json = static_cast<char*>(sysmem_newptr(made.size() + 1));
    if (!*json)
        return -1;
    std::memcpy(*json, made.c_str(), made.size() + 1);
    *length = static_cast<int32_t>(made.size());
    return 0;
}

// ---- from text ---------------------------------------------------------------------------------------------------
static int32_t parse_dictionary(t_dictionary** d, const char* json, char* error_text)
{
    if (!d)
        return -2;
    if (*d)
        object_free(std::exchange(*d, nullptr));
    void* reader = object_new(sym::nobox, sym::jsonreader);
    if (!reader)
        return -1;
    t_atom parsed {};
    auto result = to_jsonreader::parse(reader, json, &parsed);
    if (result != 0 && error_text)
        to_jsonreader::errorstring(reader, json, error_text);
    else if (result != 0)
        cpost("dict_dictionaryfromstring(): json parsing failed to produce dictionary \n");
    else if (atomisdictionary(&parsed))
        *d = static_cast<t_dictionary*>(parsed.o);
    else if (parsed.type == ATOM_OBJECT)
        object_free(parsed.o);
    object_free(reader);
    return result;
}

int32_t dictobj_dictionaryfromstring(t_dictionary** d, const char* text, int32_t is_json, char* error_text) noexcept
{
    if (is_json)
        return parse_dictionary(d, text ? text : "", error_text);
    std::vector<Token> tokens;
    split(tokens, text ? text : "", true);
    return parse_dictionary(d, json_of(tokens).c_str(), error_text);
}

int32_t dictobj_dictionaryfromatoms(t_dictionary** d, int32_t argc, const t_atom* argv) noexcept
{
    auto tokens = tokens_of({ argv, static_cast<size_t>(std::max(argc, 0)) });
    return parse_dictionary(d, json_of(tokens).c_str(), nullptr);
}

// ---- into atoms --------------------------------------------------------------------------------------------------
static void append_symbol(std::vector<t_atom>& atoms, t_symbol* s) { atom_setsym(&atoms.emplace_back(), s); }

static void append_atoms(std::vector<t_atom>& atoms, t_dictionary* d)
{
    Access access(d);
    for (auto* entry = d->first(); entry; entry = entry->next) {
        entry->convert_strings();
        auto value = entry->atoms();
        if (value.empty())
            continue;
        append_symbol(atoms, entry->key);
        append_symbol(atoms, sym::colon);
        if (value.size() == 1 && atomisdictionary(&value[0])) {
            Nesting nesting;
            append_symbol(atoms, sym::open_brace);
            if (!nesting.is_too_deep())
                append_atoms(atoms, static_cast<t_dictionary*>(value[0].o));
            append_symbol(atoms, sym::close_brace);
        } else {
            atoms.insert(atoms.end(), value.begin(), value.end());
        }
    }
}

int32_t dictobj_dictionarytoatoms(t_dictionary* d, int32_t* argc, t_atom** argv) noexcept
{
    if (!d || !argc || !argv)
        return -1;
    std::vector<t_atom> atoms;
    append_atoms(atoms, d);
    bool has_buffer = *argc != 0 && *argv;
    *argc = 0;
    if (atoms.empty())
        return -1;
    size_t size = atoms.size() * sizeof(t_atom);
    if (!has_buffer)
        *argv = static_cast<t_atom*>(sysmem_newptr(size));
    else if (sysmem_ptrsize(*argv) < size)
        *argv = static_cast<t_atom*>(sysmem_resizeptr(*argv, size));
    if (!*argv)
        return -1;
    std::memcpy(*argv, atoms.data(), size);
    *argc = static_cast<int32_t>(atoms.size());
    return 0;
}

// ---- printing ----------------------------------------------------------------------------------------------------
namespace {

class Dump {
public:
    Dump(bool recurses, bool to_debugger)
        : m_recurses(recurses)
        , m_to_debugger(to_debugger)
    {
    }

    void dictionary(t_dictionary* d);

private:
    void line(const char* format, ...) KIV_FORMAT(2, 3);
    void inner_dictionary(const t_atom& value);
    void inner_array(std::span<const t_atom> atoms);

    bool m_recurses;
    bool m_to_debugger;
};

std::string shown(const t_atom& value)
{
    return std::string(atomisstring(&value) ? plain_text(value) : atom_string(&value), 0, 2047);
}

void Dump::line(const char* format, ...)
{
    char text[4096];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    m_to_debugger ? cpost("%s\n", text) : post("%s", text);
}

void Dump::inner_dictionary(const t_atom& value)
{
    line("--begin--");
    dictionary(static_cast<t_dictionary*>(value.o));
    line("--end--");
}

void Dump::inner_array(std::span<const t_atom> atoms)
{
    line("-> atomarray (%d items)", static_cast<int>(atoms.size()));
    int index = 0;
    for (const auto& atom : atoms) {
        line("%d: %s", index++, shown(atom).c_str());
        if (atomisdictionary(&atom))
            inner_dictionary(atom);
    }
}

void Dump::dictionary(t_dictionary* d)
{
    Nesting nesting;
    DictionaryWalk walk(nesting.is_too_deep() ? nullptr : d);
    while (auto* entry = walk.next()) {
        const t_atom& value = entry->value;
        line("key: %s, type %d, value %s", entry->key->name, value.type, shown(value).c_str());
        if (m_recurses && atomisdictionary(&value))
            inner_dictionary(value);
        else if (m_recurses && atomisatomarray(&value))
            inner_array(entry->atoms());
    }
}

}

int32_t dictionary_dump(t_dictionary* d, int32_t recurse, int32_t to_debugger) noexcept
{
    Dump(recurse, to_debugger).dictionary(d);
    return 0;
}
