#include "ui/editor/tokenisers.h"

#include <kiv/texteditor.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"

using Source = juce::CodeDocument::Iterator;
using Reading = juce::CppTokeniserFunctions;

namespace {

enum TokenType {
    ERROR,
    COMMENT,
    KEYWORD,
    IDENTIFIER,
    INTEGER,
    FLOAT,
    STRING,
    OPERATOR,
    BRACKET,
    PUNCTUATION,
    CORE,
    USER,
    CONSTANT
};

constexpr uint32_t colours[] = { 0xffcc0000, 0xff0c7f3d, 0xffbe230d, 0xff000000, 0xff1b39f5, 0xff1b39f5, 0xff9a32d2, 0xff000000,
    0xff000000, 0xff000000, 0xff00009c, 0xfff2059f, 0xff006dff };

}

// The lists of words have a space before and behind each word.
struct Language {
    const char* keyword_type;
    const char* core_type;
    const char* user_type;
    std::string_view keywords;
    std::string_view constants = {};
    std::vector<std::string> core_functions = {};
    std::vector<std::string> user_functions = {};
};

static Language lua { "Lua keyword", "Lua Core Function", "Lua User Function",
    " if do or in for and not end nil else true then while break false local until return repeat elseif function " };

static Language javascript { "C++ keyword", "JS Core Function", "Kiv JS Object Function",
    " if do or in for int new try xor and var not void this true with else null enum case goto while bitor break catch class "
    "compl"
    " const false throw final or_eq return typeof and_eq bitand delete double extern friend inline not_eq public sizeof static"
    " switch xor_eq continue default instanceof private protected function volatile " };

static Language expressions { "Expr keyword", "Expr Core Function", "Expr User Function",
    " if do or in for xor and not out else while break return continue in1 in2 in3 in4 in5 in6 in7 in8 in9 in10 in11 in12 in13 "
    "in14"
    " in15 in16 in17 in18 in19 out1 out2 out3 out4 out5 out6 out7 out8 out9 out10 out11 out12 out13 out14 out15 out16 out17 out18"
    " out19 ",
    " pi twopi halfpi invpi degtorad radtodeg e ln2 ln10 log10e log2e sqrt2 sqrt1_2"
    " PI TWOPI HALFPI INVPI DEGTORAD RADTODEG E LN2 LN10 LOG10E LOG2E SQRT2 SQRT1_2 " };

static bool contains(std::string_view words, const std::string& word) { return words.find(' ' + word + ' ') != words.npos; }

static bool contains(const std::vector<std::string>& words, const std::string& word)
{
    return std::ranges::find(words, word) != words.end();
}

void syntax_addtoken(t_symbol* syntax, const char* word, int32_t is_users) noexcept
{
    struct {
        std::string_view syntax;
        Language& language;
    } const languages[] = { { ".js", javascript }, { ".expr", expressions }, { ".lua", lua } };
    for (auto& entry : languages)
        if (syntax && word && entry.syntax == syntax->name) {
            auto& words = is_users ? entry.language.user_functions : entry.language.core_functions;
            if (!contains(words, word))
                words.push_back(word);
        }
}

juce::Colour syntax_getdefaultcolour(int type)
{
    return juce::Colour(type >= 0 && type < int(std::size(colours)) ? colours[type] : 0xff000000);
}

namespace {

// An editor looks for each token from the beginning of its line, so a large script in a single line would keep it busy for minutes.
// What stands far to the right is one token without a colour.
class BoundedTokeniser : public juce::CodeTokeniser {
public:
    explicit BoundedTokeniser(std::unique_ptr<juce::CodeTokeniser> tokeniser)
        : m_tokeniser(std::move(tokeniser))
    {
    }
    juce::CodeEditorComponent::ColourScheme getDefaultColourScheme() override { return m_tokeniser->getDefaultColourScheme(); }
    int readNextToken(Source& source) override
    {
        constexpr int most_coloured = 10000, without_colour = -1;
        if (source.getLine() != m_line || source.getPosition() < m_line_start) {
            m_line = source.getLine();
            m_line_start = source.getPosition();
        }
        if (source.getPosition() - m_line_start < most_coloured)
            return m_tokeniser->readNextToken(source);
        source.skipToEndOfLine();
        return without_colour;
    }

private:
    std::unique_ptr<juce::CodeTokeniser> m_tokeniser;
    int m_line = -1, m_line_start = 0;
};

}

