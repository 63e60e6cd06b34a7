#include "graphics/text/font.h"

struct t_jtextlayout {
    juce::GlyphArrangement glyphs;
    juce::Font font;
    t_jrgba color = { 0, 0, 0, 1 };
};

namespace {

// JUCE caches the shapes of small letters, but would make a table as large as a large letter.
constexpr float largest_kept_letter = 256;

juce::Path outline_of(const juce::GlyphArrangement& text, const juce::Font& font)
{
    juce::Path outline;
    text.createPath(outline);
    float line = font.getDescent() * 0.3f;
    for (auto& glyph : text)
        if (font.isUnderlined())
            outline.addRectangle(glyph.getLeft(), glyph.getBaselineY() + 2 * line, glyph.getRight() - glyph.getLeft(), line);
    return outline;
}

// One line from the current point on, and where it ends. The current point moves there.
struct Line {
    juce::GlyphArrangement glyphs;
    double x, y;

    Line(const t_jgraphics* g, const char* text)
    {
        jgraphics_get_current_point(g, &x, &y);
        glyphs.addLineOfText(g->state.font, text_of(text), float(x), float(y));
    }
    void move_to_end(t_jgraphics* g) const { jgraphics_move_to(g, x + glyphs.getBoundingBox(0, -1, true).getWidth(), y); }
};

}

void t_jgraphics::draw_text(const juce::GlyphArrangement& text, const juce::Font& font, const juce::Colour* color)
{
    auto* target = prepare_source(1);
    if (!target || text.getNumGlyphs() == 0)
        return;
    if (color)
        target->setColour(*color);

    auto m = state.to_device();
    bool is_upright = m.mat01 == 0 && m.mat10 == 0 && m.mat00 > 0 && m.mat11 > 0;
    bool is_plain = color || !state.pattern;
    bool is_large = font.getHeight() * std::max(m.mat00, m.mat11) > largest_kept_letter;
    bool is_near = std::all_of(text.begin(), text.end(), [&](auto& glyph) {
        return is_within_reach({ glyph.getLeft() * m.mat00 + m.mat02, glyph.getBaselineY() * m.mat11 + m.mat12 });
    });
    if (!is_upright || !is_plain || is_large || !is_near) {
        juce::Path copy, outline = outline_of(text, font);
        auto& near = path_within_reach(outline, m, copy);
        target->fillPath(near, m);
    } else if (m.isOnlyTranslation()) {
        text.draw(*target, m);
    } else {
        target->saveState();
        target->addTransform(m);
        text.draw(*target);
        target->restoreState();
    }
}

void jgraphics_show_text(t_jgraphics* g, const char* text) noexcept
{
    if (!g || !text)
        return;
    Line line(g, text);
    g->draw_text(line.glyphs, g->state.font);
    line.move_to_end(g);
}

void jgraphics_text_path(t_jgraphics* g, const char* text)
{
    if (!g || !text)
        return;
    Line line(g, text);
    g->append(outline_of(line.glyphs, g->state.font));
    line.move_to_end(g);
}

t_jtextlayout* jtextlayout_create() noexcept { return new t_jtextlayout; }
t_jtextlayout* jtextlayout_withbgcolor(t_jgraphics*, const t_jrgba*) noexcept { return jtextlayout_create(); }
void jtextlayout_destroy(t_jtextlayout* layout) noexcept { delete layout; }

void jtextlayout_set(t_jtextlayout* layout, const char* text, const t_jfont* font, double x, double y, double width,
    double height, int32_t justification, int32_t flags) noexcept
{
    if (!layout)
        return;
    auto& glyphs = layout->glyphs;
    glyphs.clear();
    if (!text || !font || width == 0 || height == 0 || !are_finite(x, y, width, height))
        return;

    layout->font = font->font;
    justification &= 0x7f;
    bool is_one_line = flags & LAYOUT_ONE_LINE;
    bool is_placed_later = justification & (JUSTIFY_BOTTOM | JUSTIFY_MIDDLE | JUSTIFY_SPREAD);
    auto left = within_reach(float(jgraphics_round(x))), top = within_reach(float(jgraphics_round(y)));
    auto w = within_reach(float(width)), h = within_reach(float(height));
    float baseline = is_placed_later ? 0.0f : within_reach(float(jgraphics_round(y + font->font.getAscent())));

    if (is_one_line)
        glyphs.addCurtailedLineOfText(
            font->font, text_of(text), left, baseline, w, (flags & LAYOUT_ONE_LINE_ELLIPSIS) == LAYOUT_ONE_LINE_ELLIPSIS);
    else
        add_wrapped_text(glyphs, font->font, text, left, baseline, w, justification);
    if (is_placed_later || (is_one_line && justification > JUSTIFY_LEFT))
        glyphs.justifyGlyphs(0, glyphs.getNumGlyphs(), left, top, w, h, justification);
}

void jtextlayout_settextcolor(t_jtextlayout* layout, const t_jrgba* color) noexcept
{
    if (layout && color)
        layout->color = *color;
}

void jtextlayout_draw(t_jtextlayout* layout, t_jgraphics* g) noexcept
{
    if (!layout || !g)
        return;
    auto color = g->state.adjusted(layout->color);
    g->draw_text(layout->glyphs, layout->font, &color);
}

void jtextlayout_measuretext(const t_jtextlayout* layout, int32_t startindex, int32_t count, int32_t includewhitespace,
    double* width, double* height, int32_t* numlines) noexcept
{
    if (!layout)
        return;
    int length = layout->glyphs.getNumGlyphs(), start = std::clamp(startindex, 0, length);
    auto box = layout->glyphs.getBoundingBox(start, count < 0 ? -1 : std::min(count, length - start), includewhitespace);
    if (width)
        *width = box.getWidth();
    if (height)
        *height = box.getHeight();
    if (numlines)
        *numlines = count_lines(layout->glyphs);
}

int32_t jtextlayout_getnumchars(const t_jtextlayout* layout) noexcept { return layout ? layout->glyphs.getNumGlyphs() : 0; }

static const juce::PositionedGlyph* glyph_at(const t_jtextlayout* layout, int32_t index)
{
    return layout && index >= 0 && index < layout->glyphs.getNumGlyphs() ? layout->glyphs.begin() + index : nullptr;
}

int32_t jtextlayout_getchar(const t_jtextlayout* layout, int32_t index, uint16_t* uni) noexcept
{
    auto* glyph = glyph_at(layout, index);
    if (!glyph || !uni)
        return -1;
    *uni = static_cast<uint16_t>(glyph->getCharacter());
    return 0;
}

int32_t jtextlayout_getcharbox(const t_jtextlayout* layout, int32_t index, t_rect* rect) noexcept
{
    auto* glyph = glyph_at(layout, index);
    if (!glyph || !rect)
        return -1;
    auto box = glyph->getBounds();
    *rect = { box.getX(), box.getY(), box.getWidth(), box.getHeight() };
    return 0;
}
