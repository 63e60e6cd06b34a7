#include "ui/panels/color_selector.h"

#include <kiv/translation.h>
#include <kiv/typednumber.h>

#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "patcher/box/drag.h"
#include "ui/look/look_and_feel.h"

using juce::Colour, juce::Graphics, juce::MouseEvent;

namespace {

constexpr int gap = 4;
constexpr int edge = 7;      // around the field and the strip, for their markers
constexpr int row_height = 22;
constexpr int swatches_in_row = 8;

int last_slider_mode = JColourSelector::FRACTIONS;

float clamped(float x) { return x > 0 ? std::min(x, 1.0f) : 0.0f; }

// Where a pixel lies between the edges, from 0 to 1, and the way back to a marker's corner.
float fraction_at(int place, int size) { return clamped(float(place - edge) / float(std::max(size - 2 * edge, 1))); }
int marker_place(float fraction, int size) { return jgraphics_round(float(size - 2 * edge) * fraction); }

void fill_over_checks(Graphics& g, juce::Rectangle<int> area, float check, Colour colour)
{
    g.fillCheckerBoard(area.toFloat(), check, check, grey(0xdd).overlaidWith(colour), grey(0xff).overlaidWith(colour));
}

}

// ---- the parts ---------------------------------------------------------------------------------------------------------------

class JColourSelector::JColourSpaceView : public juce::Component {
public:
    explicit JColourSpaceView(JColourSelector& owner)
        : m_owner(owner)
    {
        setMouseCursor(juce::MouseCursor::CrosshairCursor);
    }

    void paint(Graphics& g) override
    {
        constexpr int most = 1000;      // a larger view stretches its field
        auto area = getLocalBounds().withSize(std::min(getWidth(), most), std::min(getHeight(), most));
        if (m_field.getBounds() != area || m_field_hue != m_owner.m_hue)
            drawField(area.getWidth(), area.getHeight());
        g.drawImage(m_field, getLocalBounds().toFloat());
        juce::Rectangle<int> marker(marker_place(m_owner.m_saturation, getWidth()),
            marker_place(1 - m_owner.m_brightness, getHeight()), 2 * edge, 2 * edge);
        g.setColour(Colour::greyLevel(0.1f));
        g.drawEllipse(marker.reduced(1).toFloat(), 1);
        g.setColour(Colour::greyLevel(0.9f));
        g.drawEllipse(marker.reduced(2).toFloat(), 1);
    }
    void mouseDown(const MouseEvent& e) override { mouseDrag(e); }
    void mouseDrag(const MouseEvent& e) override
    {
        m_owner.setSV(fraction_at(e.x, getWidth()), 1 - fraction_at(e.y, getHeight()));
    }

private:
    void drawField(int width, int height)
    {
        m_field = juce::Image(juce::Image::ARGB, width, height, true);
        m_field_hue = m_owner.m_hue;
        Graphics g(m_field);
        for (int y = edge & ~1; y < ((height - edge) | 1); y += 2)
            for (int x = edge & ~1; x < ((width - edge) | 1); x += 2) {
                g.setColour(Colour(m_field_hue, fraction_at(x, width), 1 - fraction_at(y, height), 1.0f));
                g.fillRect(x, y, 2, 2);
            }
    }

    JColourSelector& m_owner;
    juce::Image m_field;
    float m_field_hue = 0;
};

class JColourSelector::JHueSelectorComp : public juce::Component {
public:
    explicit JHueSelectorComp(JColourSelector& owner)
        : m_owner(owner)
    {
    }

