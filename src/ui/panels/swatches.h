// The 56 swatches that all colour selectors share. They are read from the preferences folder when they are first needed, and
// written there at the end only when the user has changed them.
#pragma once

#include "ui/panels/color_selector.h"
#include "ui/panels/panels.h"

class ColourSelectorWithSwatches : public JColourSelector {
public:
    ColourSelectorWithSwatches();

    int getNumSwatches() const override;
    juce::Colour getSwatchColour(int index) const override;
    void setSwatchColour(int index, juce::Colour colour) override;

private:
    void loadSwatches() override;
    void saveSwatches() override;
};