static std::unique_ptr<juce::CodeTokeniser> tokeniser_named(std::string_view name)
{
    if (name == ".cpp")
        return std::make_unique<juce::CPlusPlusCodeTokeniser>();
    if (name == ".js")
        return std::make_unique<JSCodeTokeniser>();
    if (name == ".dwixexpr")
        return std::make_unique<ExprCodeTokeniser>();
    if (name == ".lua")
        return std::make_unique<LuaCodeTokeniser>();
    return nullptr;
}

std::unique_ptr<juce::CodeTokeniser> make_tokeniser(t_symbol* syntax)
{
    auto tokeniser = tokeniser_named(syntax ? syntax->name : "");
    return tokeniser ? std::make_unique<BoundedTokeniser>(std::move(tokeniser)) : nullptr;
}

// ---- words -------------------------------------------------------------------------------------------------------------------

juce::CodeEditorComponent::ColourScheme KivCodeTokeniser::getDefaultColourScheme()
{
    const char* types[] = { "Error", "Comment", m_language.keyword_type, "Identifier", "Integer literal", "Float literal",
        "String literal", "Operator", "Bracket", "Punctuation", m_language.core_type, m_language.user_type,
        "Expr Named Constant" };
    juce::CodeEditorComponent::ColourScheme scheme;
    for (int i = 0; i < (m_language.constants.empty() ? int(CONSTANT) : int(std::size(types))); ++i)
        scheme.set(types[i], syntax_getdefaultcolour(i));
    return scheme;
}

static bool begins_word(juce::juce_wchar c) { return juce::CharacterFunctions::isLetter(c) || c == '_' || c == '@'; }

int KivCodeTokeniser::readWord(Source& source) const
{
    constexpr int longest = 16;
    int length = 0;
    std::string word;
    for (auto c = source.peekNextChar(); begins_word(c) || juce::CharacterFunctions::isDigit(c); c = source.peekNextChar()) {
        if (++length <= longest)
            word += juce::String::charToString(c).toStdString();
        source.skip();
    }
    if (length > longest)
        return IDENTIFIER;
    if (length > 1 && contains(m_language.keywords, word))
        return KEYWORD;
    if (contains(m_language.constants, word))
        return CONSTANT;
    if (length == 1)
        return IDENTIFIER;
    return contains(m_language.core_functions, word) ? CORE : contains(m_language.user_functions, word) ? USER : IDENTIFIER;
}

static int read_number(Source& source)
{
    int type = Reading::parseNumber(source);
    return type == juce::CPlusPlusCodeTokeniser::tokenType_float  ? FLOAT
        : type == juce::CPlusPlusCodeTokeniser::tokenType_integer ? INTEGER
                                                                  : ERROR;
}

static int skip(Source& source, TokenType type)
{
    source.skip();
    return type;
}

// ---- scripts and expressions -------------------------------------------------------------------------------------------------

JSCodeTokeniser::JSCodeTokeniser()
    : KivCodeTokeniser(javascript)
{
}

ExprCodeTokeniser::ExprCodeTokeniser()
    : JSCodeTokeniser(expressions)
{
}

static int read_slash(Source& source)
{
    source.skip();
    switch (source.peekNextChar()) {
    case '=': return skip(source, OPERATOR);
    case '/': source.skipToEndOfLine(); return COMMENT;
    case '*':
        source.skip();
        Reading::skipComment(source);
        return COMMENT;
    default: return OPERATOR;
    }
}

