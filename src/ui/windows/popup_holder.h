// A patcher's view as a popup without a frame ("jpopupholder"): beside the button of a toolbar, perhaps modal, so that a click
// anywhere else dismisses it, perhaps following its owner's window, perhaps cut to an ellipse.
#pragma once

#include <kiv/box.h>
#include <kiv/geometry.h>

#include <juce_gui_basics/juce_gui_basics.h>

#include "ui/widgets/clipped_component.h"

struct t_jpopupholder;

// Moves a component with a window: with its left or right, and its top or bottom edge.
class WindowFollower : private juce::ComponentListener {
public:
    enum Anchor { LEFT = 1, TOP = 4 };      // otherwise the right or the bottom edge

    WindowFollower(juce::Component& moved, juce::Component& followed, int anchor);
    ~WindowFollower() override;
    juce::Component* followed() const { return m_followed; }

private:
    void componentMovedOrResized(juce::Component&, bool, bool) override;
    void componentBroughtToFront(juce::Component&) override { m_moved.toFront(false); }
    void componentVisibilityChanged(juce::Component&) override { m_moved.setVisible(m_followed->isVisible()); }

    juce::Component& m_moved;
    juce::Component::SafePointer<juce::Component> m_followed;
    juce::Rectangle<int> m_last;
    int m_anchor;
};

class JPopupHolderComponent : public juce::Component {
public:
    explicit JPopupHolderComponent(t_jpopupholder& holder);
    ~JPopupHolderComponent() override;

    void show(juce::Rectangle<int> button);
    void hide();
    void follow(juce::Component& window);
    juce::Component* followed() const { return m_follower ? m_follower->followed() : nullptr; }
    void holdContent();      // takes the content anew, after the clipping was switched on or off
    void blockClicks();
    void resized() override;

private:
    void mouseDown(const juce::MouseEvent& e) override;
    void mouseDrag(const juce::MouseEvent& e) override;
    bool hitTest(int x, int y) override;
    void paint(juce::Graphics& g) override;
    void inputAttemptWhenModal() override { hide(); }
    void placeOnDisplay(juce::Rectangle<int> button);
    void shapeWindow();

    t_jpopupholder& m_holder;
    SafePointer<juce::Component> m_content;
    SafePointer<juce::Component> m_background;      // of the patcher: one can drag the popup by it
    std::unique_ptr<ClippedToPathComponent> m_clip;
    std::unique_ptr<juce::Component> m_blocker;
    std::unique_ptr<WindowFollower> m_follower;
    juce::Point<int> m_drag_start;
};

struct t_jpopupholder : kiv::Object {
    static t_jpopupholder* create(kiv::Atoms atoms);
    static void set_up();
    explicit t_jpopupholder(t_object* view);
    void closed() { component.reset(); }

    void vis(int32_t is_in_front);
    void invis(int32_t is_closing);
    int32_t get_rect(t_rect* rect);
    int32_t set_rect(const t_rect* rect);
    void get_focus_component(juce::Component** c) { *c = nullptr; }      // it takes no keys
    void get_peer(juce::ComponentPeer** peer) { *peer = component->getPeer(); }
    void help_ok(int32_t* answer) { *answer = 0; }

    t_object* popupview;
    std::unique_ptr<JPopupHolderComponent> component;
    t_object* ownerview = nullptr;      // whose toolbar has the button
    t_symbol* toolbarcmd = nullptr;
    char autodismiss = 0;
    char followownerview = 0;
    char cliptopath = 0;
    char candragbackground = 0;
    char clickscreenshouldblockmouse = 0;
    float borderthickness = 3;
    float bordercornersize = 10;
    float bordercolor[4] { 85 / 255.0f, 85 / 255.0f, 85 / 255.0f, 1 };
    bool was_shown = false;
};
