// A transparent layer over the canvas of a held view. It takes the mouse and the keys, asks the holder's client what they
// shall do to a box, and marks the box that is meant. Any answer may free the holder, and this with it.
#pragma once

#include <kiv/atom.h>

#include "app/services/clues.h"
#include "patcherview/canvas/canvas.h"
#include "ui/widgets/soft_shadow.h"

class PatcherClickScreen;

// Who takes part in holding a view. None is owned, and each may be gone.
struct HolderParties {
    t_object* view;
    t_object* target;      // is sent "showtarget" 0 when the holder goes
    t_object* client;      // answers the questions
};

// Sends a message with bare words, if the receiver is there and understands it.
template<class... Words> void send_if_understood(t_object* receiver, t_symbol* message, Words... words)
{
    if (object_class(receiver) && zgetfn(receiver, message))
        object_method(receiver, message, words...);
}

// An oval with a number, on the top edge of a box.
class PrototypeButtonComponent : public juce::Component, private juce::ComponentListener {
public:
    PrototypeButtonComponent(BoxComponent& owner, int32_t count, PatcherClickScreen& screen);
    ~PrototypeButtonComponent() override;

    void paint(juce::Graphics& g) override;
    void mouseEnter(const juce::MouseEvent&) override;
    void mouseExit(const juce::MouseEvent&) override;
    void mouseUp(const juce::MouseEvent& e) override;

private:
    void componentMovedOrResized(juce::Component&, bool, bool) override;
    void componentBeingDeleted(juce::Component&) override { setVisible(false); }

    SafePointer<BoxComponent> m_owner;
    PatcherClickScreen& m_screen;
    juce::String m_text;
    PointerClue m_clue;
    SoftShadow m_shadow;
};

class PatcherClickScreen : public juce::Component, private juce::ComponentListener {
public:
    PatcherClickScreen(PatcherComponent& canvas, juce::Component& holder, HolderParties parties);
    ~PatcherClickScreen() override;

    void forgetMark();
    void sendSpecialClick(t_object* box);
    juce::Rectangle<int> areaOf(const BoxComponent& box) const;

    void paint(juce::Graphics& g) override;
    void mouseMove(const juce::MouseEvent& e) override;
    void mouseDown(const juce::MouseEvent& e) override { press(e, false); }
    void mouseDoubleClick(const juce::MouseEvent& e) override { press(e, true); }
    void mouseDrag(const juce::MouseEvent& e) override;
    void mouseUp(const juce::MouseEvent& e) override;
    bool keyPressed(const juce::KeyPress& key) override;

private:
    using Self = SafePointer<PatcherClickScreen>;

    void componentMovedOrResized(juce::Component& canvas, bool, bool was_resized) override;
    BoxComponent* boxAt(juce::Point<int> point);
    t_atom ask(t_symbol* question, t_object* box, std::optional<int32_t> key = {}) const;
    void mark(t_object* box);
    void press(const juce::MouseEvent& e, bool is_double);
    void dismiss(t_object* receiver_of_showtarget) const;

    SafePointer<PatcherComponent> m_canvas;
    juce::Component& m_holder;
    HolderParties m_parties;
    juce::ComponentDragger m_dragger;
    bool m_is_dragging_holder = false;
    t_object* m_marked = nullptr;
    t_symbol* m_caption = nullptr;                       // under the marked box
    SafePointer<BoxComponent> m_pressed, m_hovered;      // these get the mouse themselves
    std::unique_ptr<PrototypeButtonComponent> m_badge;
    juce::uint32 m_last_key_time = 0;
    juce::Point<int> m_last_place { -1, -1 };
};
