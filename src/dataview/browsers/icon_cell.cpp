#include "dataview/browsers/icon_cell.h"

#include <unordered_map>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "graphics/images/svg.h"
#include "graphics/text/typeface.h"
#include "ui/look/look_and_feel.h"

// A picture that is missing or damaged isn't looked for again with every paint.
static juce::Drawable* drawing_named(t_symbol* name)
{
    static auto& drawings = *new std::unordered_map<t_symbol*, juce::Drawable*>;
    auto [place, is_new] = drawings.try_emplace(name);
    if (is_new)
        place->second = jsvg_getcached(name);
    return place->second;
}

// A drawing is placed by its page, not by what is drawn on it, so that all icons have one scale.
static void draw_page(juce::Graphics& g, const juce::Drawable& drawing, juce::Rectangle<float> area, juce::RectanglePlacement how)
{
    auto* composite = dynamic_cast<const juce::DrawableComposite*>(&drawing);
    drawing.draw(g, 1, how.getTransformToFit(composite ? composite->getContentArea() : drawing.getDrawableBounds(), area));
}

IconCell::IconCell(const ObjectEntry& entry, juce::Rectangle<int> cell, bool is_selected)
    : m_entry(entry)
    , m_is_selected(is_selected)
    , m_width(float(cell.getWidth()))
    , m_font(make_font("Arial", true, false, icon_proportions.caption * float(cell.getHeight())))
{
    constexpr float widest_caption = 0.95f, narrowest_letters = 0.75f;
    auto& parts = icon_proportions;
    auto area = cell.toFloat();
    float side = parts.picture * m_width;
    m_picture = { area.getCentreX() - side / 2, area.getY() + parts.top_margin * area.getHeight(), side, side };
    float width = m_font.getStringWidthFloat(text_of(entry.caption->name));
    if (float widest = widest_caption * m_width; !is_selected && width > widest) {
        m_font.setHorizontalScale(std::max((widest - 1) / width, narrowest_letters));      // what is still too wide is cut off
        width = widest;
    }
    m_caption = { area.getCentreX() - width / 2, m_picture.getBottom() + parts.gap * area.getHeight(), width,
        m_font.getHeight() };
}

void IconCell::paint(juce::Graphics& g) const
{
    if (m_is_selected)
        paint_highlight(g);
    if (auto* drawing = drawing_named(m_entry.picture ? m_entry.picture : sym::newobj_svg))
        draw_page(g, *drawing, m_picture, juce::RectanglePlacement::xMid | juce::RectanglePlacement::yTop);
    g.setColour(m_is_selected ? juce::Colour(169, 236, 0) : grey(60));
    g.setFont(m_font);
    g.drawText(text_of(m_entry.caption->name), m_caption, juce::Justification::centred, false);
    paint_badge(g);
}

void IconCell::paint_highlight(juce::Graphics& g) const
{
    float picture_margin = icon_proportions.picture_highlight * m_width;
    float caption_margin = icon_proportions.caption_highlight * m_width;
    auto picture = m_picture.expanded(picture_margin), caption = m_caption.expanded(caption_margin);
    g.setGradientFill(juce::ColourGradient::vertical(
        juce::Colour(179, 189, 220), picture.getY(), juce::Colour(70, 70, 88), caption.getBottom()));
    g.fillRoundedRectangle(picture, 2 * picture_margin);
    g.fillRoundedRectangle(caption, 2 * caption_margin);
}

void IconCell::paint_badge(juce::Graphics& g) const
{
    auto* name = objdata_getbadgeforobject(m_entry.name);
    auto* drawing = name ? drawing_named(name) : nullptr;
    if (!drawing)
        return;
    float side = m_picture.getWidth(), diameter = 0.35f * side;
    juce::Rectangle<float> circle(m_picture.getX() + 0.65f * side, m_picture.getY(), diameter, diameter);
    g.setColour(juce::Colours::black.withAlpha(0.3f));
    g.fillEllipse(circle.translated(-2, 2));
    g.setColour(juce::Colours::white);
    g.fillEllipse(circle);
    drawing->drawWithin(g, circle.reduced(0.5f), juce::RectanglePlacement::stretchToFit, 1);
}
