// The native window of every window object. Wherever its place or size is set or reported, the part below the menu bar is
// meant: what its content covers. The system makes a native window with its title bar and buttons or without, so whatever
// changes one of them makes the native window again.
#pragma once

#include <kiv/geometry.h>

#include "app/menus/menubar.h"
#include "ui/windows/child_constrainer.h"

struct t_jwind;

class KivTopLevelWindow : public juce::DocumentWindow, private juce::AsyncUpdater {
public:
    // What a window can have, as scripts see it.
    enum Style {
        RESIZABLE = 0x10,
        MINIMIZE_BUTTON = 0x20,
        ZOOM_BUTTON = 0x40,
        CLOSE_BUTTON = 0x80,
        FLOATING = 0x800,
        NO_TITLE = 0x1000,
        HUD = 0x2000
    };
    struct Features {
        bool is_resizable = true;
        bool is_floating = false;
        bool has_title = true;
        bool has_zoom = true;
        bool has_close = true;
        bool has_minimize = true;
        bool is_hud = false;
    };

    explicit KivTopLevelWindow(t_jwind& object);
    ~KivTopLevelWindow() override;

    const Features& features() const { return m_features; }
    void setFeature(bool Features::*feature, bool is_on);
    int style() const;
    void setTopmost(bool is_on);      // like a floating window, but no tool

    // Changes of features within a batch make the native window again once, at its end.
    void beginBatch() { m_is_in_batch = true; }
    void endBatch();

    void show();      // with the owner's component, in front
    void hide();
    void updateContent();
    void bringToFront();
    void putBehind(KivTopLevelWindow& other);
    static t_jwind* activeObject();      // of the window that is in use, or null

    juce::Rectangle<int> area();
    void setArea(juce::Rectangle<int> area);
    void returnToDisplay();      // when no display shows the title bar

    bool fillsScreen() const { return m_is_fullscreen; }
    void setFillsScreen(bool is_on);
    bool isZoomed() const { return m_is_zoomed; }
    void setZoomed(bool is_on);
    bool isIconified() const;
    void setIconified(bool is_on);

    bool hasMenuBar() const { return m_menu_bar != nullptr; }
    void updateMenuBar();      // as the window's object wants it
    void updateName();
    void updateBackground();
    void updateClickOrder();      // whether a click brings the window to the front

    ChildComponentBoundsConstrainer& limits() { return m_limits; }
    void setLimits(int least_width, int least_height, int most_width, int most_height);
    void fitIntoLimits(juce::Rectangle<int> least, juce::Rectangle<int> most);      // those of its content
    juce::Rectangle<int> rectForContent(juce::Rectangle<int> content);              // with its menu bar, and a patcher's bars
    juce::BorderSize<int> frame() const;                                            // the system's, around the area

    t_jwind& object;

    void paint(juce::Graphics& g) override;
    void moved() override;
    void parentSizeChanged() override;
    void resized() override;
    bool keyPressed(const juce::KeyPress& key) override;
    void activeWindowStatusChanged() override;
    void closeButtonPressed() override;
    void visibilityChanged() override;
    juce::BorderSize<int> getBorderThickness() override { return {}; }

private:
    int getDesktopWindowStyleFlags() const override;
    void handleAsyncUpdate() override { updateBackground(); }

    bool hasFrame() const { return m_features.has_title && !m_is_fullscreen; }
    void recreate();
    void applyFeatures();
    void applyZoom();
    void followZoom();
    void takeCascadePlace();
    void leaveCascadePlace();
    void announceActivation();
    void announceDeactivation();
    juce::Colour background() const;

    static inline KivTopLevelWindow* active = nullptr;

    juce::Component m_focus_keeper;      // has the keyboard when nothing else in the window wants it
    ChildComponentBoundsConstrainer m_limits;
    std::unique_ptr<WindowMenuBar> m_menu_bar;
    Features m_features;
    juce::Rectangle<int> m_unzoomed_area;
    int m_cascade_place = -1;
    juce::Point<int> m_cascade_corner;
    bool m_is_topmost = false;
    bool m_is_fullscreen = false;
    bool m_is_zoomed = false;
    bool m_was_maximized = false;      // as the window manager last reported it
    bool m_is_minimized = false;
    bool m_was_active = false;      // as JUCE last reported it
    bool m_is_in_batch = false;
    bool m_needs_recreation = false;
};

// The component as a KivTopLevelWindow, or null.
KivTopLevelWindow* as_kiv_window(juce::Component* component);
