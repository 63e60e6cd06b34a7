// A bubble with a level meter under its text, for the value on a signal cord.
#pragma once

#include "ui/widgets/bubble.h"

class SignalBubbleMessageComponent : public MyBubbleMessageComponent {
public:
    SignalBubbleMessageComponent();
    void setLevel(double level);      // 1 is full scale

private:
    void paintContent(juce::Graphics& g, juce::Rectangle<int> area) override;

    double m_level = 0;
};