int JSCodeTokeniser::readNextToken(Source& source)
{
    source.skipWhitespace();
    auto c = source.peekNextChar();
    if (begins_word(c))
        return readWord(source);
    switch (c) {
    case '"':
    case '\'': Reading::skipQuotedString(source); return STRING;
    case '(':
    case ')':
    case '[':
    case ']':
    case '{':
    case '}': return skip(source, BRACKET);
    case ',':
    case ':':
    case ';': return skip(source, PUNCTUATION);
    case '/': return read_slash(source);
    case '?':
    case '~': return skip(source, OPERATOR);
    case '!':
    case '%':
    case '*':
    case '=':
        source.skip();
        Reading::skipIfNextCharMatches(source, '=');
        return OPERATOR;
    case '&':
    case '<':
    case '>':
    case '^':
    case '|':
        source.skip();
        Reading::skipIfNextCharMatches(source, c);
        Reading::skipIfNextCharMatches(source, '=');
        return OPERATOR;
    }
    if (int type = read_number(source); type != ERROR)      // also .5 and -1
        return type;
    source.skip();
    if (c == '+' || c == '-')
        Reading::skipIfNextCharMatches(source, c, '=');
    return c == '+' || c == '-' ? OPERATOR : c == '.' ? PUNCTUATION : ERROR;
}

// ---- Lua ---------------------------------------------------------------------------------------------------------------------

LuaCodeTokeniser::LuaCodeTokeniser()
    : KivCodeTokeniser(lua)
{
}

// Skips a long text from [==[ to ]==], with the same number of signs in both. False when the second bracket is missing.
static bool skip_long_text(Source& source)
{
    source.skip();
    int level = 0;
    for (; source.peekNextChar() == '='; source.skip())
        ++level;
    if (source.peekNextChar() != '[')
        return false;
    source.skip();
    for (int signs = -1; !source.isEOF();) {      // since the last closing bracket
        auto c = source.nextChar();
        if (c == ']' && signs == level)
            break;
        signs = c == ']' ? 0 : c == '=' && signs >= 0 ? signs + 1 : -1;
    }
    return true;
}

static int read_lua_comment(Source& source)
{
    if (source.peekNextChar() != '[' || !skip_long_text(source))
        source.skipToEndOfLine();
    return COMMENT;
}

int LuaCodeTokeniser::readNextToken(Source& source)
{
    source.skipWhitespace();
    auto c = source.peekNextChar();
    if (begins_word(c))
        return readWord(source);
    switch (c) {
    case '"':
    case '\'': Reading::skipQuotedString(source); return STRING;
    case '(':
    case ')':
    case ']':
    case '{':
    case '}': return skip(source, BRACKET);
    case ',':
    case ':':
    case ';': return skip(source, PUNCTUATION);
    case '#':
    case '%':
    case '*':
    case '+':
    case '/':
    case '^': return skip(source, OPERATOR);
    case '<':
    case '=':
    case '>':
        source.skip();
        Reading::skipIfNextCharMatches(source, '=');
        return OPERATOR;
    case '~': source.skip(); return source.peekNextChar() == '=' ? skip(source, OPERATOR) : ERROR;
    case '[': {
        auto next = source;
        next.skip();
        if (next.peekNextChar() != '[' && next.peekNextChar() != '=')
            return skip(source, BRACKET);
        return skip_long_text(source) ? STRING : ERROR;
    }
    }
    if (int type = read_number(source); type != ERROR)      // also .5 and -1
        return type;
    source.skip();
    if (c == '-') {
        if (source.peekNextChar() != '-')
            return OPERATOR;
        source.skip();
        return read_lua_comment(source);
    }
    if (c != '.')
        return ERROR;
    int points = 1;
    for (; points < 3 && source.peekNextChar() == '.'; source.skip())
        ++points;
    return points == 2 ? OPERATOR : PUNCTUATION;
}
