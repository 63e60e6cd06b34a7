#include "graphics/images/reduced.h"

#include <algorithm>

// Each pixel is the mean of four. At an odd edge the last row or column counts twice.
static juce::Image half_of(const juce::Image& image)
{
    using Bitmap = juce::Image::BitmapData;
    int width = (image.getWidth() + 1) / 2, height = (image.getHeight() + 1) / 2;
    juce::Image half(image.getFormat(), width, height, false, juce::SoftwareImageType());
    Bitmap from(image, Bitmap::readOnly), to(half, Bitmap::writeOnly);
    for (int y = 0; y < height; ++y) {
        auto* upper = from.getLinePointer(2 * y);
        auto* lower = from.getLinePointer(std::min(2 * y + 1, from.height - 1));
        auto* target = to.getLinePointer(y);
        for (int x = 0; x < width; ++x, target += to.pixelStride) {
            int left = 2 * x * from.pixelStride, right = std::min(2 * x + 1, from.width - 1) * from.pixelStride;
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
    auto is_enough = [=](const juce::Image& i) { return i.getWidth() < 2 * width || i.getHeight() < 2 * height; };
    if (is_enough(image))
        return image;
    std::lock_guard guard(m_lock);
    watch(image.getPixelData());
    auto best = image;
    for (size_t i = 0; !is_enough(best); ++i) {
        if (i == m_halves.size())
            m_halves.push_back(half_of(best));
        best = m_halves[i];
    }
    return best;
}
