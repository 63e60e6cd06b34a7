// Smaller copies of an image, for drawing it much smaller: whoever draws it at once looks only at a few of its pixels, which is coarse.
// They are made when they are first needed, and anew after each change of the image.
#pragma once

#include "graphics/drawing/convert.h"

#include <mutex>
#include <vector>

class ReducedImages : juce::ImagePixelData::Listener {
public:
    ReducedImages() = default;
    ~ReducedImages() override { watch(nullptr); }
    ReducedImages(const ReducedImages&) = delete;
    ReducedImages& operator=(const ReducedImages&) = delete;

    // The smallest that is no smaller than the given size, in pixels of the screen, or the image itself. Each is half as wide as the one
    // before, half as high, or both.
    juce::Image forSize(const juce::Image& image, int width, int height);

private:
    void imageDataChanged(juce::ImagePixelData*) override
    {
        std::lock_guard guard(m_lock);
        m_halves.clear();
    }
    void imageDataBeingDeleted(juce::ImagePixelData*) override
    {
        std::lock_guard guard(m_lock);
        m_source = nullptr;
        m_halves.clear();
    }
    void watch(juce::ImagePixelData* source);

    std::mutex m_lock;      // several threads may draw the same picture
    juce::ImagePixelData* m_source = nullptr;
    std::vector<juce::Image> m_halves;
};
