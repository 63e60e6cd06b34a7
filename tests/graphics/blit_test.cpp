#include "graphics/drawing/blit.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

// Runs of clear, opaque and translucent pixels.
juce::Image speckled(int width, int height, int seed)
{
    juce::Image image(juce::Image::ARGB, width, height, true);
    juce::Random random(seed);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            float opacities[] = { 0, 1, random.nextFloat() };
            image.setPixelAt(x, y, juce::Colour(juce::uint32(random.nextInt())).withAlpha(opacities[(x + y) / 3 % 3]));
        }
    return image;
}

TEST(Blit, GivesThePixelsThatJuceWould)
{
    const std::function<void(juce::Graphics&)> settings[] = {
        [](auto&) {},
        [](auto& g) { g.setOrigin(7, -3); },
        [](auto& g) {
            g.excludeClipRegion({ 5, 4, 6, 5 });
        },
        [](auto& g) { g.reduceClipRegion(50, 50, 1, 1); },
        [](auto& g) { g.setOpacity(0.5f); },
        [](auto& g) { g.addTransform(juce::AffineTransform::scale(1.5f)); },
    };
    auto picture = speckled(21, 11, 1);
    for (auto& set_up : settings)
        for (juce::Point place : { juce::Point(2, 3), juce::Point(-4, -2), juce::Point(20, 15), juce::Point(90, 0) }) {
            auto ours = speckled(30, 20, 2), theirs = ours.createCopy();
            juce::Graphics our_graphics(ours), their_graphics(theirs);
            set_up(our_graphics);
            set_up(their_graphics);
            blit(our_graphics, picture, place);
            their_graphics.drawImageAt(picture, place.x, place.y);
            for (int i = 0; i < 30 * 20; ++i)
                ASSERT_EQ(ours.getPixelAt(i % 30, i / 30), theirs.getPixelAt(i % 30, i / 30))
                    << "setting " << &set_up - settings << " at " << place.toString() << ", pixel " << i;
        }
}

}
