// Speech bubbles: small windows with a text, whose arrow points at something on the canvas. They fade in and out, and may
// remove themselves after a time, unless the mouse rests on them.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The body with its arrow, and a ring around the arrow's tip where a port is meant.
class MyBubbleComponent : public juce::Component {
public:
    MyBubbleComponent();

    void setBodyShown(bool is_shown) { m_is_body_shown = is_shown; }
    void setCornerSize(float size) { m_corner_size = size; }
    void setMinimumWidth(int width) { m_minimum_width = width; }
    void setMargins(int across, int down, int extra_height) { m_margin = { across, down }, m_extra_height = extra_height; }
    void setPortMarker(float radius, float line_width, bool is_outlet, bool is_cold);

protected:
    enum Side { TOP, LEFT, BOTTOM, RIGHT };

    virtual juce::Point<int> contentSize() = 0;
    virtual void paintContent(juce::Graphics& g, juce::Rectangle<int> area) = 0;

    // These place the bubble in screen coordinates.
    void placeBeside(juce::Rectangle<int> target);
    void placeAt(juce::Point<int> tip, juce::Rectangle<int> clear_of);
    void showOnDesktop();      // the pointer passes through unless the bubble takes clicks

    void paint(juce::Graphics& g) override;

private:
    juce::Point<int> bodySize();
    void shape(juce::Rectangle<int> body, juce::Point<int> tip, Side side);
    void cutWindow();

    juce::Path m_body;
    juce::Path m_marker;
    juce::Rectangle<int> m_content;
    juce::Point<int> m_margin { 16, 16 };
    int m_extra_height = 0;
    int m_minimum_width = 0;
    float m_corner_size = 3;
    bool m_is_body_shown = true;
    bool m_has_marker = false;
    float m_marker_radius = 0;
    float m_marker_width = 3;
    juce::Colour m_marker_color;
};

// An indicator that lights up for a moment whenever its bubble gets a new text.
class ActivityIndicator : private juce::Timer {
public:
    explicit ActivityIndicator(juce::Component& owner)
        : m_owner(owner)
    {
    }
    void lightUp();
    bool isActive() const { return m_is_active; }
    void paintStatusDot(juce::Graphics& g, int height) const;

private:
    void timerCallback() override;

    juce::Component& m_owner;
    bool m_is_active = false;
};

class MyBubbleMessageComponent : public MyBubbleComponent, private juce::MultiTimer, private juce::ComponentListener {
public:
    MyBubbleMessageComponent();
    ~MyBubbleMessageComponent() override;

    void setTimes(int fade_in, int fade_out, int shown)
    {
        m_fade_in_time = fade_in;
        m_fade_out_time = fade_out;
        m_shown_time = shown;
    }
    void setBubbleText(const juce::String& text);
    void showAroundRect(const juce::String& text, juce::Rectangle<int> target);
    void showAtPoint(const juce::String& text, juce::Point<int> tip, juce::Rectangle<int> clear_of);
    void showForComponent(juce::Component& target, const juce::String& text);
    void fadeOutAndDelete();      // at once when there is nothing to fade

protected:
    juce::Point<int> contentSize() override;
    void paintContent(juce::Graphics& g, juce::Rectangle<int> area) override;
    std::unique_ptr<ActivityIndicator> m_indicator;

private:
    enum { FADE = 1, REMOVAL };
    static constexpr int indicator_width = 11;

    void follow(juce::Component* target);
    bool placeAtTarget();
    void fadeIn();
    void startFade(float goal, int milliseconds);
    void startRemoval();
    void timerCallback(int timer) override;
    void paint(juce::Graphics& g) override;
    void mouseEnter(const juce::MouseEvent&) override;
    void mouseExit(const juce::MouseEvent&) override;
    void componentMovedOrResized(juce::Component&, bool, bool) override { placeAtTarget(); }

    juce::TextLayout m_text;
    SafePointer<juce::Component> m_target;
    juce::Image m_picture;      // while it fades
    float m_alpha = 1;
    float m_goal = 1;
    double m_fade_end = 0;
    int m_fade_in_time = 0;
    int m_fade_out_time = 0;
    int m_shown_time = 0;      // 0: until it is dismissed
    bool m_is_mouse_over = false;
    bool m_is_leaving = false;
};

// The bubble in which an object shows a message beside its box.
class PopupComponent : public MyBubbleMessageComponent {
public:
    explicit PopupComponent(juce::Component& target);
    void show(const juce::String& text);

private:
    SafePointer<juce::Component> m_target_component;
};
