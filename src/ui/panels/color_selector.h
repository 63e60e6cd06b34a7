// The component in which a colour is chosen: a field of saturation and brightness, a strip of hues, four sliders, a preview
// and a grid of swatches. It sends a change message whenever the user has changed the colour. The swatches' colours belong to
// a subclass; this class has none.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <vector>

class JColourSelector : public juce::Component, public juce::ChangeBroadcaster {
public:
    enum SliderMode { INTEGERS = 1, FRACTIONS, HEXADECIMAL };

    JColourSelector();
    ~JColourSelector() override;

    juce::Colour getCurrentColour() const { return m_colour; }
    void setCurrentColour(juce::Colour colour, bool silently);
    void setHue(float hue);
    void setSV(float saturation, float brightness);
    void setSliderMode(int mode);      // new selectors begin with the last one set

    virtual int getNumSwatches() const { return 0; }
    virtual juce::Colour getSwatchColour(int) const { return juce::Colours::black; }
    virtual void setSwatchColour(int, juce::Colour) { }

    bool is_embedded = false;      // it has no frame then, and can't be dragged by its background

    void paint(juce::Graphics& g) override;
    void resized() override;
    void mouseDown(const juce::MouseEvent&) override { m_place_at_press = getPosition(); }
    void mouseDrag(const juce::MouseEvent& e) override;
    bool keyPressed(const juce::KeyPress& key) override;
    void focusLost(FocusChangeType) override;
    void inputAttemptWhenModal() override { exitModalState(0); }

protected:
    virtual void loadSwatches() { }
    virtual void saveSwatches() { }

private:
    class JColourSpaceView;
    class JHueSelectorComp;
    class JColourComponentSlider;
    class ColourTextButton;
    class ColourDisplayComp;
    class SwatchComponent;
    enum ButtonId { STORE = HEXADECIMAL + 1, LOAD, SAVE };

    ColourTextButton& button(int id) const { return *m_buttons[size_t(id - 1)]; }
    void buttonClicked(int id);
    void takeColourOfSliders();
    void update(bool silently);
    void layOutSwatches(int y);

    juce::Colour m_colour = juce::Colours::white;
    float m_hue = 0, m_saturation = 0, m_brightness = 1;      // a grey keeps the hue that the user has chosen
    int m_slider_mode;
    juce::Point<int> m_place_at_press;
    std::vector<std::unique_ptr<JColourComponentSlider>> m_sliders;      // red, green, blue, alpha
    std::vector<std::unique_ptr<ColourTextButton>> m_buttons;
    std::vector<std::unique_ptr<SwatchComponent>> m_swatches;
    std::unique_ptr<JColourSpaceView> m_space;
    std::unique_ptr<JHueSelectorComp> m_hues;
    std::unique_ptr<ColourDisplayComp> m_preview;
};
