#include "ui/markup/token_layout.h"

#include <algorithm>
#include <span>

#include "graphics/drawing/convert.h"

using Kind = TokenLayout::Kind;

static Kind kind_of_character(juce::juce_wchar c, bool is_underlined)
{
    if (c == '\r' || c == '\n')
        return Kind::LINE_BREAK;
    return juce::CharacterFunctions::isWhitespace(c) && !(is_underlined && c == ' ') ? Kind::SPACE : Kind::WORD;
}

// Moves behind the token that begins here, and returns its kind.
static Kind skip_token(juce::String::CharPointerType& text, bool is_underlined)
{
    constexpr juce::juce_wchar first_lone = 256;
    auto first = text.getAndAdvance();
    auto kind = kind_of_character(first, is_underlined);
    if (first == '\r' && *text == '\n')
        ++text;
    if (kind == Kind::LINE_BREAK || first >= first_lone)
        return kind;
    while (!text.isEmpty() && *text < first_lone && kind_of_character(*text, is_underlined) == kind)
        ++text;
    return kind;
}

void TokenLayout::clear()
{
    m_tokens.clear();
    m_placed = 0;
    m_height = 0;
}

void TokenLayout::append(const juce::String& text, const juce::Font& font, juce::Colour colour)
{
    for (auto next = text.getCharPointer(); !next.isEmpty();) {
        auto start = next;
        auto kind = skip_token(next, font.isUnderlined());
        juce::String token(start, next);
        m_tokens.push_back({ token, kind, font, colour, kind == Kind::LINE_BREAK ? 0 : font.getStringWidthFloat(token) });
    }
}

// ---- wrapping -------------------------------------------------------------------------------------------------------------

// A line ends behind a line break, or before the first word that doesn't fit. Whitespace may hang over its end.
size_t TokenLayout::end_of_line(size_t first, float width) const
{
    float x = 0;
    for (size_t i = first; i < m_tokens.size(); ++i) {
        auto& token = m_tokens[i];
        if (token.kind == Kind::LINE_BREAK)
            return i + 1;
        x += token.width;
        if (token.kind == Kind::WORD && x > width && i > first)
            return i;
    }
    return m_tokens.size();
}

// Puts the tokens of a line on one baseline, and returns the line's height.
float TokenLayout::place_line(size_t first, size_t end, float top, float width, juce::Justification justification)
{
    auto line = std::span(m_tokens).subspan(first, end - first);
    float ascent = 0, descent = 0, length = 0, visible_length = 0;
    for (auto& token : line) {
        ascent = std::max(ascent, token.font.getAscent());
        descent = std::max(descent, token.font.getDescent());
        length += token.width;
        if (token.kind == Kind::WORD)
            visible_length = length;
    }
    float spare = std::max(0.0f, width - visible_length), height = std::round(ascent + descent);
    float x = justification.testFlags(juce::Justification::horizontallyCentred) ? spare / 2
        : justification.testFlags(juce::Justification::right)                   ? spare
                                                                                : 0;
    for (auto& token : line) {
        token.area = { x, top, token.width, height };
        token.baseline = top + std::round(ascent);
        x += token.width;
    }
    return height;
}

void TokenLayout::lay_out(int width, juce::Justification justification)
{
    float top = 0;
    for (size_t first = 0, end; first < m_tokens.size(); first = end) {
        end = end_of_line(first, float(width));
        top = within_reach(top + place_line(first, end, top, float(width), justification));
    }
    m_placed = m_tokens.size();
    m_height = int(top);
}

// ---- finding and drawing --------------------------------------------------------------------------------------------------

// The tokens of the lines that touch a range of heights.
static std::span<const TokenLayout::Token> tokens_between(std::span<const TokenLayout::Token> tokens, float top, float bottom)
{
    auto first = std::partition_point(tokens.begin(), tokens.end(), [=](auto& token) { return token.area.getBottom() < top; });
    return { first, std::partition_point(first, tokens.end(), [=](auto& token) { return token.area.getY() <= bottom; }) };
}

int TokenLayout::token_at(juce::Point<float> point) const
{
    for (auto& token : tokens_between({ m_tokens.data(), m_placed }, point.y, point.y))
        if (point.x >= token.area.getX() && point.x <= token.area.getRight())
            return int(&token - m_tokens.data());
    return -1;
}

void TokenLayout::draw(juce::Graphics& g, juce::Point<float> origin, juce::Colour default_colour) const
{
    constexpr float overhang = 2;      // accents and underlines may reach a little beyond their line
    auto visible = (g.getClipBounds().toFloat() - origin).expanded(overhang);
    juce::GlyphArrangement glyphs;
    for (auto& token : tokens_between({ m_tokens.data(), m_placed }, visible.getY(), visible.getBottom())) {
        if (token.kind != Kind::WORD)
            continue;
        g.setColour(token.colour == juce::Colours::transparentBlack ? default_colour : token.colour);
        glyphs.clear();
        float x = token.area.getX();
        glyphs.addCurtailedLineOfText(token.font, token.text, origin.x + x, origin.y + token.baseline,
            visible.getRight() - x + 2 * token.font.getHeight(), false);
        glyphs.draw(g);
    }
}
