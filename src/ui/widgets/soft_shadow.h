// A shadow below a component of any size. JUCE blurs a picture by its rows and columns, and writes beyond the end of one that is
// less than three pixels wide or high, as the marks of a patcher become when it is zoomed out. Such a picture gets no shadow.
#pragma once

#include <juce_graphics/juce_graphics.h>

struct SoftShadow : juce::DropShadowEffect {
    void applyEffect(juce::Image& picture, juce::Graphics& g, float scale, float alpha) override
    {
        constexpr int least_side = 3;
        if (std::min(picture.getWidth(), picture.getHeight()) >= least_side)
            return DropShadowEffect::applyEffect(picture, g, scale, alpha);
        g.setOpacity(alpha);
        g.drawImageAt(picture, 0, 0);
    }
};
