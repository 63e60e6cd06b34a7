// The yellow bar in which a patcher's window shows an error. It is 0 pixels high while it has no message.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

class MessageBarComponent;

// A listener may delete the bar.
class MessageBarComponentListener {
public:
    virtual void messageBarClicked(MessageBarComponent& bar) = 0;
    virtual void messageBarCloseClicked(MessageBarComponent& bar) = 0;
    virtual ~MessageBarComponentListener() = default;
};

class MessageBarComponent : public juce::Component, public juce::TooltipClient {
public:
    MessageBarComponent() { setMouseClickGrabsKeyboardFocus(false); }

    // With a link, a click on the text opens that address.
    void setMessage(const juce::String& name, const juce::String& message, const juce::String& link);
    void addListener(MessageBarComponentListener* listener) { m_listeners.add(listener); }
    void removeListener(MessageBarComponentListener* listener) { m_listeners.remove(listener); }

    juce::String getTooltip() override { return m_message; }
    void paint(juce::Graphics& g) override;
    void resized() override;
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;

private:
    juce::Rectangle<int> closeArea() const { return getLocalBounds().removeFromRight(getHeight()); }
    void report(void (MessageBarComponentListener::*event)(MessageBarComponent&));

    juce::ListenerList<MessageBarComponentListener> m_listeners;
    juce::String m_name, m_message;
    std::unique_ptr<juce::Button> m_link_button;
    bool m_is_close_pressed = false;
    bool m_is_close_hot = false;
};