    void paint(Graphics& g) override
    {
        for (int y = edge; y < getHeight() - edge; ++y) {
            g.setColour(Colour(fraction_at(y, getHeight()), 1.0f, 1.0f, 1.0f));
            g.fillRect(edge, y, std::max(getWidth() - 2 * edge, 0), 1);
        }
        float width = float(getWidth()), height = 2 * edge;
        juce::Path marker;
        marker.addTriangle(1, 1, 0.3f * width, 0.5f * height, 1, height - 1);
        marker.addTriangle(width - 1, 1, 0.7f * width, 0.5f * height, width - 1, height - 1);
        g.setOrigin(0, marker_place(m_owner.m_hue, getHeight()));
        g.setColour(juce::Colours::white.withAlpha(0.75f));
        g.fillPath(marker);
        g.setColour(juce::Colours::black.withAlpha(0.75f));
        g.strokePath(marker, juce::PathStrokeType(1.2f));
    }
    void mouseDown(const MouseEvent& e) override { mouseDrag(e); }
    void mouseDrag(const MouseEvent& e) override { m_owner.setHue(fraction_at(e.y, getHeight())); }

private:
    JColourSelector& m_owner;
};

class JColourSelector::JColourComponentSlider : public juce::Slider {
public:
    JColourComponentSlider(JColourSelector& owner, const char* name)
        : Slider(text_of(str_tr(name)))
        , m_owner(owner)
    {
        setLookAndFeel(&KivLookAndFeel::instance());
        setRange(0, 255, 1);
        onValueChange = [&owner] { owner.takeColourOfSliders(); };
    }

    juce::String getTextFromValue(double value) override
    {
        if (m_owner.m_slider_mode == FRACTIONS)
            return juce::String(value / 255, 2);
        return m_owner.m_slider_mode == INTEGERS ? juce::String(int(value)) : juce::String::toHexString(int(value)).toUpperCase();
    }
    double getValueFromText(const juce::String& text) override
    {
        bool is_hexadecimal = m_owner.m_slider_mode == HEXADECIMAL;
        auto number = kiv::typed_number((is_hexadecimal ? "0x" : "") + text.trim().toStdString());
        if (!number)
            return getValue();
        return m_owner.m_slider_mode == FRACTIONS ? clamped(atom_getfloat(&*number)) * 255
                                                  : std::clamp(atom_getlong(&*number), 0, 255);
    }

private:
    JColourSelector& m_owner;
};

class JColourSelector::ColourTextButton : public juce::TextButton {
public:
    using TextButton::TextButton;

    void paintButton(Graphics& g, bool is_over, bool is_down) override
    {
        auto background = findColour(getToggleState() ? buttonOnColourId : buttonColourId);
        KivLookAndFeel::instance().drawButtonBackground(g, *this, background, is_over, is_down);
        g.setColour(findColour(getToggleState() ? textColourOnId : textColourOffId));
        g.setFont(make_font("Arial", true, false, 11));
        g.drawFittedText(getButtonText(), getLocalBounds().reduced(2), juce::Justification::centred, 1);
    }
};

class JColourSelector::ColourDisplayComp : public juce::Component {
public:
    explicit ColourDisplayComp(JColourSelector& owner)
        : m_owner(owner)
    {
    }

    void paint(Graphics& g) override { fill_over_checks(g, getLocalBounds(), 10, m_owner.m_colour); }
    void mouseDrag(const MouseEvent&) override
    {
        auto* container = juce::DragAndDropContainer::findParentDragContainerFor(this);
        if (!container || container->isDragAndDropActive())
            return;
        juce::Image image(juce::Image::ARGB, 16, 16, true);
        {
            Graphics g(image);
            g.fillAll(m_owner.m_colour);
            g.setColour(juce::Colours::black);
            g.drawRect(image.getBounds());
        }
        image.multiplyAllAlphas(0.9f);
        juce::String description(jdrag_newfromcolor(jrgba_from_argb(m_owner.m_colour.getARGB())));
        container->startDragging(description, this, juce::ScaledImage(image), true);
    }

private:
    JColourSelector& m_owner;
};

class JColourSelector::SwatchComponent : public juce::Component {
public:
    SwatchComponent(JColourSelector& owner, int index)
        : m_owner(owner)
        , m_index(index)
    {
        setRepaintsOnMouseActivity(true);
    }

