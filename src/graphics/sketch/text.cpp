// Text on a sketch. It is drawn into the bitmap, not by OpenGL: upright, in the current colour, at the pixel under the pen.

#include "core/base/post.h"
#include "graphics/drawing/convert.h"
#include "graphics/sketch/sketch.h"
#include "graphics/text/typeface.h"

namespace {

// A line of text in the sketch's font, measured in pixels of the bitmap.
class Label {
public:
    Label(const Sketch& x, std::string_view text)
        : m_typeface(find_typeface(text_of(x.font).substring(0, longest_font_name), false, false))
    {
        float letter_size = std::trunc(std::min(x.font_size * float(x.scale()), largest_letter));
        m_line_height = letter_size / m_typeface->getHeightToPointsFactor();
        m_typeface->getGlyphPositions(text_of(text), m_glyphs, m_positions);
    }

    int64_t width() const { return std::llround(m_positions.getLast() * m_line_height); }
    int64_t height() const { return std::llround(m_line_height); }

    // `bottom` is that of the line, below the descenders.
    void draw(Canvas& canvas, int64_t left, int64_t bottom, const Rgba& color) const
    {
        auto bounds = canvas.bitmap().bounds();
        auto path = outline(double(left), double(bottom - std::llround(m_typeface->getDescent() * m_line_height)), bounds);
        auto box = path.getBounds().getSmallestIntegerContainer();
        auto area = bounds.within({ box.getX(), box.getY(), box.getRight(), box.getBottom() });
        if (area.is_empty())
            return;
        juce::Image mask(juce::Image::SingleChannel, int(area.width()), int(area.height()), true, juce::SoftwareImageType());
        juce::Graphics(mask).fillPath(path, juce::AffineTransform::translation(float(-area.left), float(-area.top)));

        juce::Image::BitmapData coverage(mask, juce::Image::BitmapData::readOnly);
        const uint8_t ink[] = { byte_of(color[2]), byte_of(color[1]), byte_of(color[0]) };
        auto& bitmap = canvas.edit_colors(area);
        for (int y = 0; y < coverage.height; y++)
            for (int x = 0; x < coverage.width; x++) {
                int weight = *coverage.getPixelPointer(x, y);
                auto* pixel = bitmap.at(area.left + x, area.top + y);
                for (int channel = 0; weight > 0 && channel < ALPHA; channel++)
                    pixel[channel] = uint8_t((ink[channel] * weight + pixel[channel] * (255 - weight) + 127) / 255);
            }
    }

private:
    static constexpr int longest_font_name = 31;
    static constexpr float largest_letter = farthest / 16;      // so that a letter that touches the bitmap is within reach

    // The letters that touch the bitmap.
    juce::Path outline(double left, double baseline, const Area& bounds) const
    {
        juce::Path line, letter;
        for (int i = 0; i < m_glyphs.size(); i++) {
            m_typeface->getOutlineForGlyph(m_glyphs[i], letter);
            auto place = juce::AffineTransform::scale(m_line_height)
                             .translated(float(left + double(m_positions[i]) * m_line_height), float(baseline));
            if (letter.getBoundsTransformed(place).intersects(juce::Rectangle(float(bounds.right), float(bounds.bottom))))
                line.addPath(letter, place);
        }
        return line;
    }

    KivTypeface* m_typeface;
    float m_line_height;
    juce::Array<int> m_glyphs;
    juce::Array<float> m_positions;      // in a line of height 1; one more than the glyphs
};

void draw_text(Sketch& x, Arguments a)
{
    x.primitive.end(*x.canvas);
    CurrentContext current(x.context());
    if (!current)
        return;
    Rgba color = {};
    glGetFloatv(GL_CURRENT_COLOR, color.data());
    Label label(x, a.word(0));
    auto place = world_to_screen(x, x.pen).value_or(Vector {});
    int64_t left = truncated(place[0] * float(x.scale())), bottom = truncated(place[1] * float(x.scale()));

    if (x.horizontal_alignment == "right")
        left -= label.width();
    else if (x.horizontal_alignment == "center")
        left -= label.width() / 2;
    else
        place[0] += float(label.width()) / float(x.scale());
    if (x.vertical_alignment == "top")
        bottom += label.height();
    else if (x.vertical_alignment == "center")
        bottom += label.height() / 2;

    label.draw(*x.canvas, left, bottom, color);
    x.pen = screen_to_world(x, place).value_or(Vector {});
}

int32_t get_text_info(Sketch& x, Arguments a, t_atom* answer)
{
    constexpr size_t longest_text = 1023;
    Label label(x, cut_text(a.word(0), longest_text));
    return answer_list(answer, saturated(label.width() / x.scale()), saturated(label.height() / x.scale()));
}

void set_font(Sketch& x, Arguments a)
{
    auto name = a.word(0, "Sans Serif");
    x.font = name == "Sans Serif" ? "Arial" : name;
}

void set_font_size(Sketch& x, Arguments a)
{
    float size = a.number(0, 9);
    x.font_size = size > 1 ? size : 1;
}

void set_alignment(Sketch& x, Arguments a)
{
    if (a.has(0))
        x.horizontal_alignment = a.word(0);
    if (a.has(1))
        x.vertical_alignment = a.word(1);
}

constexpr SketchMessage messages[] = {
    { "text", Needs::canvas, draw_text },
    { "textalign", Needs::nothing, set_alignment },
    { "font", Needs::nothing, set_font },
    { "fontsize", Needs::nothing, set_font_size },
};

constexpr SketchQuery queries[] = { { "gettextinfo", get_text_info } };

}

std::span<const SketchMessage> sketch_text_messages() { return messages; }
std::span<const SketchQuery> sketch_text_queries() { return queries; }
