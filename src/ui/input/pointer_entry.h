// For a component whose box or owner hears that the pointer has entered it, and may delete it then. JUCE writes into a component
// after calling its mouseEnter, so such a component listens for the event instead: listeners are told last.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class PointerEntry {
public:
    virtual void pointerEntered(const juce::MouseEvent& e) = 0;

protected:
    explicit PointerEntry(juce::Component* self) { self->addMouseListener(&s_listener, false); }
    ~PointerEntry() = default;

private:
    struct Listener : juce::MouseListener {
        void mouseEnter(const juce::MouseEvent& e) override
        {
            if (auto* entered = dynamic_cast<PointerEntry*>(e.eventComponent))
                entered->pointerEntered(e);
        }
    };
    static inline Listener s_listener;
};
