#include "patcherview/bars/message_bar.h"

#include <kiv/post.h>

#include "app/services/open_external.h"
#include "ui/input/event_scope.h"
#include "ui/look/look_and_feel.h"

namespace {

constexpr int bar_height = 26;

juce::Font bar_font(bool is_bold = false) { return KivLookAndFeel::systemFont(14, is_bold); }

// JUCE's HyperlinkButton hands the address to a shell, where a part of it may run as a command.
class LinkButton : public juce::Button {
public:
    explicit LinkButton(const juce::String& address)
        : juce::Button({})
    {
        setMouseCursor(juce::MouseCursor::PointingHandCursor);
        setWantsKeyboardFocus(false);
        setMouseClickGrabsKeyboardFocus(false);
        setTooltip(address);
        onClick = [address] {
            if (open_external(address.toStdString()) != 0)
                error("can't open %s", address.toRawUTF8());
        };
    }

    void paintButton(juce::Graphics&, bool, bool) override { }
};

}

void MessageBarComponent::setMessage(const juce::String& name, const juce::String& message, const juce::String& link)
{
    m_name = name;
    m_message = message;
    m_link_button.reset();
    if (message.isNotEmpty() && link.isNotEmpty()) {
        m_link_button = std::make_unique<LinkButton>(link);
        addAndMakeVisible(*m_link_button);
    }
    setSize(getWidth(), message.isEmpty() ? 0 : bar_height);
    resized();
    repaint();
}

void MessageBarComponent::resized()
{
    if (m_link_button)
        m_link_button->setBounds(
            16, 0, std::min(getWidth() - 36, bar_font().getStringWidth(m_message + ":" + m_name)), bar_height);
}

void MessageBarComponent::paint(juce::Graphics& g)
{
    int w = getWidth(), h = getHeight(), x = 16;
    g.setGradientFill(juce::ColourGradient::vertical(juce::Colour(255, 242, 182), juce::Colour(250, 231, 147), getLocalBounds()));
    g.fillAll();
    g.setColour(juce::Colours::black);
    auto draw = [&](const juce::String& text, bool is_bold, int left, int width) {
        g.setFont(bar_font(is_bold));
        g.drawText(text, left, 0, width, h, juce::Justification::centredLeft, true);
        return bar_font(is_bold).getStringWidth(text);
    };
    if (m_name.isNotEmpty()) {
        int name_width = draw(m_name, true, 10, w - h);
        x += name_width + draw(":", false, 10 + name_width, 100);
    }
    draw(m_message, false, x, w - x - 22);

    int margin = h / 2 - 6, shift = m_is_close_pressed && m_is_close_hot;
    auto disc = juce::Rectangle(w - margin - 12 + shift, margin + shift, 12, 12).toFloat(), cross = disc.reduced(3);
    g.setColour(grey(128));
    g.fillEllipse(disc);
    g.setColour(juce::Colours::white.withAlpha(0.8f));
    g.drawLine({ cross.getTopLeft(), cross.getBottomRight() }, 1.5f);
    g.drawLine({ cross.getTopRight(), cross.getBottomLeft() }, 1.5f);
    g.setColour(juce::Colour(182, 186, 192));
    g.drawHorizontalLine(h - 1, 0, float(w));
}

void MessageBarComponent::report(void (MessageBarComponentListener::*event)(MessageBarComponent&))
{
    EventScope scope(EventScope::MOUSE, *this);
    SafePointer<Component> self(this);
    auto listeners = m_listeners.getListeners();
    for (int i = listeners.size(); --i >= 0 && self;)
        (listeners[i]->*event)(*this);
}

void MessageBarComponent::mouseDown(const juce::MouseEvent& e)
{
    if (e.x < closeArea().getX())
        return report(&MessageBarComponentListener::messageBarClicked);
    m_is_close_pressed = m_is_close_hot = true;
    repaint();
}

void MessageBarComponent::mouseDrag(const juce::MouseEvent& e)
{
    if (bool is_hot = closeArea().contains(e.getPosition());
        m_is_close_pressed && std::exchange(m_is_close_hot, is_hot) != is_hot)
        repaint();
}

void MessageBarComponent::mouseUp(const juce::MouseEvent&)
{
    if (!std::exchange(m_is_close_pressed, false))
        return;
    repaint();
    if (m_is_close_hot)
        report(&MessageBarComponentListener::messageBarCloseClicked);
}
