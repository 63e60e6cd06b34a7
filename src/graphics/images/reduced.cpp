#include "graphics/images/reduced.h"

#include <algorithm>

// Each pixel is the mean of those that it stands for: two by two, or two in one direction. At an odd edge the last row or column counts
// twice.
static juce::Image half_of(const juce::Image& image, bool is_narrower, bool is_lower)
{
    using Bitmap = juce::Image::BitmapData;
    int step_x = is_narrower ? 2 : 1, step_y = is_lower ? 2 : 1;
    int width = (image.getWidth() + step_x - 1) / step_x, height = (image.getHeight() + step_y - 1) / step_y;
    juce::Image half(image.getFormat(), width, height, false, juce::SoftwareImageType());
    Bitmap from(image, Bitmap::readOnly), to(half, Bitmap::writeOnly);
    for (int y = 0; y < height; ++y) {
        auto* upper = from.getLinePointer(step_y * y);
        auto* lower = from.getLinePointer(std::min(step_y * (y + 1), from.height) - 1);
        auto* target = to.getLinePointer(y);
        for (int x = 0; x < width; ++x, target += to.pixelStride) {
            int left = step_x * x * from.pixelStride, right = (std::min(step_x * (x + 1), from.width) - 1) * from.pixelStride;
            for (int i = 0; i < to.pixelStride; ++i)
                target[i] = uint8_t((upper[left + i] + upper[right + i] + lower[left + i] + lower[right + i] + 2) / 4);
        }
    }
    return half;
}

void ReducedImages::watch(juce::ImagePixelData* source)
{
    if (source == m_source)
        return;
    if (m_source)
        m_source->listeners.remove(this);
    if (source)
        source->listeners.add(this);
    m_source = source;
    m_halves.clear();
}

juce::Image ReducedImages::forSize(const juce::Image& image, int width, int height)
{
    width = std::max(width, 1);
    height = std::max(height, 1);
    auto is_wide = [=](const juce::Image& i) { return i.getWidth() / 2 >= width; };
    auto is_high = [=](const juce::Image& i) { return i.getHeight() / 2 >= height; };
    if (!is_wide(image) && !is_high(image))
        return image;
    std::lock_guard guard(m_lock);
    watch(image.getPixelData());
    auto best = image;
    while (is_wide(best) || is_high(best)) {
        int half_width = is_wide(best) ? (best.getWidth() + 1) / 2 : best.getWidth(),
            half_height = is_high(best) ? (best.getHeight() + 1) / 2 : best.getHeight();
        auto known = std::ranges::find_if(
            m_halves, [=](auto& half) { return half.getWidth() == half_width && half.getHeight() == half_height; });
        best = known != m_halves.end() ? *known : m_halves.emplace_back(half_of(best, is_wide(best), is_high(best)));
    }
    return best;
}
