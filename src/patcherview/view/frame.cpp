#include "patcherview/view/frame.h"

#include "patcherview/canvas/canvas.h"

PatcherFrameComponent::PatcherFrameComponent(t_patcherview* view)
    : m_view(view)
{
    setWantsKeyboardFocus(true);
    addAndMakeVisible(*view->canvas);
    juce::Desktop::getInstance().addFocusChangeListener(this);
}

PatcherFrameComponent::~PatcherFrameComponent() { juce::Desktop::getInstance().removeFocusChangeListener(this); }

void PatcherFrameComponent::resized()
{
    if (m_view->canvas)
        m_view->canvas->setBounds(getLocalBounds());
}

// A window that comes to the front goes on where the user was.
void PatcherFrameComponent::focusGained(FocusChangeType)
{
    if (auto* next = m_last_focus ? m_last_focus.getComponent() : m_view->canvas.get())
        next->grabKeyboardFocus();
}

void PatcherFrameComponent::globalFocusChanged(juce::Component* focused)
{
    if (!focused || !isParentOf(focused))
        return;
    m_last_focus = focused;
    if (!m_view->active)
        m_view->activate(1);
}
