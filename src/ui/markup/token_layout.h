// Text in several fonts and colours, split into tokens (words, whitespace, line breaks) and wrapped between them. Unlike JUCE's
// TextLayout it can say which token lies at a point. A new token has no place until the next call of lay_out.
#pragma once

#include <juce_graphics/juce_graphics.h>

#include <vector>

class TokenLayout {
public:
    enum class Kind { WORD, SPACE, LINE_BREAK };

    struct Token {
        juce::String text;
        Kind kind;
        juce::Font font;
        juce::Colour colour;      // transparent black: the token has none of its own
        float width;
        juce::Rectangle<float> area;      // as tall as the token's line
        float baseline = 0;
    };

    void clear();

    // In an underlined font spaces belong to the words, so that the line runs on below them. Every character from 256 up is a
    // token of its own, since many scripts have no spaces to wrap at.
    void append(const juce::String& text, const juce::Font& font, juce::Colour colour);

    void lay_out(int width, juce::Justification justification);      // only the horizontal flags count

    const std::vector<Token>& tokens() const { return m_tokens; }
    int size() const { return int(m_tokens.size()); }
    int height() const { return m_height; }
    int token_at(juce::Point<float> point) const;      // the first whose area holds the point, edges included; -1 for none

    void draw(juce::Graphics& g, juce::Point<float> origin, juce::Colour default_colour) const;

private:
    size_t end_of_line(size_t first, float width) const;
    float place_line(size_t first, size_t end, float top, float width, juce::Justification justification);

    std::vector<Token> m_tokens;
    size_t m_placed = 0;      // the number of tokens that the last lay_out saw
    int m_height = 0;
};