    void paint(Graphics& g) override
    {
        auto colour = m_owner.getSwatchColour(m_index);
        bool is_marked = isMouseOver() && m_owner.button(STORE).getToggleState();
        g.setColour(juce::Colours::black);
        if (is_marked)
            g.drawRect(getLocalBounds());
        fill_over_checks(g, getLocalBounds().reduced(is_marked ? 2 : 0), 6, colour);
        if (!isMouseOver())
            return;
        g.setColour(colour.contrasting());
        g.setFont(make_font("Arial", true, false, 10));
        g.drawSingleLineText(juce::String(m_index + 1), 3, 9);
    }
    void mouseDown(const MouseEvent&) override
    {
        auto& store = m_owner.button(STORE);
        if (!store.getToggleState())
            return m_owner.setCurrentColour(m_owner.getSwatchColour(m_index), false);
        store.setToggleState(false, juce::dontSendNotification);
        m_owner.setSwatchColour(m_index, m_owner.m_colour);
        repaint();
    }

private:
    JColourSelector& m_owner;
    int m_index;
};

// ---- the selector ------------------------------------------------------------------------------------------------------------

JColourSelector::JColourSelector()
    : m_slider_mode(last_slider_mode)
    , m_space(std::make_unique<JColourSpaceView>(*this))
    , m_hues(std::make_unique<JHueSelectorComp>(*this))
    , m_preview(std::make_unique<ColourDisplayComp>(*this))
{
    for (auto* name : { "red", "green", "blue", "alpha" })
        addAndMakeVisible(*m_sliders.emplace_back(std::make_unique<JColourComponentSlider>(*this, name)));
    addAndMakeVisible(*m_space);
    addAndMakeVisible(*m_hues);
    for (auto* text : { "0-255", "0-1", "hex", str_tr("store"), str_tr("load"), str_tr("save") }) {
        auto& added = *m_buttons.emplace_back(std::make_unique<ColourTextButton>(text_of(text)));
        int id = int(m_buttons.size());
        added.setClickingTogglesState(id <= STORE);
        added.onClick = [this, id] { buttonClicked(id); };
        addAndMakeVisible(added);
    }
    addAndMakeVisible(*m_preview);
    setSliderMode(m_slider_mode);
    update(true);
}

JColourSelector::~JColourSelector() = default;

void JColourSelector::setCurrentColour(Colour colour, bool silently)
{
    if (colour == m_colour)
        return;
    m_colour = colour;
    colour.getHSB(m_hue, m_saturation, m_brightness);
    update(silently);
}

void JColourSelector::setHue(float hue)
{
    if (std::exchange(m_hue, clamped(hue)) == clamped(hue))
        return;
    m_colour = Colour(m_hue, m_saturation, m_brightness, m_colour.getAlpha());
    update(false);
}

void JColourSelector::setSV(float saturation, float brightness)
{
    if (m_saturation == clamped(saturation) && m_brightness == clamped(brightness))
        return;
    m_saturation = clamped(saturation);
    m_brightness = clamped(brightness);
    m_colour = Colour(m_hue, m_saturation, m_brightness, m_colour.getAlpha());
    update(false);
}

void JColourSelector::setSliderMode(int mode)
{
    last_slider_mode = m_slider_mode = std::clamp<int>(mode, INTEGERS, HEXADECIMAL);
    for (int id = INTEGERS; id <= HEXADECIMAL; ++id)
        button(id).setToggleState(id == m_slider_mode, juce::dontSendNotification);
    for (auto& slider : m_sliders)
        slider->updateText();
}

void JColourSelector::update(bool silently)
{
    const juce::uint8 channels[] { m_colour.getRed(), m_colour.getGreen(), m_colour.getBlue(), m_colour.getAlpha() };
    for (size_t i = 0; i < m_sliders.size(); ++i)
        m_sliders[i]->setValue(channels[i], juce::dontSendNotification);
    m_space->repaint();
    m_hues->repaint();
    m_preview->repaint();
    if (!silently)
        sendChangeMessage();
}

