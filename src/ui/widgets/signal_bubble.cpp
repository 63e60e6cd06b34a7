#include "ui/widgets/signal_bubble.h"

#include <algorithm>
#include <cmath>

SignalBubbleMessageComponent::SignalBubbleMessageComponent()
{
    setTimes(250, 250, 0);
    setCornerSize(8);
    setMargins(12, 8, 10);
    setMinimumWidth(53);
}

void SignalBubbleMessageComponent::setLevel(double level)
{
    m_level = std::isnan(level) ? 0 : std::clamp(level, 0.0, 1.0);
    repaint();
}

// Each segment stands for 3 dB; one more behind them shows clipping.
void SignalBubbleMessageComponent::paintContent(juce::Graphics& g, juce::Rectangle<int> area)
{
    using juce::Colour;
    constexpr int segments = 12, least_width = 39;
    MyBubbleMessageComponent::paintContent(g, area);
    auto meter = area.withSizeKeepingCentre(std::max(area.getWidth(), least_width), area.getHeight()).toFloat();
    float step = meter.getWidth() / (segments + 1);
    int lit = std::clamp(juce::roundToInt(20 * std::log10(std::max(m_level, 1e-6)) / 3 + segments + 0.5), 0, segments);
    for (int i = 0; i < (m_level >= 1 ? segments + 1 : lit); ++i) {
        g.setColour(i < segments - 6 ? Colour(0, 153, 0)
                : i < segments - 3   ? Colour(214, 214, 0)
                : i < segments       ? Colour(255, 153, 0)
                                     : Colour(255, 0, 0));
        g.fillRect(meter.getX() + float(i) * step, meter.getBottom() + 3, step - 1, 5.0f);
    }
}
