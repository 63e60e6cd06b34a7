// One icon of the palette: a picture with a caption below it, in a cell of the grid.
#pragma once

#include <juce_graphics/juce_graphics.h>

#include "patcher/classes/object_data.h"

// The parts of a cell as fractions of its width or height, the same for all palettes. The message "params" sets them in this order.
struct IconProportions {
    float picture = 0.61f;
    float caption = 0.235f;
    float unused = 0.175f;
    float top_margin = 0.11f;
    float gap = 0.04f;
    float caption_highlight = 0.06f;
    float picture_highlight = 0.09f;
};
inline IconProportions icon_proportions;

class IconCell {
public:
    IconCell(const ObjectEntry& entry, juce::Rectangle<int> cell, bool is_selected);

    bool contains(juce::Point<float> point) const { return m_picture.contains(point) || m_caption.contains(point); }
    void paint(juce::Graphics& g) const;

private:
    void paint_highlight(juce::Graphics& g) const;
    void paint_badge(juce::Graphics& g) const;

    const ObjectEntry& m_entry;
    bool m_is_selected;
    float m_width;
    juce::Font m_font;
    juce::Rectangle<float> m_picture, m_caption;
};