void JColourSelector::takeColourOfSliders()
{
    auto channel = [this](size_t i) { return juce::uint8(m_sliders[i]->getValue()); };
    setCurrentColour(Colour(channel(0), channel(1), channel(2), channel(3)), false);
}

void JColourSelector::buttonClicked(int id)
{
    if (id <= HEXADECIMAL)
        setSliderMode(id);
    else if (id == STORE)
        repaint();
    else if (id == LOAD)
        loadSwatches();
    else
        saveSwatches();
}

void JColourSelector::paint(Graphics& g)
{
    g.fillAll(Colour::greyLevel(0.9f));
    g.setColour(juce::Colours::black);
    g.setFont(make_font("Arial", false, false, 11));
    for (auto& slider : m_sliders)
        g.drawText(slider->getName() + ":", 0, slider->getY(), slider->getX() - 8, slider->getHeight(),
            juce::Justification::centredRight, false);
    if (!is_embedded)
        g.drawRect(getLocalBounds());
}

void JColourSelector::resized()
{
    constexpr int button_height = 20;
    int width = getWidth(), rows = (getNumSwatches() + swatches_in_row - 1) / swatches_in_row;
    int swatch_space = rows > 0 ? row_height * rows + 2 * gap : 0;
    int slider_space = std::min(proportionOfHeight(0.3f), 4 * row_height + gap);
    int top = std::min(proportionOfHeight(0.2f), 2 * gap + 30);
    int y = getHeight() - 2 * gap - button_height - slider_space - swatch_space;

    m_preview->setBounds(2 * gap, 2 * gap, width - 4 * gap, top - 4 * gap);
    m_space->setBounds(gap, top, width - gap - std::min(proportionOfWidth(0.15f), 50) - 4, y - top);
    m_hues->setBounds(m_space->getRight() + 4, top, width - gap - m_space->getRight() - 4, y - top);
    int slider_height = std::max(slider_space / 4, 4);
    for (auto& slider : m_sliders) {
        slider->setBounds(proportionOfWidth(0.2f), y, proportionOfWidth(0.72f), slider_height - 2);
        y += slider_height;
    }
    y += gap;
    int left = 2 * gap, right = width - 2 * gap;
    const std::pair<int, int> places[] { { left, 47 }, { left + 50, 37 }, { left + 90, 37 }, { right - 150, 47 },
        { right - 100, 47 }, { right - 50, 47 } };
    for (size_t i = 0; i < m_buttons.size(); ++i)
        m_buttons[i]->setBounds(places[i].first, y, places[i].second, button_height);
    layOutSwatches(y + button_height + 2 * gap);
}

void JColourSelector::layOutSwatches(int y)
{
    m_swatches.resize(size_t(getNumSwatches()));
    int cell = (getWidth() - 16) / swatches_in_row;
    for (int i = 0; auto& swatch : m_swatches) {
        if (!swatch) {
            swatch = std::make_unique<SwatchComponent>(*this, i);
            addAndMakeVisible(*swatch);
        }
        swatch->setBounds(8 + i % swatches_in_row * cell + 2, y + i / swatches_in_row * row_height + 2, cell - 4, 18);
        ++i;
    }
}

void JColourSelector::mouseDrag(const MouseEvent& e)
{
    if (!is_embedded)
        setTopLeftPosition(m_place_at_press + e.getScreenPosition() - e.getMouseDownScreenPosition());
}

bool JColourSelector::keyPressed(const juce::KeyPress& key)
{
    if (!key.isKeyCode(juce::KeyPress::returnKey))
        return false;
    exitModalState(0);
    return true;
}

void JColourSelector::focusLost(FocusChangeType)
{
    if (!hasKeyboardFocus(true))
        exitModalState(0);
}
