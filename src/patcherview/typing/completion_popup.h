// The window under a box's editor that offers completions. It never keeps the keyboard: the editor hands it the keys that are
// meant for it. Whatever it puts into the editor may end the edit, and the popup with it.
#pragma once

#include "patcherview/typing/completion_offers.h"
#include "ui/markup/markup_component.h"

class TextfieldTextEditor;

class AutoCompletionComponent : public juce::Component, private CompletionOffers, private juce::ComponentMovementWatcher {
public:
    AutoCompletionComponent(TextfieldTextEditor& editor, t_object* source);

    // After a change of the text. An inline completion is left selected in the editor, so that typing goes on over it.
    void update(bool completes_inline);
    void hide();
    bool takeKey(const juce::KeyPress& key);      // before the editor; true when the key was for the popup alone
    void editorLostFocus();

    HierarchicalListBox& list() { return m_list; }

private:
    void show();
    void place();
    void choose(Section section, int index);
    void describe(const juce::String& markup);

    void itemClicked(Section section, int index, const juce::MouseEvent&) override { choose(section, index); }
    void itemDoubleClicked(Section section, int index, const juce::MouseEvent&) override;
    void selectionRanOffEnd() override;

    void paint(juce::Graphics& g) override;
    void paintOverChildren(juce::Graphics& g) override;
    void resized() override;
    void mouseUp(const juce::MouseEvent& e) override;

    void componentMovedOrResized(juce::Component&, bool, bool) override;
    void componentMovedOrResized(bool, bool) override { }
    void componentPeerChanged() override { hide(); }
    void componentVisibilityChanged() override { hide(); }
    using ComponentMovementWatcher::componentVisibilityChanged;

    TextfieldTextEditor& m_editor;
    HierarchicalListBox m_list { *this };
    MarkupComponent m_description { nullptr, true };
    juce::ComponentBoundsConstrainer m_limits;
    juce::ResizableCornerComponent m_corner { this, &m_limits };
    juce::String m_typed;                 // comes back when the selection runs off an end of the list
    juce::Point<int> m_editor_place;      // on the screen
    bool m_has_inline_completion = false;
    bool m_has_description = false;
};
