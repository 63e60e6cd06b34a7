// A small window in which the user edits a text that belongs to some component. It stays beside the component. Whoever makes it
// runs its modal loop: 1 means "OK", and the text can be read then.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <optional>

#include "ui/widgets/scroll_bars.h"

class ModalEditorComponent : public juce::Component, private juce::Button::Listener, private juce::TextEditor::Listener {
public:
    ModalEditorComponent(juce::Component& window, const juce::String& text, const juce::String& prompt, bool return_confirms);
    ~ModalEditorComponent() override;
    juce::String text() const { return m_editor.getText(); }

private:
    void resized() override;
    void paint(juce::Graphics& g) override;
    void mouseDown(const juce::MouseEvent&) override { m_drag_start = m_window.getPosition(); }
    void mouseDrag(const juce::MouseEvent& e) override { m_window.setTopLeftPosition(m_drag_start + e.getOffsetFromDragStart()); }
    void buttonClicked(juce::Button* button) override { m_window.exitModalState(button == &m_ok); }
    void textEditorReturnKeyPressed(juce::TextEditor&) override { m_ok.triggerClick(); }
    void textEditorEscapeKeyPressed(juce::TextEditor&) override { m_cancel.triggerClick(); }

    juce::Component& m_window;
    juce::TextEditor m_editor;
    std::optional<DynamicScrollBarManager> m_scroll_bars;
    juce::TextButton m_ok;
    juce::TextButton m_cancel;
    juce::Label m_prompt;
    juce::Point<int> m_drag_start;
};

class ModalEditorWindow : public juce::ResizableWindow, private juce::ComponentMovementWatcher {
public:
    ModalEditorWindow(juce::Component& edited, const juce::String& text, const juce::String& prompt, bool return_confirms);
    juce::String getText() const { return static_cast<ModalEditorComponent*>(getContentComponent())->text(); }

private:
    using ComponentMovementWatcher::componentMovedOrResized;
    using ComponentMovementWatcher::componentVisibilityChanged;
    void componentMovedOrResized(bool was_moved, bool was_resized) override;
    void userTriedToCloseWindow() override { exitModalState(0); }
    void componentPeerChanged() override { }
    void componentVisibilityChanged() override { }
};
