#include "patcherview/companions/fade.h"

#include <kiv/preferences.h>

namespace {

// Deletes itself at the end of its time.
class FadingPicture : public juce::Component, private juce::Timer, private juce::DeletedAtShutdown {
public:
    FadingPicture(const juce::Image& picture, int milliseconds)
        : m_picture(picture)
        , m_duration(milliseconds)
    {
        setInterceptsMouseClicks(false, false);
        startTimerHz(30);
    }
    void paint(juce::Graphics& g) override { g.drawImageAt(m_picture, 0, 0); }

private:
    void timerCallback() override
    {
        auto passed = float(juce::Time::getMillisecondCounter() - m_start) / float(m_duration);
        if (passed >= 1 || !getParentComponent())
            delete this;
        else
            setAlpha(1 - passed);
    }

    juce::Image m_picture;
    int m_duration;
    juce::uint32 m_start = juce::Time::getMillisecondCounter();
};

}

void fade_out_picture_of(juce::Component& c, juce::Component& layer)
{
    constexpr double most_pixels = 1 << 21;
    int milliseconds = preferences_getlong("patcher_boxfadetime");
    if (milliseconds <= 0 || c.getBounds().isEmpty() || double(c.getWidth()) * c.getHeight() > most_pixels)
        return;
    juce::Image picture(juce::Image::ARGB, c.getWidth(), c.getHeight(), true);
    if (juce::Graphics g(picture); auto* cached = c.getCachedComponentImage())
        cached->paint(g);
    else
        c.paintEntireComponent(g, true);
    auto* fading = new FadingPicture(picture, milliseconds);
    fading->setBounds(c.getBounds());
    layer.addAndMakeVisible(fading);
}
