#include "graphics/drawing/blit.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace {

using RendererState = juce::RenderingHelpers::SoftwareRendererSavedState;

// JUCE shows the renderer's image and clip only to classes derived from it.
struct Renderer : juce::LowLevelGraphicsSoftwareRenderer {
    static RendererState* stateOf(juce::Graphics& graphics)
    {
        auto* renderer = dynamic_cast<LowLevelGraphicsSoftwareRenderer*>(&graphics.getInternalContext());
        return renderer ? &*(renderer->*&Renderer::stack) : nullptr;
    }
};

// Four pixels, and the same bytes in pairs.
using Pixels = uint32_t __attribute__((vector_size(16)));
using Pairs = uint16_t __attribute__((vector_size(16)));

// The arithmetic of JUCE's PixelARGB::blend, for the even bytes and then the odd ones.
Pixels blended(Pixels below, Pixels above)
{
    Pixels rest = 256 - (above >> 24);
    auto mix = [weight = Pairs(rest | rest << 16)](Pairs old_bytes, Pairs new_bytes) {
        Pairs sum = new_bytes + (old_bytes * weight >> 8);
        return (sum | -(sum >> 8)) & 0xFF;      // 255 at most
    };
    return Pixels(mix(Pairs(below) & 0xFF, Pairs(above) & 0xFF) | mix(Pairs(below) >> 8, Pairs(above) >> 8) << 8);
}

void blend_line(uint8_t* to, const uint8_t* from, int width)
{
    for (; width >= 4; width -= 4, to += sizeof(Pixels), from += sizeof(Pixels)) {
        Pixels below, above;
        std::memcpy(&below, to, sizeof below);
        std::memcpy(&above, from, sizeof above);
        below = blended(below, above);
        std::memcpy(to, &below, sizeof below);
    }
    for (int x = 0; x < width; ++x)
        reinterpret_cast<juce::PixelARGB*>(to)[x].blend(reinterpret_cast<const juce::PixelARGB*>(from)[x]);
}

// A window's many small pictures don't stay in the processor's cache, and are too short for it to read ahead by itself.
void prefetch(const juce::Image::BitmapData& picture)
{
    constexpr size_t cache_line = 64, most = 8192;
    for (size_t i = 0; i < std::min(picture.size, most); i += cache_line)
        __builtin_prefetch(picture.data + i);
}

}

void blit(juce::Graphics& target, const juce::Image& image, juce::Point<int> place)
{
    auto* state = Renderer::stateOf(target);
    auto* clip = state ? dynamic_cast<RendererState::RectangleListRegionType*>(state->clip.get()) : nullptr;
    if (!clip || !state->transform.isOnlyTranslated || !state->fillType.colour.isOpaque() || !image.isARGB()
        || !state->image.isARGB() || image == state->image)
        return target.drawImageAt(image, place.x, place.y);

    auto area = image.getBounds() + place + state->transform.offset;
    juce::Image::BitmapData from(image, juce::Image::BitmapData::readOnly), to(state->image, juce::Image::BitmapData::readWrite);
    prefetch(from);
    for (auto& piece : clip->clip) {
        auto part = piece.getIntersection(area).getIntersection({ to.width, to.height });
        for (int y = part.getY(); y < part.getBottom(); ++y)
            blend_line(to.getPixelPointer(part.getX(), y), from.getPixelPointer(part.getX() - area.getX(), y - area.getY()),
                part.getWidth());
    }
}
