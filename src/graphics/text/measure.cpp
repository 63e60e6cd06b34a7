#include "graphics/text/font.h"

#include <mutex>

namespace {

struct Measure {
    float width;
    float height;
    int lines;
};

// Everything that a measure depends on. Text on one line is measured at height 1, for all sizes at once.
struct Question {
    const juce::Typeface* typeface;
    float font_height;
    float wrap_width;
    bool with_spaces;
    std::string_view text;

    size_t hash() const
    {
        size_t h = std::hash<std::string_view>()(text) ^ reinterpret_cast<size_t>(typeface) >> 4;
        return h * 31 + std::hash<float>()(font_height) + 17 * std::hash<float>()(wrap_width) + with_spaces;
    }
    bool operator==(const Question&) const = default;
};

// A cache of the latest measures. Each has one slot, and a newer one takes that over.
class Measures {
public:
    template<class Compute> Measure get(const Question& question, Compute compute)
    {
        if (question.text.size() > longest_text)
            return compute();
        auto& place = m_places[question.hash() % std::size(m_places)];
        {
            std::lock_guard lock(m_mutex);
            if (place.question == question)
                return place.measure;
        }
        auto measure = compute();
        std::lock_guard lock(m_mutex);
        place.text = question.text;
        place.question = question;
        place.question.text = place.text;
        place.measure = measure;
        return measure;
    }

private:
    static constexpr size_t longest_text = 4096;

    struct Place {
        std::string text;
        Question question = {};
        Measure measure;
    };

    std::mutex m_mutex;
    Place m_places[1021];
};

Measures& measures()
{
    static auto& measures = *new Measures;
    return measures;
}

}

void add_wrapped_text(juce::GlyphArrangement& glyphs, const juce::Font& font, const char* text, float x, float baseline,
    float width, juce::Justification justification)
{
    juce::GlyphArrangement line;
    bool has_room = width >= 2 * font.getHeight();      // hardly a letter is wider than that
    if (!has_room) {
        line.addLineOfText(font, text_of(text), x, baseline);
        has_room = std::all_of(line.begin(), line.end(),
            [&](auto& letter) { return letter.isWhitespace() || letter.getRight() - letter.getLeft() <= width; });
    }
    if (has_room)
        return glyphs.addJustifiedText(font, text_of(text), x, baseline, width, justification);

    for (int first = 0, end; first < line.getNumGlyphs(); first = end, baseline += font.getHeight()) {
        auto is_space = [&](int i) { return line.getGlyph(i).isWhitespace(); };
        for (end = first; end < line.getNumGlyphs() && (!is_space(end) || end == first); end++) { }
        float word_width = line.getBoundingBox(first, end - first, false).getWidth();
        while (end < line.getNumGlyphs() && is_space(end))
            end++;
        float room = width - word_width;
        float shift = justification.testFlags(juce::Justification::horizontallyCentred) ? room / 2
            : justification.testFlags(juce::Justification::right)                       ? room
                                                                                        : 0;
        line.moveRangeOfGlyphs(
            first, end - first, x + shift - line.getGlyph(first).getLeft(), baseline - line.getGlyph(first).getBaselineY());
    }
    glyphs.addGlyphArrangement(line);
}

int count_lines(const juce::GlyphArrangement& glyphs)
{
    int lines = 0;
    const juce::PositionedGlyph* last = nullptr;
    for (auto& glyph : glyphs) {
        lines += !last || glyph.getBaselineY() != last->getBaselineY();
        last = &glyph;
    }
    return lines;
}

void measure_text(const juce::Font& font, const char* text, double* width, double* height)
{
    if (height)
        *height = font.getHeight();
    if (!width || !text)
        return;
    auto typeface = font.getTypefacePtr();
    auto measure = measures().get({ typeface.get(), 1.0f, 0.0f, true, text }, [&] {
        return Measure { typeface->getStringWidth(text_of(text)), 1.0f, 1 };
    });
    *width = measure.width * font.getHeight();
}

void measure_wrapped_text(
    const juce::Font& font, const char* text, double wrap_width, bool with_spaces, double* width, double* height, int32_t* lines)
{
    Measure measure = {};
    if (text && wrap_width != 0 && !std::isnan(wrap_width)) {
        float wrap = within_reach(static_cast<float>(wrap_width));
        measure = measures().get({ font.getTypefacePtr().get(), font.getHeight(), wrap, with_spaces, text }, [&] {
            juce::GlyphArrangement glyphs;
            add_wrapped_text(glyphs, font, text, 0, float(jgraphics_round(font.getAscent())), wrap, juce::Justification::left);
            auto box = glyphs.getBoundingBox(0, -1, with_spaces);
            return Measure { box.getWidth(), box.getHeight(), count_lines(glyphs) };
        });
    }
    if (width)
        *width = measure.width;
    if (height)
        *height = measure.height;
    if (lines)
        *lines = measure.lines;
}
