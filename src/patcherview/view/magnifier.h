// The lens: a round floating window that shows the patcher under the pointer, or under itself, at twice the size. What it shows
// is a second view of that patcher, without a window, whose mode and selection are kept in step with the first.
#pragma once

#include <kiv/box.h>

#include "ui/widgets/clipped_component.h"

class PatcherComponent;
struct t_magnifier;

class PatcherMagnifierComponent : public juce::Component, private juce::FocusChangeListener {
public:
    enum Mode { UNDER_CURSOR = 1, UNDER_CURSOR_WITH_ALT, UNDER_MAGNIFIER };

    explicit PatcherMagnifierComponent(t_magnifier& magnifier);
    ~PatcherMagnifierComponent() override;

    void toggleShown();
    void magnifyAt(juce::Point<int> screen_point);      // over no patcher it keeps what it shows
    void showCanvas(juce::Component* canvas);           // or null

    void paint(juce::Graphics& g) override;
    void resized() override;
    bool hitTest(int x, int y) override;

private:
    struct SettingsButtonComponent : juce::Component {
        void paint(juce::Graphics& g) override;
    };
    // Hears the pointer in all windows of the program.
    struct Pointer : juce::MouseListener {
        explicit Pointer(PatcherMagnifierComponent& lens)
            : lens(lens)
        {
        }
        void mouseMove(const juce::MouseEvent& e) override;
        void mouseEnter(const juce::MouseEvent& e) override { mouseMove(e); }
        void mouseDown(const juce::MouseEvent& e) override;
        void mouseDrag(const juce::MouseEvent& e) override;

        PatcherMagnifierComponent& lens;
        juce::Point<int> grip;      // where the lens was pressed
    };

    void globalFocusChanged(juce::Component*) override;

    juce::Point<int> currentPoint() const;
    void placeBesidePointer();
    void showSettingsMenu();
    PatcherComponent* canvasAt(juce::Point<int> screen_point) const;

    t_magnifier& m_magnifier;
    int m_mode = UNDER_CURSOR;
    juce::Path m_corner;      // where the button sits
    ClippedToPathComponent m_clip;
    SettingsButtonComponent m_settings;
    Pointer m_pointer { *this };
};

struct t_magnifier : kiv::Object {
    t_magnifier();
    void closed();

    void magnify(t_object* view);      // makes the lens's own view of its patcher
    void drop_view();
    void notify(t_symbol*, t_symbol* message, t_object* sender, void* data);

    t_object* patcherview = nullptr;              // the one that is magnified
    t_object* floatingpatcherview = nullptr;      // the lens's own
    std::unique_ptr<PatcherMagnifierComponent> component;

private:
    void copy_attribute(t_symbol* name, t_object* from, t_object* to);

    bool m_is_copying = false;
};

t_magnifier* magnifier_new();
t_magnifier& the_magnifier();      // the one that the message "magnifier" shows and hides; made on first use
