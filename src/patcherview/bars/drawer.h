// The panel at the right of a patcher's window, with the buttons that choose its tool and the strip that changes its width.
// The tools belong to the view's drawer controller. It has the attributes "tabs" (their names) and "drawerwidth", and is
// told when the user chooses one.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/object.h>

void paint_bar_background(juce::Graphics& g, const juce::Component& bar);

class DrawerBarComponent : public juce::Component {
public:
    explicit DrawerBarComponent(t_object* controller);

    void setSelectedTab(t_symbol* name);      // null for none; the controller doesn't hear of it

    void paint(juce::Graphics& g) override { paint_bar_background(g, *this); }
    void resized() override;

private:
    void addTab(t_object* controller, t_symbol* name, bool is_first, bool is_last);

    juce::OwnedArray<juce::TextButton> m_buttons;
};

class DrawerComponent : public juce::Component {
public:
    explicit DrawerComponent(t_object* controller);

    void setContent(juce::Component* content);      // not owned
    void resized() override;

    // As the user has it, and new drawers begin with. A narrow window shows less of it.
    int wantedWidth() const { return m_wanted_width; }
    void setWantedWidth(int width);      // lays the frame out

    DrawerBarComponent bar;

private:
    t_object* m_controller;
    SafePointer<juce::Component> m_content;
    int m_wanted_width = 0;
};

class DividerComponent : public juce::Component {
public:
    explicit DividerComponent(DrawerComponent& drawer);

    void mouseDown(const juce::MouseEvent&) override { m_width_at_press = m_drawer.getWidth(); }
    void mouseDrag(const juce::MouseEvent& e) override;
    void paint(juce::Graphics& g) override;

private:
    DrawerComponent& m_drawer;
    int m_width_at_press = 0;
};
